/*
 * Picks, from the resolved matches of a run, the questions that go to a model. Candidates pass
 * checks on registry, availability, actor and operator switches, and the survivors take over
 * blocking, group and token settings from their definition. The result keeps the order of the
 * matches, with one question per key.
 */
import type { Variables } from '../../../base/processes/processes.ts'
import { isExcludedActor, type JudgeSwitch, type ReadGate } from '../intentDefinition.ts'
import type { ResolvedIntents } from '../intentEngine.ts'
import type { IntentRegistry } from '../intentRegistry.ts'
import { isIntentAvailable } from '../projection/intentProjection.ts'
import { isQuestionSwitchedOff } from './judgeBackends.ts'
import type { JudgeQuestion } from './judgeEvidence.ts'

export interface AskedQuestion extends JudgeQuestion {
  /** The tools of the run wait for the answer. */
  blocking: boolean
  group: string | null
  maxTokens: number | null
  judgeSwitch: JudgeSwitch | null
}

/** What is worth asking a model: candidates of which a yes would change something. */
export function collectJudgeQuestions(
  { matches, context }: ResolvedIntents,
  host: { registry: IntentRegistry; readGate: ReadGate; variables: Variables },
  requestedActor?: string | null,
): AskedQuestion[] {
  // A requested actor replaces that of the run; null or undefined keeps it.
  const actorType = requestedActor ?? context.actorType
  const questions = new Map<string, AskedQuestion>()
  for (const { matched, candidate, judgeable } of matches) {
    // Only an explicit false bars a candidate; an absent judgeable lets it pass. The first
    // accepted question of a key wins.
    if (matched || !candidate?.criterion.trim() || judgeable === false || questions.has(candidate.key))
      continue
    const definition = host.registry.get(candidate.key)
    if (!definition || !isIntentAvailable(definition, host.readGate)) continue
    const { arbiter, group = null, legacy } = definition
    const judgeSwitch = legacy?.judgeSwitch ?? null
    if (isExcludedActor(definition, actorType) || isQuestionSwitchedOff(host.variables, judgeSwitch)) continue
    const { blocking = false, maxTokens = null } = arbiter ?? {}
    questions.set(candidate.key, { ...candidate, blocking, group, maxTokens, judgeSwitch })
  }
  return [...questions.values()]
}
