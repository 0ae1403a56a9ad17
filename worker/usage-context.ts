import { AsyncLocalStorage } from 'node:async_hooks'

/** Tracks the current run and brand, so that model requests and tool calls can be attributed to them. */
interface UsageContext {
  run_id: string
  source: 'agent_chat' | 'scheduled_task' | 'title_generation'
  brandId: string
}

const storage = new AsyncLocalStorage<UsageContext>()

/** Makes the context current for the work and for everything that the work starts. */
export const runWithUsageContext = <T>(context: UsageContext, work: () => T): T => storage.run(context, work)

export const getUsageContext = () => storage.getStore()
