import { parseCLI, startVitest } from 'vitest/node'

/**
 * Runs the tests that the command-line arguments select, and returns whether they passed.
 *
 * A browser can be late on a busy computer, so browser test files that fail are run again up to `retries`
 * times. The whole file is repeated because its tests share one running application.
 */
export async function runTests(args, retries) {
  const { filter, options } = parseCLI(['vitest', 'run', ...args])
  const first = await runOnce(filter, options)
  let last = first
  for (let retry = 0; retry < retries && last.mayRetry; retry++) {
    console.warn('Running the failed files again, because a busy computer can make a browser late …')
    last = await runOnce(
      last.failed.map(file => file.moduleId),
      options,
    )
  }
  if (last.hasPassed && !first.hasPassed) {
    console.warn('All tests have passed, but these only on another try. If that happens often, find out why:')
    for (const line of first.failed.flatMap(describeFailures)) console.warn(`  ${line}`)
  }
  return last.hasPassed
}

async function runOnce(filter, options) {
  process.exitCode = 0 // Vitest reports every kind of failure by setting the exit code.
  const vitest = await startVitest('test', filter, { ...options })
  const failed = vitest.state.getTestModules().filter(file => !file.ok())
  const hasStrayErrors = vitest.state.getUnhandledErrors().length > 0
  return {
    failed,
    hasPassed: !process.exitCode,
    mayRetry: failed.length > 0 && !hasStrayErrors && failed.every(file => file.project.name === 'browser'),
  }
}

function describeFailures(file) {
  const tests = [...file.children.allTests('failed')]
  return [
    ...file.errors().map(error => `${file.relativeModuleId}: ${error.message}`),
    ...tests.map(test => `${file.relativeModuleId} > ${test.fullName}: ${test.result().errors[0]?.message}`),
  ]
}
