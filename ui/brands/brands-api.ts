import type { Brand } from '../../common/schemas/brands'
import { desktopAPI, isDesktopMode } from '../bridge'
import { RendererAppError } from '../requests/errors'
import { unwrapIpcResult } from '../requests/ipc-result'
import { apiGet } from '../requests/service-api'
import { validateAndGetUrl } from './web-address'

/** A brand as the service lists it. */
export interface ServerBrand {
  brand_id: string
  brand_name: string
  website_url: string | null
  /** "pending_claim" means that the brand was diagnosed on the web site but has not been created here yet. */
  status: string
}

type NewBrand = Parameters<typeof desktopAPI.brands.create>[0]
type BrandChange = Parameters<typeof desktopAPI.brands.update>[1]

/** Requests for the user's brands. Errors are shown, reported and thrown. */
export const brandsApi = {
  list: async () => unwrapIpcResult(await desktopAPI.brands.list()),
  get: async (id: string) => unwrapIpcResult(await desktopAPI.brands.get(id)),
  create: async (brand: NewBrand) => unwrapIpcResult(await desktopAPI.brands.create(brand)),
  update: async (id: string, data: BrandChange) => unwrapIpcResult(await desktopAPI.brands.update(id, data)),
  /** Returns null unless the brand is new. A failure is not shown. */
  getSetup: async (id: string) => unwrapIpcResult(await desktopAPI.brands.getSetup(id), { silent: true }),
  endSetup: async (id: string) => unwrapIpcResult(await desktopAPI.brands.endSetup(id), { silent: true }),
  delete: async (id: string) => unwrapIpcResult(await desktopAPI.brands.delete(id)),

  /** Lists the brands that the service knows. Errors are thrown without being shown. */
  async listServerBrands(signal?: AbortSignal): Promise<ServerBrand[]> {
    const query = { page: 1, page_size: 100 }
    const { data, error } = await apiGet<{ items?: ServerBrand[] }>('/brands', query, {
      silent: true,
      signal,
    })
    if (error) throw new RendererAppError(error.code, error.message, error.details)
    return data?.items ?? []
  },

  /** Creates a local copy of a brand from the service, with the same id. */
  claim({ brand_id, brand_name, website_url }: ServerBrand): Promise<Brand> {
    // The web site also accepts an address without a scheme, and any other text.
    const { formattedUrl } = validateAndGetUrl(website_url ?? '')
    return brandsApi.create({
      id: brand_id,
      source: 'server_claim',
      name: brand_name,
      ...(formattedUrl && { website_urls: [formattedUrl] }),
      material: { filePaths: [] },
    })
  },
}

/** Requests for the brands' logos, which are passed as data URLs. */
export const brandLogosApi = {
  async save(brandId: string, dataUrl: string) {
    assertDesktop()
    unwrapIpcResult(await desktopAPI.brands.saveLogo(brandId, dataUrl))
  },
  /** Returns null when the brand has no logo. */
  async get(brandId: string) {
    assertDesktop()
    return unwrapIpcResult(await desktopAPI.brands.getLogo(brandId))
  },
}

function assertDesktop() {
  if (!isDesktopMode())
    throw new RendererAppError('internal', 'Logos are kept by the desktop application, which this page lacks')
}
