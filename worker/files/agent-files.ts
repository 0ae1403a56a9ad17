import { CompositeBackend } from 'deepagents'
import { getIndustryLabelsSnapshot, LLM_CONFIG } from '../../common/agent/llm-config'
import { RestrictedBackend } from './restricted-backend'
import { TemplateBackend } from './template-backend'

export const SKILLS_ROUTE = '/skills/'

export interface AgentFolders {
  /** The brand's folder, which is the only one that the agent can change. */
  projectRoot: string
  skillsDir: string
  screenshotsDir?: string
}

/** Returns the file system that the agent's file tools work on. */
export const createAgentFiles = ({ projectRoot, skillsDir, screenshotsDir }: AgentFolders) =>
  new CompositeBackend(
    new RestrictedBackend(projectRoot, { injectAigcFrontmatter: LLM_CONFIG.INJECT_AIGC_FRONTMATTER }),
    {
      [SKILLS_ROUTE]: new TemplateBackend(skillsDir, () => ({
        INDUSTRY_OPTIONS: getIndustryLabelsSnapshot().join('、'),
      })),
      ...(screenshotsDir && {
        '/screenshots/': new RestrictedBackend(screenshotsDir, { readOnly: true, allowScreenshots: true }),
      }),
    },
  )
