/** Names the tests that passed only on a retry. Each of them is a defect, in the test or in the code. */
export class RetryReporter {
  onTestRunEnd(modules) {
    const flaky = modules
      .flatMap(module => [...module.children.allTests()])
      .filter(test => test.diagnostic()?.flaky)
    if (!flaky.length) return
    console.warn('These tests passed only on a retry and must be fixed:')
    for (const test of flaky)
      console.warn(
        `  ${test.module.relativeModuleId} > ${test.fullName}\n    ${test.result().errors?.[0]?.message}`,
      )
  }
}
