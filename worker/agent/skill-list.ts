import { type BackendProtocolV2, createSkillsMiddleware } from 'deepagents'
import { createMiddleware } from 'langchain'
import { SKILLS_ROUTE } from '../files/agent-files'

/**
 * Adds the list of skills to the system message, and replaces the library's middleware of the same name.
 * That one also stores the list in the thread: every checkpoint would repeat it, and a conversation from
 * before an update would bring the old list back.
 */
export function createSkillListMiddleware(backend: BackendProtocolV2) {
  const library = createSkillsMiddleware({ backend, sources: [SKILLS_ROUTE] })
  const loadSkills = library.beforeAgent as (state: object) => Promise<unknown>
  let loading: Promise<unknown> | undefined
  return createMiddleware({
    name: library.name,
    wrapModelCall: async (request, handler) => {
      await (loading ??= loadSkills({}))
      return library.wrapModelCall!(request as never, handler as never)
    },
  })
}
