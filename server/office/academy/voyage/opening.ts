/*
 * Decides what goes into the assistant's prompt at the start of a voyage: an opening script, and
 * how to call the user. The script builder reads the stored triage, marks the script as played,
 * records the event and only then composes the text, so a second request normally gets null.
 * Whoever needs the text for later turns therefore has to keep it. It is kept in the session's
 * metadata beside the triage's `at`, and recalling it compares that value with the current one, so
 * that a new choice makes the kept script stale.
 */
import { isDeepStrictEqual } from 'node:util'
import { recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { isMultiUserMode } from '../../../base/installation/multiUserMode.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import type { AcademyStateFile } from '../academyState.ts'
import type { AcademyEvents } from '../events.ts'
import type { TriageRecords } from '../triage.ts'
import { resolveSuggestedPlaybook, type VoyagePlaybooksNeeds } from './playbooks.ts'
import { buildTriageScript } from './scripts.ts'
import type { VoyageSnapshots } from './snapshot.ts'

/** What opens the assistant's first conversation; null for every other one. Asking for it counts as having given it. */
export function createBuildTriagePromptAppend(
  { variables }: Pick<Environment, 'variables'>,
  needs: VoyagePlaybooksNeeds,
  parts: Pick<AcademyStateFile, 'loadState'> &
    Pick<AcademyEvents, 'recordAcademyEvent'> &
    Pick<TriageRecords, 'markTriageScriptPlayed'> &
    Pick<VoyageSnapshots, 'buildVoyageSnapshot'>,
) {
  return async ({ userId }: { userId: string }): Promise<string | null> => {
    const { triage, profile } = await parts.loadState()
    // A triage that isn't done, or whose script was played, ends here, before anything is counted
    // or written.
    if (triage.status !== 'done' || triage.scriptPlayed) return null
    const isFresh = triage.choice === 'fresh'
    // Only somebody who starts fresh needs the facts. If they can't be read, the script is built
    // without its block of facts.
    const snapshot = isFresh ? await parts.buildVoyageSnapshot(userId).catch(() => null) : null
    // A snapshot's suggestion stands even when it is null, and a direct choice has none. Playbooks
    // are asked for separately only when a fresh start has lost its snapshot, which may have
    // failed over workspaces or employees alone.
    const suggested =
      snapshot || !isFresh
        ? (snapshot?.suggestedPlaybook ?? null)
        : await resolveSuggestedPlaybook(needs).catch(() => null)
    const suggestedPlaybookId = suggested?.id ?? null
    // Where it can't be written down, it is at worst given once more.
    const { isFirst } = await parts
      .markTriageScriptPlayed({ playbookId: suggestedPlaybookId })
      .catch(() => ({ isFirst: true }))
    // The answer of the mark decides, not the state loaded above, which may be out of date by now
    // when two requests overlap.
    if (!isFirst) return null
    // Recorded after the mark, so a request that was turned away leaves no event.
    await parts.recordAcademyEvent({
      name: 'triage_shown',
      userId,
      choice: isFresh ? 'fresh' : 'direct',
      suggestedPlaybookId,
      snapshot: snapshot && {
        workspaces: snapshot.workspaces,
        employees: snapshot.employees,
        teacher: snapshot.teacher !== null,
      },
    })
    const isMissing = isFresh && !suggested
    const inTransit = isMissing ? await needs.cloud.pendingDeclaredPlaybooks() : []
    // With an empty name the script tells the assistant that none was left and that it needn't
    // ask.
    const preferredName = isMultiUserMode(variables) ? '' : profile.preferredName
    return buildTriageScript({ isFresh, preferredName, suggested, snapshot, inTransit })
  }
}

export interface KeptOpeningsNeeds {
  sessions: Pick<Sessions, 'getSessionMetadata' | 'updateSessionMetadata'>
}

interface Conversation {
  projectName: string
  sessionId: string
  userId: string
}

/** What the opening lays down takes several turns, between which the server may begin anew: it stays with its conversation. */
export function createKeptOpenings(
  { sessions }: KeptOpeningsNeeds,
  { loadState }: Pick<AcademyStateFile, 'loadState'>,
) {
  return {
    /** Null once the user has chosen anew. */
    async recallOpening({ projectName, sessionId, userId }: Conversation): Promise<string | null> {
      const { opening } = (await sessions.getSessionMetadata(projectName, sessionId, userId)) ?? {}
      const { script, chosenAt } = recordOf(opening)
      // The kept script belongs to one choice: kept under `at` A, it is dropped as soon as the
      // triage carries B. An empty script gives null as well.
      if (!script || chosenAt !== (await loadState()).triage.at) return null
      return stringOf(script)
    },

    async keepOpening({ projectName, sessionId, userId }: Conversation, script: string): Promise<void> {
      const opening = { script, chosenAt: (await loadState()).triage.at }
      const known = await sessions.getSessionMetadata(projectName, sessionId, userId)
      // Compared by content, since `opening` is a new object on each call and `===` would never
      // match. Keeping the same script again thus costs no write.
      if (isDeepStrictEqual(known?.opening, opening)) return
      await sessions.updateSessionMetadata(projectName, sessionId, { opening }, userId)
    },
  }
}

/** How the user wants to be called; null when nobody knows, or when it could be somebody else. */
export const createBuildPreferredNamePromptAppend =
  ({ variables }: Pick<Environment, 'variables'>, { loadState }: Pick<AcademyStateFile, 'loadState'>) =>
  async (): Promise<string | null> => {
    if (isMultiUserMode(variables)) return null
    // A state that can't be read counts like a missing or empty name: the prompt simply goes
    // without this line.
    const preferredName = (await loadState().catch(() => null))?.profile.preferredName
    return preferredName
      ? `【称呼】用户希望被称为「${preferredName}」。这是已知信息，不要再问用户怎么称呼；自然地用它，不必每句都叫。`
      : null
  }
