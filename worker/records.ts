export const isRecord = (value: unknown): value is Record<string, any> =>
  typeof value === 'object' && value !== null

/** Returns the value if it is a record and an empty record otherwise, so that its fields can be read safely. */
export const fieldsOf = (value: unknown): Record<string, any> => (isRecord(value) ? value : {})

export const textOrUndefined = (value: unknown) => (typeof value === 'string' ? value : undefined)
