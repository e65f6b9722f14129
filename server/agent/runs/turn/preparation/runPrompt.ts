import { isUntrustedExternalChannel } from '../../../permissions/actors/untrustedChannel.ts'
import type { Rooms } from '../../../rooms/index.ts'
import type { ToolHooks } from '../../hooks/index.ts'
import type { ConversationRegistry } from '../../request/conversations/conversationRegistry.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { OpenRun } from '../openRun.ts'

export interface RoomCatchupNeeds {
  rooms: Pick<Rooms, 'prependEmployeeRoomCatchup' | 'prependMivoWorkResultCatchup'>
  /** Whether the assistant itself speaks in the run. */
  assistant: { isMivoActorRequest(request: RunRequest): boolean }
}

export interface RunPromptNeeds extends RoomCatchupNeeds {
  assistant: RoomCatchupNeeds['assistant'] & {
    /**
     * The prompt with what the user wants the assistant to keep to, as far as the conversation hasn't been told. Only
     * what has reached the model counts as told. Never fails.
     */
    prepareOzaStandingTurn(
      prompt: string,
      turn: { eligible: boolean; conversationId: string; ownerUserId: string },
      marks: { getMark(id: string): object | null; setMark(id: string, mark: object): void },
    ): Promise<{ prompt: string; onPromptDelivered(aliases: Iterable<string>): boolean }>
  }
}

type Parts = Pick<ToolHooks, 'appendMediaAttachmentPromptHint'> &
  Pick<ConversationRegistry, 'getStandingContextMark' | 'setStandingContextMark'>

/** The user's words with what happened in the conversation's room since its participants last looked, each told once. */
export function prependRoomCatchups(needs: RoomCatchupNeeds, run: OpenRun, prompt: string): string {
  const { request, projectName, userId, built } = run
  const room = { projectName, userId, conversationId: idOf(run) }
  const employeeId = built?.employeeContext?.employeeId
  const told = needs.rooms.prependEmployeeRoomCatchup(prompt, { ...room, employeeId })
  const isMivo = needs.assistant.isMivoActorRequest(request)
  return needs.rooms.prependMivoWorkResultCatchup(told, { ...room, isMivo })
}

/** What the agent gets as the user's message. */
export async function composePrompt(
  needs: RunPromptNeeds,
  { appendMediaAttachmentPromptHint, getStandingContextMark, setStandingContextMark }: Parts,
  run: OpenRun,
  words: string,
): Promise<string> {
  const { request, userId: ownerUserId } = run
  const told = prependRoomCatchups(needs, run, appendMediaAttachmentPromptHint(words, request.images))
  const eligible = needs.assistant.isMivoActorRequest(request) && !isUntrustedExternalChannel(request)
  const { prompt, onPromptDelivered } = await needs.assistant.prepareOzaStandingTurn(
    told,
    { eligible, ownerUserId, conversationId: idOf(run) },
    { getMark: getStandingContextMark, setMark: setStandingContextMark },
  )
  run.onPromptDelivered = onPromptDelivered
  return prompt
}

const idOf = ({ latestProviderConversationRef, conversationId }: OpenRun) =>
  latestProviderConversationRef ?? conversationId
