import { build, type Rollup, type UserConfig } from 'vite'
import { uiConfig } from '../../scripts/build.mjs'

/** The window's page as a release has it, without writing it anywhere. */
export async function buildPage(config: UserConfig = uiConfig) {
  // The runner's own value would give the page React's development build.
  const mode = process.env.NODE_ENV
  process.env.NODE_ENV = 'production'
  const result = (await build({ ...config, build: { ...config.build, write: false } })) as Rollup.RollupOutput
  process.env.NODE_ENV = mode
  return result.output
}
