import type { DecisionRuntime } from './decisionRuntime.ts'

interface GroupMember<Answer> {
  /** What the first of the group waits for. */
  promise: Promise<Answer>
  runtime: Pick<DecisionRuntime, 'waitAlias'>
  decisionId: string
  toolUseId: string
  signal?: AbortSignal | null
}

/** One answer for a group of identical requests: a further member waits for the decision of the first. */
export async function waitForDecisionGroup<Answer>({
  promise,
  runtime,
  decisionId,
  toolUseId,
  signal,
}: GroupMember<Answer>): Promise<Answer> {
  runtime.waitAlias(decisionId, toolUseId)
  if (!signal) return promise
  const aborted = Promise.withResolvers<never>()
  const leave = () => {
    runtime.waitAlias(decisionId, toolUseId, true)
    aborted.reject(new Error('Permission group member aborted'))
  }
  if (signal.aborted) leave()
  else signal.addEventListener('abort', leave, { once: true })
  try {
    return await Promise.race([aborted.promise, promise])
  } finally {
    signal.removeEventListener('abort', leave)
  }
}
