import { DefaultReporter, type SerializedError, type TestModule, type TestRunEndReason } from 'vitest/node'

/** Tells each failure in full, and ends with the one line that says how the run went. */
export default class ClosingLineReporter extends DefaultReporter {
  constructor() {
    super({ summary: false })
  }

  /** What passes is counted, not listed. */
  override onTestModuleEnd(): void {}

  override onTestRunEnd(
    modules: readonly TestModule[],
    errors: readonly SerializedError[],
    reason: TestRunEndReason,
  ): void {
    super.onTestRunEnd(modules, errors, reason)
    const count = { passed: 0, failed: errors.length }
    for (const module of modules) {
      if (module.errors().length > 0) count.failed += 1
      for (const test of module.children.allTests()) {
        const { state } = test.result()
        if (state === 'passed' || state === 'failed') count[state] += 1
      }
    }
    this.ctx.logger.log(`${count.passed} passed, ${count.failed} failed`)
  }
}
