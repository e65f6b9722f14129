/*
 * Builds on vitest's default reporter, with its summary turned off, and adds a few lines of its
 * own. The start of a run resets the counters and the clock, each ended file moves them on, and
 * the end logs skip reasons, the slowest file and the totals. The totals are logged last, after
 * all that the base class prints.
 */
import {
  DefaultReporter,
  type SerializedError,
  type TestModule,
  type TestRunEndReason,
  type TestSpecification,
} from 'vitest/node'

/** Whoever waits hears at least this often how far it is, once a run takes that long. */
const SILENCE_MS = 15_000

/** Tells each failure in full, and ends with the one line that says how the run went. */
export default class ClosingLineReporter extends DefaultReporter {
  private fileCount = 0
  private endedFiles = 0
  private toldAt = 0

  constructor() {
    super({ summary: false })
  }

  override onTestRunStart(specifications: readonly TestSpecification[]): void {
    super.onTestRunStart(specifications)
    this.fileCount = specifications.length
    this.endedFiles = 0
    this.toldAt = performance.now()
  }

  /** What passes is counted, not listed. */
  override onTestModuleEnd(): void {
    this.endedFiles += 1
    // The clock restarts only when a line is logged: if files end after 10, 16 and 20 s, just the
    // one at 16 s is told.
    if (performance.now() - this.toldAt < SILENCE_MS) return
    this.toldAt = performance.now()
    this.ctx.logger.log(`${this.endedFiles} of ${this.fileCount} files are done`)
  }

  override onTestRunEnd(
    modules: readonly TestModule[],
    errors: readonly SerializedError[],
    reason: TestRunEndReason,
  ): void {
    super.onTestRunEnd(modules, errors, reason)
    // Errors outside the tests count as failures too. One of these, a file with two errors of its
    // own and three failed tests make 1 + 1 + 3 = 5.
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
    this.tellSlowest(modules)
    this.ctx.logger.log(`${count.passed} passed, ${count.failed} failed`)
  }

  private tellSlowest(modules: readonly TestModule[]): void {
    const [slowest, next] = modules.toSorted((a, b) => b.diagnostic().duration - a.diagnostic().duration)
    // With a single file there is nothing to compare, so nothing is said.
    if (!slowest || !next) return
    const seconds = Math.round(slowest.diagnostic().duration / 1000)
    this.ctx.logger.log(`The slowest file: ${slowest.relativeModuleId}, ${seconds} s`)
  }
}
