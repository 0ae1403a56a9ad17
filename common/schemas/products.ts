import { z } from 'zod'
import { type FieldsOf, type StoredRecord, updateForm } from './forms'

const shortList = z.array(z.string().max(200))

export const productCreateSchema = z.object({
  name: z.string().min(1, '产品名称不能为空').max(200),
  description: z.string().max(2000).nullish(),
  industry: z.string().max(100).nullish(),
  product_type: z.string().max(100).nullish(),
  price_range: z.string().max(100).nullish(),
  target_audience: z.string().max(500).nullish(),
  features: z.array(z.string().max(500)).default(() => []),
  website_url: z.string().max(1000).nullish(),
  aliases: shortList.default(() => []),
  keywords: shortList.default(() => []),
} satisfies FieldsOf<Product, 'brand_id' | 'file_name' | 'local_path' | 'source'>)

export const productUpdateSchema = updateForm(productCreateSchema)

export interface Product extends StoredRecord {
  brand_id: string
  name: string
  description: string | null
  industry: string | null
  product_type: string | null
  price_range: string | null
  target_audience: string | null
  features: string[]
  website_url: string | null
  aliases: string[]
  keywords: string[]
  /** The document that the product was taken from. */
  file_name: string | null
  local_path: string | null
  source: string | null
}
