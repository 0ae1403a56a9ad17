import { z } from 'zod'
import { AppError } from '../app-error'
import { type KnowledgePath, readKnowledgePath } from '../knowledge-path'
import { uuidForm } from '../uuid'

export function validateBrandId(id: unknown): asserts id is string {
  if (typeof id !== 'string' || !uuidForm.test(id))
    throw new AppError('validation', 'Invalid brand ID format')
}

/** Returns the name if it is a single safe path segment, and throws otherwise. */
export function validateFileName(name: unknown): string {
  if (typeof name !== 'string' || !name || name.includes('..') || /[/\\]/.test(name))
    throw new AppError('validation', 'File name contains illegal characters')
  return name
}

/** A string schema that fails with the given check's own error instead of a schema error. */
export const checkedBy = (check: (value: unknown) => void) =>
  z.any().transform(value => {
    check(value)
    return value as string
  }) as z.ZodType<string, string>

export const brandId = checkedBy(validateBrandId)

/** The compiler lets the window send only full paths. */
export const knowledgePath = z.string().transform(readKnowledgePath) as unknown as z.ZodType<
  KnowledgePath,
  KnowledgePath
>

export const requiredText = (message: string) =>
  checkedBy(value => {
    if (typeof value !== 'string' || !value) throw new AppError('validation', message)
  })

/** The schema of a request without an argument. Any value sent is ignored. */
export const nothing = z.any().transform(() => undefined) as z.ZodType<void, void>
