// Converts between stored records and the values that the page shows and edits.
import type { Brand } from '../../common/schemas/brands'
import type { Competitor } from '../../common/schemas/competitors'
import type { Product } from '../../common/schemas/products'

export interface BrandBasicInfo {
  brand_name: string
  industry: string
  website_urls: string[]
  /** The addresses as the form edits them, on one line. */
  website_urls_string: string
  alias: string[]
  brand_keywords: string[]
  brand_content: string
  /** A data URL. */
  logo_data?: string
}

export interface UiProduct {
  /** Missing until the product is stored. */
  product_id?: string
  product_name: string
  industry: string
  product_website_url: string
  alias: string[]
  product_keywords: string[]
  product_content: string
}

export interface UiCompetitor {
  /** Missing until the competitor is stored. */
  competitor_id?: string
  competitor_name: string
  website_url: string
  related_products: string[]
}

export interface BrandConfigState {
  basicInfo: BrandBasicInfo
  products: UiProduct[]
  competitors: UiCompetitor[]
}

export type ProductData = ReturnType<typeof toProductData>
export type CompetitorData = ReturnType<typeof toCompetitorData>

const KEYWORDS_JOIN = '，'

/** Dashes are how some stored records say that there is no industry. */
const normalizeIndustryForDisplay = (industry: string | null) => (industry ?? '').trim().replace(/^--?$/, '')
const normalizeIndustryForSave = (industry: string) => normalizeIndustryForDisplay(industry) || null

export const toBasicInfo = (brand: Brand): BrandBasicInfo => ({
  brand_name: brand.name,
  industry: normalizeIndustryForDisplay(brand.industry),
  website_urls: brand.website_urls ?? [],
  website_urls_string: (brand.website_urls ?? []).join(KEYWORDS_JOIN),
  alias: brand.aliases ?? [],
  brand_keywords: brand.keywords ?? [],
  brand_content: brand.description ?? '',
})

export const toBrandData = (info: BrandBasicInfo) => ({
  name: info.brand_name,
  industry: normalizeIndustryForSave(info.industry),
  website_urls: info.website_urls,
  aliases: info.alias,
  keywords: info.brand_keywords,
  description: info.brand_content,
})

export const toUiProduct = (product: Product): UiProduct => ({
  product_id: product.id,
  product_name: product.name,
  industry: normalizeIndustryForDisplay(product.industry),
  product_website_url: product.website_url ?? '',
  alias: product.aliases ?? [],
  product_keywords: product.keywords ?? [],
  product_content: product.description ?? '',
})

export const toProductData = (product: UiProduct) => ({
  name: product.product_name,
  industry: normalizeIndustryForSave(product.industry),
  website_url: product.product_website_url,
  keywords: product.product_keywords,
  description: product.product_content,
  aliases: product.alias,
})

export const toUiCompetitor = (competitor: Competitor): UiCompetitor => ({
  competitor_id: competitor.id,
  competitor_name: competitor.name,
  website_url: competitor.website_url ?? '',
  related_products: competitor.related_products ?? [],
})

export const toCompetitorData = (competitor: UiCompetitor) => ({
  name: competitor.competitor_name,
  website_url: competitor.website_url,
  related_products: competitor.related_products,
})

/** The values that a form was opened with, and those that it saves. */
export interface Edit<Values> {
  opened: Values
  edited: Values
}

/** Returns the fields that the user changed. The agent works on the same records, so only these may be overwritten. */
export function changedFields<Values extends object>({ opened, edited }: Edit<Values>): Partial<Values> {
  const changed: Partial<Values> = {}
  for (const field in edited)
    if (JSON.stringify(edited[field]) !== JSON.stringify(opened[field])) changed[field] = edited[field]
  return changed
}
