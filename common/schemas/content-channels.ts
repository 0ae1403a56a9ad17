import { z } from 'zod'
import type { FieldsOf } from './forms'

export const contentChannelCreateSchema = z.object({
  domain: z.string().min(1),
  name: z.string().min(1),
  url: z.string().optional(),
  alias: z.string().optional(),
} satisfies FieldsOf<ContentChannel>)

/** A web site that answers cite or that articles are published on. */
export interface ContentChannel {
  id: string
  domain: string
  name: string
  url: string | null
  /** Alternative names, as a JSON array, if the analysis supplied any. */
  alias: string | null
  created_at: string
  updated_at: string
}
