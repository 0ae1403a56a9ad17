import { z } from 'zod'
import { AppError } from '../app-error'
import { uuidForm } from '../uuid'

export function validateBrandId(id: unknown): asserts id is string {
  if (typeof id !== 'string' || !uuidForm.test(id))
    throw new AppError('validation', 'Invalid brand ID format')
}

/** Returns the name when it is one safe step of a path. */
export function validateFileName(name: unknown): string {
  if (typeof name !== 'string' || !name || name.includes('..') || /[/\\]/.test(name))
    throw new AppError('validation', 'File name contains illegal characters')
  return name
}

/** A text field whose failure is the given check's own error rather than the schema's. */
export const checkedBy = (check: (value: unknown) => void) =>
  z.any().transform(value => {
    check(value)
    return value as string
  }) as z.ZodType<string, string>

export const brandId = checkedBy(validateBrandId)

export const requiredText = (message: string) =>
  checkedBy(value => {
    if (typeof value !== 'string' || !value) throw new AppError('validation', message)
  })

/** A request without an argument; whatever comes along is ignored. */
export const nothing = z.any().transform(() => undefined) as z.ZodType<void, void>
