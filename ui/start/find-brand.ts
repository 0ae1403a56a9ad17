import { UUID_V4_RE } from '../../common/uuid'
import { brandsApi, type ServerBrand } from '../brands/brands-api'
import { inTime } from '../requests/in-time'
import { tracker } from '../usage/tracker'
import { LocalWorkspaceStore, workspaceFileOf } from '../workspace/workspace-file'

/** The brand that was open last, else the newest; none when the account has no brand. */
export async function findBrandToOpen(accountId: string | undefined): Promise<string | undefined> {
  const brands = (await brandsApi.list()).filter(({ status }) => status !== 'archived')
  if (!brands.length) return
  const lastActive = accountId && (await lastActiveBrandId(accountId))
  return (brands.find(({ id }) => id === lastActive) ?? brands[0]).id
}

/** A file that can't be read has shown its error already; the newest brand then opens. */
const lastActiveBrandId = (accountId: string) =>
  new LocalWorkspaceStore(workspaceFileOf(accountId)).getLastActiveBrandId().catch(() => undefined)

/** Whether the brand was diagnosed on the web site and can be created here as it stands. */
export const isClaimableServerBrand = (brand: ServerBrand | undefined): brand is ServerBrand =>
  brand?.status === 'pending_claim' &&
  !!brand.brand_name?.trim() &&
  !!brand.website_url?.trim() &&
  // It becomes the id of the brand here.
  UUID_V4_RE.test(brand.brand_id)

/** The one brand that the service holds ready for a user without brands. Never fails, and never waits for long. */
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
