import type { Progress } from '../../progress/index.ts'
import type { RunStatusData, TellPage } from '../request/runEvents.ts'
import type { OpenRun } from './openRun.ts'
import type { StageMark } from './runTelemetry.ts'

export interface ReportNeeds {
  progress: Pick<Progress, 'telemetry'>
}

type Extra = Partial<Omit<RunStatusData, 'message'>>

/** What a run tells of itself. Nobody who can't be told ever costs the run anything. */
export interface RunReports {
  /** For the record, and for whoever listens inside the server. */
  emitRuntimeStage(run: OpenRun, stage: string, data?: object): StageMark
  tellPage: TellPage
  emitStatus(run: OpenRun, data: RunStatusData): void
  /** A line while nothing has gone to the agent yet. */
  emitPrepStatus(run: OpenRun, message: string, phase?: string, extra?: Extra): void
  /** A passing line. Of several at once only the first and the last are told. */
  emitLiveStatus(run: OpenRun, message: string, extra?: Extra): void
  /** Something lasting is told next, which no passing line may follow. */
  dropLiveStatus(run: OpenRun): void
  /** Something that the run goes on without. */
  onDegraded(run: OpenRun, event: object): void
}

const LIVE_STATUS_INTERVAL_MS = 250

interface LiveLine {
  pending: { message: string; extra: Extra } | null
  timer: NodeJS.Timeout | null
  sentAt: number
}

export function createRunReports(needs: ReportNeeds, tellPage: TellPage): RunReports {
  const lines = new WeakMap<OpenRun, LiveLine>()

  function lineOf(run: OpenRun): LiveLine {
    const line = lines.get(run) ?? { pending: null, timer: null, sentAt: Number.NEGATIVE_INFINITY }
    lines.set(run, line)
    return line
  }

  const reports: RunReports = {
    emitRuntimeStage({ runtime30: { telemetry }, sink, conversationId }, stage, data = {}) {
      const record = telemetry.mark(stage, data)
      sink.emitRuntimeEvent({
        type: 'run.stage',
        stage,
        runId: telemetry.meta.runId,
        conversationId,
        data: record,
      })
      return record
    },

    tellPage,

    emitStatus(run, data) {
      const { sessionId: providerConversationRef } = run
      tellPage(run, { type: 'status', providerConversationRef, data })
    },

    emitPrepStatus(run, text, phase = 'preparing', extra = {}) {
      const message = collapse(text)
      if (message) reports.emitStatus(run, { message, live: true, can_interrupt: true, phase, ...extra })
    },

    emitLiveStatus(run, text, extra = {}) {
      const message = collapse(text)
      if (!message) return
      const line = lineOf(run)
      line.pending = { message, extra }
      const left = LIVE_STATUS_INTERVAL_MS - (Date.now() - line.sentAt)
      if (left <= 0) flushLiveStatus(run)
      else line.timer ??= run.handle.addTimer(setTimeout(() => flushLiveStatus(run), left))
    },

    dropLiveStatus(run) {
      const line = lineOf(run)
      line.pending = null
      stopTimer(run, line)
    },

    onDegraded({ runId, runtime30 }, given) {
      const event = { ...given, at: Date.now() }
      runtime30.degradedEvents = [...(runtime30.degradedEvents ?? []), event]
      // Finds the run's record only when that is written already; else the event comes with it.
      needs.progress.telemetry.recordRunDegradedEvent({ runId, event })
    },
  }

  function flushLiveStatus(run: OpenRun): void {
    const line = lineOf(run)
    const { pending } = line
    reports.dropLiveStatus(run)
    // An open card is what the page has to show.
    if (!pending || run.progressRuntime?.decisions.count()) return
    const { message, extra } = pending
    line.sentAt = Date.now()
    run.progressRuntime?.session.dispatch('runtime', { line: message })
    reports.emitStatus(run, { message, live: true, can_interrupt: true, ...extra })
  }

  return reports
}

function stopTimer({ handle }: OpenRun, line: LiveLine): void {
  if (!line.timer) return
  clearTimeout(line.timer)
  handle.clearTimer(line.timer)
  line.timer = null
}

const collapse = (text: string) => text.replace(/\s+/g, ' ').trim()
