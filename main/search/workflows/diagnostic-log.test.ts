import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { TestBrowser, workflowOf } from '../testing'
import { DiagnosticLog } from './diagnostic-log'
import { WorkflowExecutor } from './workflow-executor'

const folder = mkdtempSync(join(tmpdir(), 'search-diagnosis-'))
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('when enabled, it records each failure and the first success of a step', async () => {
  const browser = new TestBrowser()
  browser.runScript = async name =>
    name === 'page-html' ? '<html>' : name === 'dom-probe' ? { title: '聊天' } : null
  const executor = new WorkflowExecutor({
    browserHost: browser.asHost,
    accountId: 'a',
    userDataDir: folder,
    track: () => {},
  })
  const workflow = workflowOf([
    { id: '../good', type: 'store', params: { key: 'a', value: 1 } },
    { id: 'bad', type: 'click', label: '点', params: { selector: '.a' }, skipOnFailure: true },
  ])
  const run = (diagnosticLog: DiagnosticLog) => executor.execute(workflow, { diagnosticLog })
  await run(new DiagnosticLog(folder))
  expect(readdirSync(folder)).toEqual([])

  vi.stubEnv('ENABLE_Q_SEARCH_DIAGNOSTIC_LOG', 'true')
  const diagnosticLog = new DiagnosticLog(folder)
  await run(diagnosticLog)
  await run(diagnosticLog)
  vi.unstubAllEnvs()
  const read = (name: string) => readFileSync(join(folder, 'test', name), 'utf8')
  expect(read('___good.log').match(/SUCCESS_BASELINE/g)).toHaveLength(1)
  expect(
    read('bad.log').match(/\[WARN\] \[QSearchDiagnostic:WARN:test:bad\] 步骤执行失败但已跳过 \[点\]/g),
  ).toHaveLength(2)
  expect(read('bad.log')).toContain('"liveDomProbe": {\n    "title": "聊天"')
  expect(readdirSync(join(folder, 'test/html'))).toHaveLength(3)
})
