// An agent's file tools in a process of their own, for tests that kill it.
import { RestrictedBackend } from './restricted-backend'

export interface AgentEdit {
  id: number
  path: string
  oldString: string
  newString: string
}

const files = new RestrictedBackend(process.argv[2])

process.on('message', async ({ id, path, oldString, newString }: AgentEdit) => {
  const { error } = await files.edit(path, oldString, newString)
  process.send!({ id, error })
})
