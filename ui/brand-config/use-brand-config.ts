import { useQuery, useQueryClient } from '@tanstack/react-query'
import { toast } from 'sonner'
import { brandLogosApi, brandsApi } from '../brands/brands-api'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { competitorsApi, productsApi } from './brand-config-api'
import {
  type BrandBasicInfo,
  type BrandConfigState,
  type Edit,
  toBasicInfo,
  toUiCompetitor,
  toUiProduct,
  type UiCompetitor,
  type UiProduct,
} from './records'
import { deleteCompetitor, deleteProduct, saveBrandInfo, saveCompetitor, saveProduct } from './save-records'
import { actionType, trackSave } from './usage'

const t = text('workspace')

async function fetchBrandDetail(brandId: string) {
  const [brand, products, competitors, logo] = await Promise.all([
    brandsApi.get(brandId),
    productsApi.list(brandId),
    competitorsApi.list(brandId),
    brandLogosApi.get(brandId).catch(() => null),
  ])
  const state: BrandConfigState = {
    basicInfo: { ...toBasicInfo(brand), logo_data: logo ?? undefined },
    products: products.map(toUiProduct),
    competitors: competitors.map(toUiCompetitor),
  }
  return { state, isConfigured: brand.status === 'archived' }
}

/** Loads a brand's basic information, products and competitors. Every save shows its outcome and rejects on failure. */
export function useBrandConfig(brandId: string) {
  const client = useQueryClient()
  const { data, isFetching, refetch } = useQuery({
    queryKey: ['brand-config', brandId],
    queryFn: () => fetchBrandDetail(brandId),
  })

  /** Shows the outcome of a save, then reloads the page and the other query areas that the save has outdated. */
  async function finish(saving: Promise<void>, ...outdatedAreas: string[]) {
    try {
      await saving
    } catch (error) {
      toast.error(t('bc.submitFailed'))
      throw error
    }
    toast.success(t('bc.submitSuccess'))
    await Promise.all(
      ['brand-config', ...outdatedAreas].map(area => client.invalidateQueries({ queryKey: [area, brandId] })),
    )
  }

  return {
    /** Undefined until a load has succeeded. */
    state: data?.state,
    loading: isFetching,
    /** The brand is archived, so the page is read-only. */
    isConfigured: data?.isConfigured ?? false,
    reload: () => void refetch(),

    handleSaveBrandInfo(edit: Edit<BrandBasicInfo>) {
      const { website_urls, aliases, keywords, description } = edit.edited
      const properties = {
        brand_id: brandId,
        website_count: website_urls.length,
        alias_count: aliases.length,
        keyword_count: keywords.length,
        desc_length: description.length,
      }
      const saving = finish(saveBrandInfo(brandId, edit), 'brand', 'brand-logo')
      return trackSave('workspace_brand_basic_info_save_result', properties, saving)
    },

    handleSaveProduct(edit: Edit<UiProduct>) {
      const { id: product_id, website_url, aliases, keywords, description } = edit.edited
      const properties = {
        brand_id: brandId,
        product_id,
        action_type: actionType(product_id),
        has_website: !!website_url,
        alias_count: aliases.length,
        keyword_count: keywords.length,
        desc_length: description.length,
      }
      return trackSave('workspace_product_save_result', properties, finish(saveProduct(brandId, edit)))
    },

    handleSaveCompetitor(edit: Edit<UiCompetitor>) {
      const { id: competitor_id, website_url, related_products } = edit.edited
      const properties = {
        brand_id: brandId,
        competitor_id,
        action_type: actionType(competitor_id),
        has_website: !!website_url,
        related_product_count: related_products.length,
      }
      const saving = finish(saveCompetitor(brandId, edit))
      return trackSave('workspace_competitor_save_result', properties, saving)
    },

    async deleteProduct({ id: product_id }: UiProduct) {
      await finish(deleteProduct(brandId, product_id), 'questions')
      tracker.track('workspace_product_delete', { brand_id: brandId, product_id })
    },

    async deleteCompetitor({ id: competitor_id }: UiCompetitor) {
      await finish(deleteCompetitor(brandId, competitor_id))
      tracker.track('workspace_competitor_delete', { brand_id: brandId, competitor_id })
    },
  }
}

export type BrandConfigData = ReturnType<typeof useBrandConfig>
