import type { Brand } from '../../common/schemas/brands'
import { desktopAPI, isDesktopMode } from '../bridge'
import { RendererAppError } from '../requests/errors'
import { unwrapIpcResult } from '../requests/ipc-result'
import { apiGet } from '../requests/service-api'

/** A brand as the service lists it. */
export interface ServerBrand {
  brand_id: string
  brand_name: string
  website_url: string | null
  /** "pending_claim": diagnosed on the web site and not yet created here. */
  status: string
}

type NewBrand = Parameters<typeof desktopAPI.brands.create>[0]
type BrandChange = Parameters<typeof desktopAPI.brands.update>[1]

/** The user's brands. A failure is shown, reported and thrown. */
export const brandsApi = {
  list: async () => unwrapIpcResult(await desktopAPI.brands.list()),
  get: async (id: string) => unwrapIpcResult(await desktopAPI.brands.get(id)),
  create: async (brand: NewBrand) => unwrapIpcResult(await desktopAPI.brands.create(brand)),
  update: async (id: string, data: BrandChange) => unwrapIpcResult(await desktopAPI.brands.update(id, data)),
  delete: async (id: string) => unwrapIpcResult(await desktopAPI.brands.delete(id)),

  /** Those that the service knows. A failure is thrown without being shown. */
  async listServerBrands(signal?: AbortSignal): Promise<ServerBrand[]> {
    const query = { page: 1, page_size: 100 }
    const { data, error } = await apiGet<{ items?: ServerBrand[] }>('/brands', query, {
      silent: true,
      signal,
    })
    if (error) throw new RendererAppError(error.code, error.message, error.details)
    return data?.items ?? []
  },

  /** Creates the service's brand here, under its own id. */
  claim: ({ brand_id, brand_name, website_url }: ServerBrand): Promise<Brand> =>
    brandsApi.create({
      id: brand_id,
      source: 'server_claim',
      name: brand_name,
      ...(website_url && { website_urls: [website_url] }),
    }),
}

/** The brands' logos, as data URLs. */
export const brandLogosApi = {
  async save(brandId: string, dataUrl: string) {
    assertDesktop()
    unwrapIpcResult(await desktopAPI.brands.saveLogo(brandId, dataUrl))
  },
  /** Null when the brand has none. */
  async get(brandId: string) {
    assertDesktop()
    return unwrapIpcResult(await desktopAPI.brands.getLogo(brandId))
  },
}

function assertDesktop() {
  if (!isDesktopMode())
    throw new RendererAppError('internal', 'Logos are kept by the desktop application, which this page lacks')
}
