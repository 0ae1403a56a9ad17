import type { StructuredToolInterface } from '@langchain/core/tools'
import type { DomainRequests } from '../domain-requests'

/** Returns the application's own tools, in the order in which the model sees them. */
export function createAgentTools(_domainRequests: DomainRequests): StructuredToolInterface[] {
  return []
}
