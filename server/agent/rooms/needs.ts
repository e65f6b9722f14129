import type { WorkNotice } from '../../../contracts/work/workNotice.ts'
import type { Catalogue } from '../../workspaces/catalogue/index.ts'
import type { Sessions } from '../../workspaces/sessions/index.ts'
import type { Runs } from '../runs/index.ts'
import type { RoomParticipant } from './participants.ts'
import type { RoomTakeover } from './store/takeoverView.ts'

/** A hand-off that waits for the user's word, or has had it; only the work's own functions look inside. */
export type HandoffDraft = object

export interface RoomsNeeds {
  catalogue: Pick<Catalogue, 'findKeyAtRest' | 'keepName' | 'listProjectsMetadata' | 'loadProjectConfig'>
  sessions: Pick<
    Sessions,
    | 'getSessions'
    | 'getSessionTranscriptFiles'
    | 'getRecentSessionMessages'
    | 'getSessionMetadata'
    | 'upsertSessionParticipant'
  >
  runs: Pick<Runs, 'sanitizeCommandSessionOptions' | 'emitCompatibilityEvent' | 'listActiveConversations'>
  assistant: {
    /** The participants of a conversation as the assistant's rules let them be seen. */
    mivoParticipants(sessionId: string, participants: RoomParticipant[]): RoomParticipant[]
  }
  work: {
    parseWorkResultCard(content: string): object | null
    parseWorkBlockerCard(content: string): object | null
    parseWorkNotice(content: string): WorkNotice | null
    renderWorkResultText(card: object, options?: { maxChars?: number }): string
    renderWorkBlockerText(card: object, options?: { maxChars?: number }): string
    renderWorkNoticeText(notice: WorkNotice): string
    projectHandoffConfirmNotice(notice: WorkNotice, draft: HandoffDraft | null): WorkNotice
    takeoverClientView(takeover: RoomTakeover): object
    continuousWorkStore: { getHandoffDraftForHost(draftId: string): HandoffDraft | null }
  }
}
