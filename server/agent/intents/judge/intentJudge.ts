/*
 * Turns questions and a user message into checked decisions. Configuration and backend are fixed
 * when the judge is created; a request then has its questions normalized, is answered early where
 * no call is needed, and otherwise goes to the backend. What comes back is held against the
 * backend's evidence policy and cut down to the keys that were asked, and an error on the way
 * becomes a degraded result.
 */
import { isRecord } from '../../../../contracts/isRecord.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import { JUDGE_PERFORMERS } from '../intentDefinition.ts'
import {
  createJudgeBackend,
  type Degradation,
  type JudgeConfig,
  type JudgeContext,
  type RunOneShot,
  resolveIntentJudgeConfig,
} from './judgeBackends.ts'
import {
  applyEvidencePolicy,
  type EvidencePolicy,
  type JudgeDecision,
  type JudgeQuestion,
} from './judgeEvidence.ts'

/** Answers whether a message asks for these capabilities, with one call for all questions. Never throws. */
export interface IntentJudge {
  judge(request: {
    state: { userMessage?: string | null | undefined }
    questions: readonly JudgeQuestion[]
    context?: JudgeContext
  }): Promise<JudgeResult>
  backend: string
  evidence: EvidencePolicy
  config: JudgeConfig
}

interface JudgeResult {
  ok: boolean
  decisions: JudgeDecision[]
  /** Why there is no verdict. */
  degraded?: Degradation
  latencyMs: number
  backend: string
}

export interface JudgeHost {
  variables: Variables
  log: Log
  runOneShot: RunOneShot
}

interface JudgeOptions {
  backend?: string
  /** Whose variables from before there was one judge apply besides its own. */
  legacyProfile?: string
}

export function createIntentJudge(host: JudgeHost, options: JudgeOptions = {}): IntentJudge {
  // Read once from the host's variables. The `envOverride` of a request has no say here; it is
  // just passed on to the backend.
  const config = resolveIntentJudgeConfig(host.variables, options)
  if (config.unknownBackend) {
    const { requestedBackend } = config
    host.log.warn('[IntentJudge] unknown backend, falling back to oneshot', { requestedBackend })
  }
  const backend = createJudgeBackend(config.backend, host.runOneShot)

  async function decide(
    userMessage: string,
    questions: readonly JudgeQuestion[],
    context: JudgeContext,
  ): Promise<Omit<JudgeResult, 'latencyMs' | 'backend'>> {
    // The order decides the outcome: no valid questions give an empty success even when the judge
    // is disabled, while a blank message gives one only when it isn't.
    if (questions.length === 0) return { ok: true, decisions: [] }
    if (config.backend === 'disabled') return { ok: false, decisions: [], degraded: { reason: 'disabled' } }
    if (userMessage === '') return { ok: true, decisions: [] }

    // The request's own timeout counts only above zero: 0, a negative number or none leaves the
    // configured one, such as 4000.
    const timeoutMs = (context.timeoutMs ?? 0) > 0 ? context.timeoutMs! : config.timeoutMs
    const verdict = await backend.decide({
      userMessage,
      questions,
      context,
      config: { ...config, timeoutMs },
    })
    if (!verdict.ok || !Array.isArray(verdict.decisions)) {
      const degraded = (!verdict.ok && verdict.degraded) || { reason: 'unknown' }
      return { ok: false, decisions: [], degraded }
    }
    const asked = new Set(questions.map(({ key }) => key))
    // The evidence policy runs before the filter because the filter reads `key` from its result,
    // not from the raw record.
    const decisions = verdict.decisions
      .filter(isRecord)
      .map((decision) => applyEvidencePolicy(decision, backend.evidence, userMessage))
      .filter(({ key }) => asked.has(key))
    return { ok: true, decisions }
  }

  return {
    backend: config.backend,
    evidence: backend.evidence,
    config,
    async judge({ state, questions, context = {} }) {
      const startedAt = performance.now()
      // `decide` is async, so a throw inside it, also one from the backend, arrives as a rejection
      // and can be turned into a result.
      const result = await decide(
        state.userMessage?.trim() ?? '',
        questions.flatMap(normalizeQuestion),
        context,
      ).catch((error: unknown) => ({
        ok: false,
        decisions: [],
        degraded: { reason: 'unexpected-error', error: messageOf(error) },
      }))
      return { ...result, latencyMs: Math.round(performance.now() - startedAt), backend: config.backend }
    },
  }
}

/** Only what the model has to know; a question without a criterion can't be asked. */
function normalizeQuestion({ key, criterion, names, performer }: JudgeQuestion): JudgeQuestion[] {
  // The empty array makes `flatMap` drop the question, so it never counts as asked.
  if (!key?.trim() || !criterion?.trim()) return []
  const known = (names ?? []).filter((name) => name.trim() !== '')
  return [
    {
      key: key.trim(),
      criterion,
      ...(known.length > 0 && { names: known }),
      ...(performer && JUDGE_PERFORMERS.includes(performer) && { performer }),
    },
  ]
}
