// Converts between stored records and the values that the page shows and edits.
import type { z } from 'zod'
import type { Brand, brandUpdateSchema } from '../../common/schemas/brands'
import type { Competitor, competitorUpdateSchema } from '../../common/schemas/competitors'
import type { Product, productUpdateSchema } from '../../common/schemas/products'

const NO_TEXTS: string[] = []

// The fields that the window edits, each with its value in an empty form: '' for a text, `null as number | null` for a
// number. Loading, comparing and saving follow from these tables.
const EMPTY_BRAND = {
  name: '',
  industry: '',
  website_urls: NO_TEXTS,
  aliases: NO_TEXTS,
  keywords: NO_TEXTS,
  description: '',
} satisfies z.input<typeof brandUpdateSchema>

export const EMPTY_PRODUCT = {
  name: '',
  industry: '',
  website_url: '',
  aliases: NO_TEXTS,
  keywords: NO_TEXTS,
  description: '',
} satisfies z.input<typeof productUpdateSchema>

export const EMPTY_COMPETITOR = {
  name: '',
  website_url: '',
  related_products: NO_TEXTS,
} satisfies z.input<typeof competitorUpdateSchema>

export type BrandBasicInfo = typeof EMPTY_BRAND & {
  /** The addresses as the form edits them, on one line. */
  website_urls_string: string
  /** A data URL. */
  logo_data?: string
}

/** The id is missing until the record is stored. */
export type UiProduct = typeof EMPTY_PRODUCT & { id?: string }
export type UiCompetitor = typeof EMPTY_COMPETITOR & { id?: string }

export interface BrandConfigState {
  basicInfo: BrandBasicInfo
  products: UiProduct[]
  competitors: UiCompetitor[]
}

export type ProductData = ReturnType<typeof toProductData>
export type CompetitorData = ReturnType<typeof toCompetitorData>

/** Returns the fields of the table, with the table's value where the record has none. */
function fieldsIn<Values extends object>(
  table: Values,
  record: { [Field in keyof Values]: Values[Field] | null },
) {
  const values = { ...table }
  for (const field in table) values[field] = record[field] ?? table[field]
  return values
}

const KEYWORDS_JOIN = '，'

/** Dashes are how some stored records say that there is no industry. */
const normalizeIndustryForDisplay = (industry: string | null) => (industry ?? '').trim().replace(/^--?$/, '')
const normalizeIndustryForSave = (industry: string) => normalizeIndustryForDisplay(industry) || null

export const toBasicInfo = (brand: Brand): BrandBasicInfo => ({
  ...fieldsIn(EMPTY_BRAND, brand),
  industry: normalizeIndustryForDisplay(brand.industry),
  website_urls_string: (brand.website_urls ?? []).join(KEYWORDS_JOIN),
})

export const toBrandData = (info: BrandBasicInfo) => ({
  ...fieldsIn(EMPTY_BRAND, info),
  industry: normalizeIndustryForSave(info.industry),
})

export const toUiProduct = (product: Product): UiProduct => ({
  ...fieldsIn(EMPTY_PRODUCT, product),
  industry: normalizeIndustryForDisplay(product.industry),
  id: product.id,
})

export const toProductData = (product: UiProduct) => ({
  ...fieldsIn(EMPTY_PRODUCT, product),
  industry: normalizeIndustryForSave(product.industry),
})

export const toUiCompetitor = (competitor: Competitor): UiCompetitor => ({
  ...fieldsIn(EMPTY_COMPETITOR, competitor),
  id: competitor.id,
})

export const toCompetitorData = (competitor: UiCompetitor) => fieldsIn(EMPTY_COMPETITOR, competitor)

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
