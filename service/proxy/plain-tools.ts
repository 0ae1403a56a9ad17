// Rewrites the parameters of tools into the small part of JSON Schema that every provider accepts. Kimi publishes the
// strictest rules: https://github.com/MoonshotAI/walle/blob/main/docs/walle.md

import { isRecord } from '../../common/unknown-values'

type Schema = Record<string, any>

const KEYWORDS = new Set(
  `type description enum properties required items additionalProperties anyOf default pattern
  minimum maximum minLength maxLength minItems maxItems`.split(/\s+/),
)

/** Built-in tools of a provider have no function and stay as they are. */
export const plainTool = (tool: Schema): Schema =>
  isRecord(tool.function)
    ? { ...tool, function: { ...tool.function, parameters: plainParameters(tool.function.parameters) } }
    : tool

const plainParameters = (parameters: unknown) => ({
  properties: {},
  ...plainSchema(isRecord(parameters) ? parameters : {}),
  type: 'object',
})

function plainSchema(schema: Schema): Schema {
  const { anyOf, default: fallback, ...plain } = withAlternatives(pickKeywords(schema))
  if (isRecord(plain.items)) plain.items = plainSchema(plain.items)
  if (isRecord(plain.additionalProperties))
    plain.additionalProperties = plainSchema(plain.additionalProperties)
  if (isRecord(plain.properties))
    plain.properties = Object.fromEntries(
      Object.entries<Schema>(plain.properties as Schema).map(([name, property]) => [
        name,
        plainSchema(plain.required?.includes(name) ? property : withoutNull(property)),
      ]),
    )
  if (anyOf) return { ...plain, anyOf: anyOf.map(plainSchema) }
  const hasDefault = ['string', 'number', 'boolean'].includes(typeof fallback)
  return hasDefault ? { ...plain, default: fallback } : plain
}

const pickKeywords = (schema: Schema): Schema =>
  Object.fromEntries(Object.entries(schema).filter(([keyword]) => KEYWORDS.has(keyword)))

/** Alternatives stand in `anyOf` only, with nothing but a description beside them. */
function withAlternatives({ type, anyOf, ...schema }: Schema): Schema {
  const alternatives: Schema[] = anyOf ?? (Array.isArray(type) ? type.map(type => ({ type })) : [])
  if (!alternatives.length) return type ? { type, ...schema } : schema
  const { description, default: _, ...constraints } = schema
  const branches = alternatives.map(branch => ({ ...constraints, ...branch }))
  if (branches.length === 1) return withAlternatives({ ...branches[0], ...(description && { description }) })
  return { ...(description && { description }), anyOf: branches }
}

/** Null says the same as leaving an optional property out. */
function withoutNull(schema: Schema): Schema {
  const { type, anyOf } = schema
  if (Array.isArray(type)) return { ...schema, type: type.filter(name => name !== 'null') }
  return anyOf ? { ...schema, anyOf: anyOf.filter(({ type }: Schema) => type !== 'null') } : schema
}
