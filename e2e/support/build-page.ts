import { build, type Rollup, type UserConfig } from 'vite'
import { uiConfig } from '../../scripts/build.mjs'

/** Builds the window's page as for a release, in memory. */
export async function buildPage(config: UserConfig = uiConfig) {
  // The test runner's NODE_ENV would select React's development build.
  const mode = process.env.NODE_ENV
  process.env.NODE_ENV = 'production'
  const result = (await build({ ...config, build: { ...config.build, write: false } })) as Rollup.RollupOutput
  process.env.NODE_ENV = mode
  return result.output
}
