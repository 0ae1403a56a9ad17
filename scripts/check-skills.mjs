// Fails on a skill file with a faulty front matter, or one that names a tool, field or file that does not exist.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { runnerImport } from 'vite'
import { root } from './page-scripts.mjs'

const filesIn = folder =>
  readdirSync(join(root, folder))
    .filter(name => !name.includes('.test.'))
    .map(name => `${folder}/${name}`)

/** The code that defines what the tools accept and return. */
const sources = [
  ...['common/agent', 'common/schemas', 'worker/tools'].flatMap(filesIn),
  'common/brand-figures.ts',
  'common/insights.ts',
  'common/platform-search.ts',
  'common/publish-records.ts',
  'main/agent-host/domain/browser.ts',
  'main/agent-host/domain/queries.ts',
  'main/search/batch/tasks.ts',
  'main/search/brand-question-search.ts',
].map(path => readFileSync(join(root, path), 'utf8'))

const { module } = await runnerImport(join(root, 'worker/skill-check.ts'), { root, logLevel: 'warn' })
const faults = module.findSkillFaults(module.readSkillFiles(join(root, 'main/skills')), sources.join('\n'))
for (const fault of faults) console.error(`main/skills/${fault}`)
process.exit(faults.length ? 1 : 0)
