import { z } from 'zod'

/** The fields that every stored record has. */
export interface StoredRecord {
  id: string
  created_at: string
  updated_at: string
}

/**
 * The fields with which a record is created. A schema that satisfies this has every field of the record except `Other`,
 * and none that the record lacks.
 */
export type FieldsOf<Stored extends StoredRecord, Other extends keyof Stored = never> = Record<
  Exclude<keyof Stored, keyof StoredRecord | Other>,
  z.ZodType
> &
  Partial<Record<keyof Stored, z.ZodType>>

/** Accepts an absolute URL without normalizing it. */
export const urlText = (message?: string) => z.string().refine(text => URL.canParse(text), message)

export const urlMessage = '请输入有效的网址'

/** A time window is walked through day by day, so its bounds are limited. */
const YEAR_2100 = 4_102_444_800
export const unixSeconds = z.number().min(0).max(YEAR_2100)

type WithoutDefault<Field> = Field extends z.ZodDefault<infer Inner> ? Inner : Field
type UpdateShape<Shape> = { [Name in keyof Shape]: z.ZodOptional<WithoutDefault<Shape[Name]> & z.ZodType> }

/**
 * Derives an update schema in which every field is optional and omitted fields stay omitted. `partial()` alone would
 * keep the defaults, which would overwrite stored values.
 */
export function updateForm<Shape extends z.ZodRawShape>(create: z.ZodObject<Shape>) {
  const fields = Object.entries(create.shape).map(([name, field]) => [
    name,
    z.optional(field instanceof z.ZodDefault ? field.unwrap() : field),
  ])
  return z.object(Object.fromEntries(fields) as UpdateShape<Shape>)
}
