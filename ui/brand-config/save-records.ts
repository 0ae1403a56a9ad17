// Each save sends only the fields that the user changed, because the agent works on the same records.
import { toast } from 'sonner'
import { brandLogosApi, brandsApi } from '../brands/brands-api'
import { text } from '../texts'
import { competitorsApi, productsApi } from './brand-config-api'
import {
  type BrandBasicInfo,
  changedFields,
  type Edit,
  toBrandData,
  toCompetitorData,
  toProductData,
  type UiCompetitor,
  type UiProduct,
} from './records'

const t = text('workspace')

const changedData = <Values, Data extends object>(
  { opened, edited }: Edit<Values>,
  toData: (values: Values) => Data,
) => changedFields({ opened: toData(opened), edited: toData(edited) })

/** A failure to store the logo is shown but does not fail the save. */
export async function saveBrandInfo(brandId: string, edit: Edit<BrandBasicInfo>) {
  await brandsApi.update(brandId, changedData(edit, toBrandData))
  const { logo_data: logo } = changedFields(edit)
  if (logo) await brandLogosApi.save(brandId, logo).catch(() => toast.error(t('bc.logoSaveFailed')))
}

export async function saveProduct(brandId: string, edit: Edit<UiProduct>) {
  const { id } = edit.edited
  if (id) await productsApi.update(id, changedData(edit, toProductData))
  else await productsApi.create(brandId, toProductData(edit.edited))
}

export async function saveCompetitor(brandId: string, edit: Edit<UiCompetitor>) {
  const { id } = edit.edited
  if (id) await competitorsApi.update(id, changedData(edit, toCompetitorData))
  else await competitorsApi.create(brandId, toCompetitorData(edit.edited))
}

/** A record that somebody else has deleted in the meantime counts as deleted. */
const deleterOf =
  (api: { list(brandId: string): Promise<{ id: string }[]>; delete(id: string): Promise<unknown> }) =>
  async (brandId: string, id: string | undefined) => {
    const record = (await api.list(brandId)).find(record => record.id === id)
    if (record) await api.delete(record.id)
  }

export const deleteProduct = deleterOf(productsApi)
export const deleteCompetitor = deleterOf(competitorsApi)
