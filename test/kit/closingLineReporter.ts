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
    const reasons = new Set<string>()
    for (const module of modules) {
      if (module.errors().length > 0) count.failed += 1
      for (const test of module.children.allTests()) {
        const result = test.result()
        if (result.state === 'passed' || result.state === 'failed') count[result.state] += 1
        if (result.state === 'skipped' && result.note) reasons.add(result.note)
      }
    }
    for (const reason of reasons) this.ctx.logger.log(`Some tests were skipped: ${reason}`)
    this.ctx.logger.log(`${count.passed} passed, ${count.failed} failed`)
  }
}
