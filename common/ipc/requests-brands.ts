import { z } from 'zod'
import type { FailedImport } from '../knowledge-records'
import { type Brand, brandClaimCreateSchema, brandUpdateSchema } from '../schemas/brands'
import { type Competitor, competitorCreateSchema, competitorUpdateSchema } from '../schemas/competitors'
import { type CronTask, cronTaskCreateSchema, cronTaskUpdateSchema } from '../schemas/cron-tasks'
import {
  type Opportunity,
  opportunityCreateSchema,
  opportunityStatusSchema,
  opportunityUpdateSchema,
} from '../schemas/opportunities'
import type { AiPlatform, TrackablePlatform } from '../schemas/platforms'
import { type Product, productCreateSchema, productUpdateSchema } from '../schemas/products'
import { type GroupedQuestions, questionSyncSchema } from '../schemas/questions'
import type { RunPhase } from './events'
import { brandId, nothing } from './guards'
import { request } from './request'

/** What is left to do for a new brand. */
export interface BrandSetup {
  isImporting: boolean
  /** The chosen files that could not be imported. */
  failedFiles: FailedImport[]
  hasLogoFailed?: boolean
}

/** Asks for the first analysis of the new brand as well. The logo is a data URL. */
const material = z.object({ logo: z.string().optional(), filePaths: z.array(z.string()) })

const ofBrand = z.object({ brandId })
const byId = z.object({ id: z.string() })
const byThread = z.object({ threadId: z.string() })

/** Requests for brands and the records that belong to them. */
export const brandRequests = {
  'brands:list': request(nothing).returns<Brand[]>(),
  'brands:get': request(byId, { args: ['id'] }).returns<Brand>(),
  /** Resolves once the material has been imported. */
  'brands:create': request(brandClaimCreateSchema.extend({ material: material.optional() }), {
    perMinute: 10,
  }).returns<Brand>(),
  /** Returns null for a brand whose first analysis has been asked for. */
  'brands:getSetup': request(ofBrand, { args: ['brandId'] }).returns<BrandSetup | null>(),
  /** Records that the agent has received the request for the first analysis. */
  'brands:endSetup': request(ofBrand, { args: ['brandId'] }).returns<void>(),
  'brands:update': request(byId.extend({ data: brandUpdateSchema }), {
    args: ['id', 'data'],
  }).returns<Brand>(),
  'brands:delete': request(z.object({ id: brandId }), { perMinute: 10, args: ['id'] }).returns<void>(),

  'products:list': request(ofBrand).returns<Product[]>(),
  'products:create': request(ofBrand.extend({ data: productCreateSchema })).returns<Product>(),
  'products:update': request(byId.extend({ data: productUpdateSchema })).returns<Product>(),
  'products:delete': request(byId, { perMinute: 10 }).returns<void>(),

  'competitors:list': request(ofBrand).returns<Competitor[]>(),
  'competitors:create': request(
    ofBrand.extend({ data: competitorCreateSchema.omit({ brand_id: true }) }),
  ).returns<Competitor>(),
  'competitors:update': request(byId.extend({ data: competitorUpdateSchema })).returns<Competitor>(),
  'competitors:delete': request(byId, { perMinute: 10 }).returns<void>(),

  'questions:list': request(ofBrand).returns<GroupedQuestions>(),
  'questions:sync': request(questionSyncSchema).returns<{ success: true }>(),
  'questions:delete': request(byId, { perMinute: 30 }).returns<void>(),
  /** Removes the question only if it belongs to this brand. */
  'questions:remove': request(ofBrand.extend({ questionId: z.string() }), { perMinute: 30 }).returns<{
    success: true
  }>(),

  'opportunities:listAll': request(z.object({ status: opportunityStatusSchema.optional() }).optional(), {
    args: ['status'],
  }).returns<Opportunity[]>(),
  'opportunities:listByBrand': request(ofBrand, { args: ['brandId'] }).returns<Opportunity[]>(),
  'opportunities:create': request(opportunityCreateSchema).returns<Opportunity>(),
  'opportunities:update': request(byId.extend({ data: opportunityUpdateSchema }), {
    args: ['id', 'data'],
  }).returns<Opportunity>(),
  'opportunities:delete': request(byId, { args: ['id'] }).returns<void>(),
  'opportunities:abandon': request(ofBrand.extend({ id: z.string() })).returns<{
    id: string
    status: 'dismissed'
    cancelled_todo_ids: string[]
  }>(),

  'cron:list': request(ofBrand, { args: ['brandId'] }).returns<CronTask[]>(),
  'cron:seedDefaults': request(ofBrand, { args: ['brandId'] }).returns<CronTask[]>(),
  'cron:create': request(cronTaskCreateSchema).returns<CronTask>(),
  'cron:update': request(byId.extend({ data: cronTaskUpdateSchema }), {
    args: ['id', 'data'],
  }).returns<CronTask>(),
  'cron:delete': request(byId, { args: ['id'] }).returns<void>(),
  'cron:stopAllForBrand': request(ofBrand, { args: ['brandId'] }).returns<{ stopped: number }>(),
  'platforms:list': request(nothing).returns<AiPlatform[]>(),
  'platforms:listTrackable': request(nothing).returns<TrackablePlatform[]>(),
}

/** Requests for the runs of scheduled tasks. A run is identified by its conversation. */
export const scheduledRunRequests = {
  'cron:stopRun': request(byThread, { args: ['threadId'] }).returns<
    { success: true; phase: RunPhase } | { success: false; reason: 'not_found' }
  >(),
  'cron:getRunPhase': request(byThread, { args: ['threadId'] }).returns<{ phase: RunPhase | 'not_found' }>(),
}
