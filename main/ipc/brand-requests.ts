import type { Database } from 'better-sqlite3'
import { AppError } from '../../common/app-error'
import { brandRequests } from '../../common/ipc/requests-brands'
import type { IpcRegistry } from '../../runtime/types'
import type { createBrands } from '../brands/create-brands'
import { BrandRepo } from '../db/brand-repo'
import { CompetitorRepo } from '../db/competitor-repo'
import { CronTaskRepo } from '../db/cron-task-repo'
import { GeoOpportunitiesRepo } from '../db/geo-opportunities-repo'
import { GeoQuestionsRepo } from '../db/geo-questions-repo'
import { PlatformRepo } from '../db/platform-repo'
import { ProductRepo } from '../db/product-repo'
import { admitChosenFile } from './dialog-files'
import { registerRequests } from './register'

/** Registers the handlers for brands and the records that belong to them. */
export function registerBrandRequests(
  ipc: IpcRegistry,
  db: Database,
  { brands, newBrands, tasks: scheduledTasks }: ReturnType<typeof createBrands>,
) {
  const brandRepo = new BrandRepo(db)
  const products = new ProductRepo(db)
  const competitors = new CompetitorRepo(db)
  const questions = new GeoQuestionsRepo(db)
  const opportunities = new GeoOpportunitiesRepo(db)
  const tasks = new CronTaskRepo(db)
  const platforms = new PlatformRepo(db)
  const done = { success: true } as const

  registerRequests(ipc, brandRequests, {
    'brands:list': () => brands.list(),
    'brands:get': ({ id }) => brandRepo.get(id),
    'brands:create': ({ material, ...fields }) =>
      brands.create(fields, material && { ...material, admitFile: admitChosenFile }),
    'brands:getSetup': ({ brandId }) => newBrands.find(brandId),
    'brands:endSetup': ({ brandId }) => newBrands.remove(brandId),
    'brands:update': ({ id, data }) => brands.update(id, data),
    'brands:delete': ({ id }) => brands.delete(id),

    'products:list': ({ brandId }) => products.listByBrandId(brandId),
    'products:create': ({ brandId, data }) => products.create({ ...data, brand_id: brandId }),
    'products:update': ({ id, data }) => products.update(id, data),
    'products:delete': ({ id }) => products.delete(id),

    'competitors:list': ({ brandId }) => competitors.listByBrandId(brandId),
    'competitors:create': ({ brandId, data }) => competitors.create({ ...data, brand_id: brandId }),
    'competitors:update': ({ id, data }) => competitors.update(id, data),
    'competitors:delete': ({ id }) => competitors.delete(id),

    'questions:list': ({ brandId }) => questions.listByBrandIdGrouped(brandId),
    'questions:sync': ({ brand_id, items }) => {
      questions.syncQuestions(brand_id, items)
      return done
    },
    'questions:delete': ({ id }) => questions.delete(id),
    'questions:remove': ({ brandId, questionId }) => {
      if (questions.get(questionId).brand_id !== brandId)
        throw new AppError('forbidden', 'Question does not belong to this brand')
      questions.delete(questionId)
      return done
    },

    'opportunities:listAll': filter => opportunities.listAll(filter?.status),
    'opportunities:listByBrand': ({ brandId }) => opportunities.listByBrandId(brandId),
    'opportunities:create': fields => opportunities.create(fields),
    'opportunities:update': ({ id, data }) => opportunities.update(id, data),
    'opportunities:delete': ({ id }) => opportunities.delete(id),
    'opportunities:abandon': ({ brandId, id }) => opportunities.abandon(brandId, id),

    'cron:list': ({ brandId }) => tasks.listByBrandId(brandId),
    'cron:seedDefaults': ({ brandId }) => tasks.seedDefaults(brandId),
    'cron:create': fields => scheduledTasks.create(fields),
    'cron:update': ({ id, data }) => scheduledTasks.update(id, data),
    'cron:delete': ({ id }) => scheduledTasks.delete(id),
    'cron:stopAllForBrand': ({ brandId }) => ({ stopped: scheduledTasks.pauseAll(brandId) }),

    'platforms:list': () => platforms.list(),
    'platforms:listTrackable': () => platforms.listTrackable(),
  })
}
