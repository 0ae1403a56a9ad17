import type { Brand } from '../../common/schemas/brands'
import { UUID_V4_RE } from '../../common/uuid'
import { brandsApi, type ServerBrand } from '../brands/brands-api'
import { inTime } from '../requests/in-time'
import { tracker } from '../usage/tracker'
import { LocalWorkspaceStore, workspaceFileOf } from '../workspace/workspace-file'

/** Returns the most recently opened brand, else the newest one, or undefined if the account has none. */
export async function findBrandToOpen(accountId: string | undefined): Promise<Brand | undefined> {
  const [all, lastActive] = await Promise.all([
    brandsApi.list(),
    accountId ? lastActiveBrandId(accountId) : undefined,
  ])
  const brands = all.filter(({ status }) => status !== 'archived')
  return brands.find(({ id }) => id === lastActive) ?? brands[0]
}

/** If the file cannot be read, its error has already been shown, and the newest brand opens instead. */
const lastActiveBrandId = (accountId: string) =>
  new LocalWorkspaceStore(workspaceFileOf(accountId)).getLastActiveBrandId().catch(() => undefined)

/** Returns whether the brand was diagnosed on the web site and can be created locally as it is. */
const isClaimableServerBrand = (brand: ServerBrand | undefined): brand is ServerBrand =>
  brand?.status === 'pending_claim' &&
  !!brand.brand_name?.trim() &&
  !!brand.website_url?.trim() &&
  // This id becomes the local brand's id, so it must be a valid UUID.
  UUID_V4_RE.test(brand.brand_id)

/**
 * Returns the brand that the service offers to a user without brands, if any. It never throws and times out quickly.
 */
export async function findClaimableBrand(): Promise<ServerBrand | undefined> {
  try {
    const brands = await inTime(signal => brandsApi.listServerBrands(signal))
    const [brand] = brands
    if (brands.length !== 1 || !isClaimableServerBrand(brand)) return
    const { brand_id, brand_name, website_url } = brand
    const domain = website_url && URL.canParse(website_url) ? new URL(website_url).hostname : undefined
    tracker.track('brand_claim_detected', { brand_id, brand_name, domain })
    tracker.track('brand_claim_dialog_shown', { brand_id })
    return brand
  } catch (error) {
    console.warn('[NavigateToBrand] Server 品牌检测失败，静默降级为无品牌处理:', error)
  }
}
