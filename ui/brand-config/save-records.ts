import { toast } from 'sonner'
import { brandLogosApi, brandsApi } from '../brands/brands-api'
import { text } from '../texts'
import { competitorsApi, productsApi } from './brand-config-api'
import {
  type BrandBasicInfo,
  changedFields,
  type Edit,
  toBasicInfo,
  toBrandData,
  toCompetitorData,
  toProductData,
  toUiCompetitor,
  toUiProduct,
  type UiCompetitor,
  type UiProduct,
} from './records'

const t = text('workspace')

/** A failure to store the logo is shown but does not fail the save. */
export async function saveBrandInfo(brandId: string, edit: Edit<BrandBasicInfo>) {
  const { logo_data: logo, ...changes } = changedFields(edit)
  const stored = toBasicInfo(await brandsApi.get(brandId))
  await brandsApi.update(brandId, toBrandData({ ...stored, ...changes }))
  if (logo) await brandLogosApi.save(brandId, logo).catch(() => toast.error(t('bc.logoSaveFailed')))
}

/** One change to a list: an entry was edited, added (it has no id yet) or removed. */
type ListChange<Entry> = Edit<Entry> | { removed: Entry }

interface ListStore<Stored, Entry, Data> {
  api: {
    list(brandId: string): Promise<Stored[]>
    create(brandId: string, data: Data): Promise<unknown>
    update(id: string, data: Data): Promise<unknown>
    delete(id: string): Promise<unknown>
  }
  idOf(entry: Entry): string | undefined
  toEntry(stored: Stored): Entry
  toData(entry: Entry): Data
}

/**
 * Returns a function that applies one change to the list as it is stored now. The other loaded entries are written
 * again with their stored values, which normalizes them. Entries added since the load are not touched.
 */
function listSaver<Stored extends { id: string }, Entry extends object, Data>({
  api,
  idOf,
  toEntry,
  toData,
}: ListStore<Stored, Entry, Data>) {
  return async (brandId: string, loaded: Entry[], change: ListChange<Entry>) => {
    const stored = new Map((await api.list(brandId)).map(record => [record.id, toEntry(record)]))
    const changedId = idOf('removed' in change ? change.removed : change.opened)
    const current = changedId ? stored.get(changedId) : undefined

    if ('removed' in change) {
      if (changedId && current) await api.delete(changedId)
    } else if (changedId) {
      await api.update(changedId, toData({ ...(current ?? change.opened), ...changedFields(change) }))
    } else {
      await api.create(brandId, toData(change.edited))
    }

    const others = [...stored].filter(([id]) => id !== changedId && loaded.some(entry => idOf(entry) === id))
    await Promise.all(others.map(([id, entry]) => api.update(id, toData(entry))))
  }
}

export const saveProducts = listSaver({
  api: productsApi,
  idOf: (product: UiProduct) => product.product_id,
  toEntry: toUiProduct,
  toData: toProductData,
})

export const saveCompetitors = listSaver({
  api: competitorsApi,
  idOf: (competitor: UiCompetitor) => competitor.competitor_id,
  toEntry: toUiCompetitor,
  toData: toCompetitorData,
})
