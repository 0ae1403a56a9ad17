// Reads values whose form is not guaranteed, such as a model's output.

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null

/** Returns the value if it is a list, otherwise an empty list. */
export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/** Returns the value if it is a string, otherwise the empty string. */
export const asText = (value: unknown): string => (typeof value === 'string' ? value : '')

/** Returns the value if it is a record and an empty record otherwise, so that its fields can be read safely. */
export const fieldsOf = (value: unknown): Record<string, any> => (isRecord(value) ? value : {})

export const textOrUndefined = (value: unknown) => (typeof value === 'string' ? value : undefined)

/** Leaves out the fields that are null. Models often send null for a field that they mean to leave out. */
export const withoutNulls = (record: object) =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null))
