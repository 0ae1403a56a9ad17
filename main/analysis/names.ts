import type { Competitor } from '../../common/schemas/competitors'
import type { AnalysisProduct } from '../../common/schemas/deep-analysis'

/** Names are compared ignoring case and surrounding whitespace. */
export const norm = (text: string) => text.trim().toLowerCase()

/** An alias is useless if it is a single character or repeats the name. */
export const isValidAlias = (alias: string, formalName: string) =>
  alias.trim().length >= 2 && norm(alias) !== norm(formalName)

type NamedCompetitor = Pick<Competitor, 'id' | 'name' | 'aliases'>

/** Returns the aliases of the brand and its competitors that occur in an answer. */
export function computeHitAliases(
  content: string,
  competitors: readonly NamedCompetitor[],
  brandAliases: readonly string[],
): string[] {
  const text = content.toLowerCase()
  const candidates = [...brandAliases, ...competitors.flatMap(({ aliases }) => aliases)]
  return [...new Set(candidates.filter(alias => alias && text.includes(alias.toLowerCase())))]
}

/** The subject of a ranked product: the brand, a competitor (with its id in both fields), or neither. */
interface ProductResolution {
  product_id: string | null
  competitor_brand_id: string | null
}

/**
 * Any name that contains the brand's name matches the brand, since products are often named after brand and product
 * line. A competitor matches only by its id, its exact name or a complete alias.
 */
export function resolveProductId(
  { id, name }: Pick<AnalysisProduct, 'id' | 'name'>,
  competitors: readonly NamedCompetitor[],
  brandId: string | null,
  brandName: string | undefined,
  brandAliases: readonly string[],
): ProductResolution {
  const ofCompetitor = (competitor: NamedCompetitor) => ({
    product_id: competitor.id,
    competitor_brand_id: competitor.id,
  })
  const byId = id && competitors.find(competitor => competitor.id === id)
  if (byId) return ofCompetitor(byId)

  const productName = norm(name)
  const brandNames = [brandName, ...brandAliases.filter(alias => isValidAlias(alias, brandName ?? ''))]
  if (brandId && (id === brandId || brandNames.some(known => known && includesName(productName, known))))
    return { product_id: brandId, competitor_brand_id: null }

  const byName =
    competitors.find(competitor => competitor.name === name) ??
    competitors.find(competitor =>
      competitor.aliases.some(alias => isValidAlias(alias, competitor.name) && norm(alias) === productName),
    )
  return byName ? ofCompetitor(byName) : { product_id: null, competitor_brand_id: null }
}

const includesName = (text: string, name: string) => norm(name) !== '' && text.includes(norm(name))
