/*
 * Three steps that follow a turn, each reading the state of the turn or run and writing to a
 * different service. One hands the words of both sides to the memory, one records in the ledger
 * which facts, files and dataset records a reply rests on, and one copies runtime hints to the
 * session id. They share no state and do not call one another. The ledger step alone depends on
 * outside work, since it waits for the change summary before it looks up cited files.
 */
import { withTimeout } from '../../../../base/async/withTimeout.ts'
import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { Datasets } from '../../../../records/datasets/index.ts'
import type { Ledger } from '../../../../records/ledger/index.ts'
import type { SessionState } from '../../../../workspaces/sessions/index.ts'
import type { OpenRun, Turn } from '../openRun.ts'

export interface MemoryArchiveNeeds {
  memory: {
    /** Tells the memory service of a turn, beside whatever comes next. */
    archiveConversationMemory(turn: {
      userId: string
      projectName: string | null
      sessionId: string
      userMessage: string
      assistantMessage: string
      runCompletedAt: string
      memoryInjected: boolean
      memorySession: Promise<string | null> | null
    }): void
  }
}

/** Only what somebody has said here themselves. */
export function archiveTurn({ memory }: MemoryArchiveNeeds, turn: Turn): void {
  const { request, runtime30, reply, addedWords, memoryContext, sessionId, userId, projectName } = turn
  // Without a session id there is nothing to file the words under, so such a turn is passed over
  // as well.
  if (runtime30.channel !== 'interactive' || request.isFromProgram || !sessionId) return
  // Nothing is awaited here, so the caller gets no sign of how the archiving went. Words added
  // during the run are joined to the first message by blank lines: "Sum it up" and "in French"
  // become one user message of two paragraphs.
  memory.archiveConversationMemory({
    userId,
    projectName,
    sessionId,
    userMessage: [request.userMessage, ...[...addedWords.values()].map(({ text }) => text)].join('\n\n'),
    assistantMessage: reply.assistantMessageSnippets.join('\n\n'),
    runCompletedAt: new Date().toISOString(),
    memoryInjected: memoryContext?.memoryInjected === true,
    memorySession: memoryContext?.memorySession ?? null,
  })
}

export interface CitationNeeds {
  ledger: Pick<Ledger, 'isLedgerEnabled' | 'parseRecordCite' | 'recordFactReferences'>
  datasets: Pick<Datasets, 'resolveRecordCitationFactIds'>
  versions: {
    /** Keeps which registered files a reply rests on, and answers the facts that vouch for them. */
    persistFileCitations(reply: {
      fileHrefs: readonly string[]
      text: string
      workspaceId: string | null
      workspacePath: string
      sourceRef: string
      runId: string
      conversationId: string
      employeeId: string | null
      userId: string
    }): Promise<{ factIds: readonly string[] }>
  }
}

/** The files of the run are registered with its change summary, and can be cited from then on. */
const SUMMARY_WAIT_MS = 30_000

/** Keeps in the ledger what a reply rests on. */
export type PersistLedgerCitations = (turn: Turn, changeSummary: Promise<void>) => Promise<void>

export function createPersistLedgerCitations(
  { log, variables }: Pick<Environment, 'log' | 'variables'>,
  needs: CitationNeeds,
): PersistLedgerCitations {
  return async (turn, changeSummary) => {
    // Only the word "false", in whatever case, stops it here. An unset variable goes on, and the
    // ledger itself is asked further down.
    if (variables.LEDGER_ENABLED?.toLowerCase() === 'false') return
    const { reply, projectName, runId, userId, built } = turn
    const tokens = [...reply.ledgerCitationIds]
    const text = reply.assistantMessageSnippets.join('\n\n')
    // Without tokens a reply can still matter, because its text is handed on with the file
    // citations. That takes both a project and some text.
    if (tokens.length === 0 && !(projectName && text)) return
    try {
      if (!needs.ledger.isLedgerEnabled()) return
      const isFile = (token: string) => token.startsWith('file:')
      const isRecord = (token: string) => /^record:/i.test(token)
      // A summary that fails or takes too long must not cost the reply its other citations, so the
      // outcome of the wait is dropped and the work goes on.
      await withTimeout(changeSummary, SUMMARY_WAIT_MS).catch(() => {})
      // Shared by both writes below, so that files and facts are kept under the same run and
      // conversation. The conversation id stands in while the agent has given no session id.
      const origin = {
        runId,
        conversationId: turn.sessionId ?? turn.conversationId,
        userId,
        workspaceId: projectName,
        sourceRef: runId,
        employeeId: built.employeeContext?.employeeId ?? null,
      }
      // Awaited before the facts are gathered, since the answer holds fact ids that belong in the
      // same list.
      const files = await needs.versions.persistFileCitations({
        ...origin,
        text,
        fileHrefs: tokens.filter(isFile),
        workspacePath: built.workingDir,
      })
      // A record token that cannot be parsed yields an empty list, which flatMap drops, so one bad
      // token does not spoil the rest.
      const records = tokens.filter(isRecord).flatMap((href) => needs.ledger.parseRecordCite(href) ?? [])
      // A token with neither prefix is taken as a fact id as it stands. Of "f1", "file:a.md" and
      // "record:x", only "f1" goes in directly; the other two count through the facts found for
      // them.
      const factIds = [
        ...tokens.filter((token) => !isFile(token) && !isRecord(token)),
        ...files.factIds,
        ...needs.datasets.resolveRecordCitationFactIds(records),
      ]
      if (factIds.length === 0) return
      // The same fact can be cited directly and also come back for a file, hence the Set: f1, f2,
      // f1 is recorded as f1, f2.
      needs.ledger.recordFactReferences({
        ...origin,
        factIds: [...new Set(factIds)],
        sourceKind: 'assistant_message',
      })
    } catch (error) {
      // Caught here so that the returned promise still resolves; a lost citation leaves only this
      // line in the log.
      log.warn('[Ledger] citation persist skipped', { runId, error: messageOf(error) })
    }
  }
}

export interface RuntimeHintsNeeds {
  sessions: Pick<SessionState, 'getSessionContext' | 'updateConversationContext'>
}

/**
 * What a new conversation has turned out to need is kept under the id that it began with. Its next turn asks under
 * that of the agent's session.
 */
export async function carryRuntimeHints({ sessions }: RuntimeHintsNeeds, run: OpenRun): Promise<void> {
  const { conversationId, sessionId } = run
  // With equal ids the context is already where the next turn will look, and without a session id
  // there is no place to copy it to.
  if (!sessionId || sessionId === conversationId) return
  const known = await sessions.getSessionContext(conversationId)
  if (!known?.runtimeHints) return
  const { runtimeHints, projectName, projectPath } = known
  // The update works on the context as it stands under the session id and keeps its other fields.
  // Project name and path are replaced only by values that are not empty. Hints are merged key by
  // key and the newer conversation wins: { a: 1, b: 1 } with { b: 2 } gives { a: 1, b: 2 }.
  await sessions.updateConversationContext(sessionId, (context) => ({
    ...context,
    ...(projectName && { projectName }),
    ...(projectPath && { projectPath }),
    runtimeHints: { ...context.runtimeHints, ...runtimeHints },
    lastActivity: Date.now(),
  }))
}
