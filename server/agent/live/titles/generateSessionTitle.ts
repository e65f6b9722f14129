/*
 * Runs one agent query that names a conversation and sorts its end into a title or a reason for
 * having none. The prompt goes out with options that take away tools and settings, the message
 * stream is read to its end, and the last result is then checked and cleaned. The time limit and
 * the caller's signal share one stop function, which aborts the run and closes the query.
 * Unexpected errors are thrown; known failures are returned.
 */
import { isRecord } from '../../../../contracts/isRecord.ts'
import type { AgentSdk, Options, SDKResultMessage } from '../../runs/agentSdk.ts'
import {
  buildSessionTitleInput,
  cleanGeneratedSessionTitle,
  SESSION_TITLE_OUTPUT_FORMAT,
  SESSION_TITLE_SYSTEM_PROMPT,
} from './sessionTitle.ts'

const DEFAULT_TIMEOUT_MS = 30_000
/** The program asks for the structured answer once more when the model has answered in plain words. */
const SESSION_TITLE_MAX_TURNS = 3

export interface TitleRun
  extends Partial<Pick<Options, 'env' | 'pathToClaudeCodeExecutable' | 'spawnClaudeCodeProcess'>> {
  query: AgentSdk['query']
  userMessage: unknown
  assistantSummary: unknown
  workingDir: string
  model?: string | null | undefined
  structuredOutputEnabled?: boolean
  timeoutMs?: number
  /** Ends the run early, as its time limit does. */
  signal?: AbortSignal
}

export type TitleFailure = 'empty_input' | 'timeout' | 'provider_error' | 'missing_result' | 'invalid_output'

export interface TitleResult {
  title: string | null
  /** Why there is no title. */
  reason: TitleFailure | null
  durationMs: number
  usage: SDKResultMessage['usage'] | null
}

/** Lets an agent without tools, settings and transcript name a conversation. Its process is gone afterwards. */
export async function generateSessionTitle(run: TitleRun): Promise<TitleResult> {
  if (typeof run.query !== 'function') throw new TypeError('query must be a function')
  const prompt = buildSessionTitleInput(run.userMessage, run.assistantSummary)
  if (!prompt) return { title: null, reason: 'empty_input', durationMs: 0, usage: null }

  const startedAt = performance.now()
  const abortController = new AbortController()
  let messages: ReturnType<AgentSdk['query']> | undefined
  let result: SDKResultMessage | null = null
  // Runs at a stop and again in the finally block, so it has to bear being called twice, and also
  // before there is a query.
  const close = () => {
    try {
      messages?.close()
    } catch {
      // Then it is closed.
    }
  }
  const stop = () => {
    abortController.abort()
    close()
  }
  // Unreferenced, so a waiting timer alone doesn't keep the host process alive. Only a missing
  // limit gets the default; a 0 is taken as given.
  const timer = setTimeout(stop, run.timeoutMs ?? DEFAULT_TIMEOUT_MS).unref()
  run.signal?.addEventListener('abort', stop)
  try {
    // A signal aborted earlier no longer fires its event, so the listener above would miss it.
    // This throws before a query begins, and since the inner controller is not aborted, the error
    // reaches the caller.
    run.signal?.throwIfAborted()
    messages = run.query({ prompt, options: optionsOf(run, abortController) })
    // Reads on after a result until the stream ends, so the last result counts.
    for await (const message of messages) if (message.type === 'result') result = message
  } catch (error) {
    // After a result that is an error the program's exit is thrown as well.
    if (!abortController.signal.aborted && !result?.is_error) throw error
  } finally {
    clearTimeout(timer)
    run.signal?.removeEventListener('abort', stop)
    close()
  }

  // An abort outweighs a result that has already arrived, and a stop by the caller's signal is
  // reported as a timeout too. The usage of such a result is still passed on.
  const outcome = abortController.signal.aborted ? failed('timeout') : readTitle(result, run)
  const durationMs = Math.round(performance.now() - startedAt)
  return { ...outcome, durationMs, usage: result?.usage ?? null }
}

/**
 * Spreading undefined, null or an empty string adds no key, so options that were not given are
 * absent rather than set to undefined.
 */
function optionsOf(run: TitleRun, abortController: AbortController): Options {
  const { env, pathToClaudeCodeExecutable, spawnClaudeCodeProcess } = run
  return {
    cwd: run.workingDir,
    systemPrompt: SESSION_TITLE_SYSTEM_PROMPT,
    permissionMode: 'default',
    settingSources: [],
    tools: [],
    mcpServers: {},
    persistSession: false,
    maxTurns: SESSION_TITLE_MAX_TURNS,
    thinking: { type: 'disabled' },
    abortController,
    ...(env && { env }),
    ...(run.model && { model: run.model }),
    ...(run.structuredOutputEnabled && { outputFormat: SESSION_TITLE_OUTPUT_FORMAT }),
    ...(pathToClaudeCodeExecutable && { pathToClaudeCodeExecutable }),
    ...(spawnClaudeCodeProcess && { spawnClaudeCodeProcess }),
  }
}

const failed = (reason: TitleFailure) => ({ title: null, reason })

function readTitle(result: SDKResultMessage | null, { structuredOutputEnabled }: TitleRun) {
  if (!result) return failed('missing_result')
  if (result.is_error || result.subtype !== 'success') return failed('provider_error')
  const { structured_output: structured } = result
  // Falls back to the plain text when structured output is off, is not a record or has an empty
  // title. A title of another type is kept here, but the cleaner turns it into null and so into
  // invalid_output.
  const answer = (structuredOutputEnabled && isRecord(structured) && structured.title) || result.result
  const title = cleanGeneratedSessionTitle(answer)
  return title ? { title, reason: null } : failed('invalid_output')
}
