import { CompositeBackend } from 'deepagents'
import { LLM_CONFIG } from '../../common/agent/llm-config'
import { ConversationFiles } from './conversation-files'
import { RestrictedBackend } from './restricted-backend'
import { skillVariables } from './skill-variables'
import { TemplateBackend } from './template-backend'

export const SKILLS_ROUTE = '/skills/'

export interface AgentFolders {
  /** The brand's folder, which is the only one that the agent can change. */
  projectRoot: string
  skillsDir: string
  screenshotsDir?: string
  /** Holds a folder for each conversation. */
  conversationsDir?: string
}

/** The agent library chooses these names. */
const CONVERSATION_FOLDERS = ['conversation_history', 'large_tool_results']

/** Returns the file system that the agent's file tools work on. */
export const createAgentFiles = ({
  projectRoot,
  skillsDir,
  screenshotsDir,
  conversationsDir,
}: AgentFolders) =>
  new CompositeBackend(
    new RestrictedBackend(projectRoot, {
      writableFolder: 'knowledge',
      injectAigcFrontmatter: LLM_CONFIG.INJECT_AIGC_FRONTMATTER,
    }),
    {
      [SKILLS_ROUTE]: new TemplateBackend(skillsDir, skillVariables),
      ...(screenshotsDir && {
        '/screenshots/': new RestrictedBackend(screenshotsDir, { readOnly: true, allowScreenshots: true }),
      }),
      ...(conversationsDir &&
        Object.fromEntries(
          CONVERSATION_FOLDERS.map(name => [
            `/${name}/`,
            new ConversationFiles(conversationsDir, name, projectRoot),
          ]),
        )),
    },
  )
