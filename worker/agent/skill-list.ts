import { type BackendProtocolV2, createSkillsMiddleware, type SkillMetadata } from 'deepagents'
import { createMiddleware } from 'langchain'
import { SKILLS_ROUTE } from '../files/agent-files'

const skillList = (skills: SkillMetadata[]) => `

【技能】
技能是写好的工作步骤。任务符合某个技能的说明时，先用 read_file 读它的文件（limit 设为 1000），再照着做。
${skills.map(({ name, description, path }) => `- ${name}（${path}）：${description}`).join('\n')}`

/**
 * Adds the list of skills to the system message. The library's own middleware also stores the list in the thread:
 * every checkpoint would repeat it, and a conversation from before an update would bring the old list back.
 */
export function createSkillListMiddleware(backend: BackendProtocolV2) {
  const library = createSkillsMiddleware({ backend, sources: [SKILLS_ROUTE] })
  const loadSkills = library.beforeAgent as (state: object) => Promise<{ skillsMetadata: SkillMetadata[] }>
  let loading: ReturnType<typeof loadSkills> | undefined
  return createMiddleware({
    name: 'SkillListMiddleware',
    wrapModelCall: async (request, handler) => {
      const { skillsMetadata } = await (loading ??= loadSkills({}))
      return handler({ ...request, systemMessage: request.systemMessage.concat(skillList(skillsMetadata)) })
    },
  })
}
