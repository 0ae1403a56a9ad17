import { z } from 'zod'
import { type FieldsOf, type StoredRecord, updateForm } from './forms'

export const opportunityType = z.enum(['opportunity', 'risk'])
export const opportunityStatusSchema = z.enum(['new', 'in_progress', 'completed', 'dismissed'])

export const opportunityMetadata = z.looseObject({
  scene: z.string().nullish(),
  problem_type: z.string().nullish(),
  priority: z.enum(['P0', 'P1', 'P2', 'P3']).nullish(),
  impact: z.enum(['high', 'medium', 'low']).nullish(),
})

export const opportunityCreateSchema = z.object({
  brand_id: z.string().min(1),
  type: opportunityType,
  title: z.string().min(1, '标题不能为空').max(500),
  description: z.string().max(5000).optional(),
  status: opportunityStatusSchema.optional(),
  source: z.string().max(100).optional(),
  source_id: z.string().max(100).optional(),
  chat_id: z.string().max(100).nullish(),
  metadata: opportunityMetadata.optional(),
} satisfies FieldsOf<Opportunity, 'severity' | 'priority' | 'impact' | 'scene' | 'problem_type'>)

export const opportunityUpdateSchema = updateForm(opportunityCreateSchema.omit({ brand_id: true }))

type OpportunityMetadata = z.infer<typeof opportunityMetadata>

/** A finding of the agent's diagnosis that the user should follow up. */
export interface Opportunity extends StoredRecord {
  brand_id: string
  type: z.infer<typeof opportunityType>
  title: string
  description: string | null
  severity: 'low' | 'medium' | 'high' | 'critical' | null
  status: z.infer<typeof opportunityStatusSchema>
  source: string | null
  source_id: string | null
  /** The conversation in which the opportunity is followed up. */
  chat_id: string | null
  metadata: OpportunityMetadata
  // These fields are copied from the metadata.
  priority: NonNullable<OpportunityMetadata['priority']> | null
  impact: NonNullable<OpportunityMetadata['impact']> | null
  scene: string | null
  problem_type: string | null
}
