import { z } from 'zod'

export const contentChannelCreateSchema = z.object({
  domain: z.string().min(1),
  name: z.string().min(1),
  url: z.string().optional(),
  alias: z.string().optional(),
})

/** A web site that answers cite or that articles are published on. */
export interface ContentChannel {
  id: string
  domain: string
  name: string
  url: string | null
  /** Other names: a JSON array where the analysis supplied them. */
  alias: string | null
  created_at: string
  updated_at: string
}
