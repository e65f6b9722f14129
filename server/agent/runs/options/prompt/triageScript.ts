import type { ConversationRegistry } from '../../request/conversations/conversationRegistry.ts'

export interface TriageScriptNeeds {
  academy: {
    /** What opens the assistant's first session; asking for it counts as having played it. */
    buildTriagePromptAppend(request: { userId: string }): Promise<string | null>
  }
}

type Decisions = Pick<ConversationRegistry, 'getTriageScriptDecision' | 'setTriageScriptDecision'>

/** The script of the first voyage, which is chosen once, so that every turn of its conversation has the same. */
export async function resolveTriagePromptAppendForRun(
  { academy }: TriageScriptNeeds,
  decisions: Decisions,
  run: { actorType: string; prewarm: boolean; conversationId: string | null; userId: string },
): Promise<string | null> {
  const { conversationId, userId } = run
  if (run.actorType !== 'mivo' || run.prewarm) return null
  const decided =
    conversationId && decisions.getTriageScriptDecision<{ script: string | null }>(conversationId)
  if (decided) return decided.script
  const script = await academy.buildTriagePromptAppend({ userId })
  if (conversationId) decisions.setTriageScriptDecision(conversationId, { script })
  return script
}
