import type { ParticipantExecutor } from '../../../agent/rooms/answers/participantExecutor.ts'
import type { Rooms } from '../../../agent/rooms/index.ts'
import { type RoomUsage, roomUsage } from '../../../agent/rooms/roomEventFields.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { isJsonObject } from '../../../base/jsonValues.ts'
import type { LightChat, LightChatResult } from '../../../host/models/lightChatStream.ts'
import type { ResourceRoots } from '../implementationDir.ts'
import { type AskContext, buildMessages, buildSystemText } from './askPrompt.ts'
import { type Asked, type FactSources, type Question, readAttachedFacts } from './attachedFacts.ts'
import { failureNotice } from './failureNotice.ts'
import type { MarkedAnswer, TakeoverKind } from './markedAnswer.ts'
import { createReadPersona, personaFileOf } from './persona.ts'
import { createSpokenAnswer } from './spokenAnswer.ts'

export interface AskNeeds {
  rooms: Pick<Rooms, 'getRecentRoomContext' | 'readRoomFileRefs' | 'sessionRoomConfig'>
  models: Pick<LightChat, 'runLightChatStream'>
}

/** Neighbours that an answer can do without. */
export interface AskCompany extends FactSources {
  /** Takes jobs over from a conversation. */
  takeover: {
    openFromMouth(request: {
      room: Asked['room']
      kind: TakeoverKind
      inbound: Asked['inbound']
      receiptMessageId: string
    }): Promise<{ ok: boolean; reason?: string }>
  } | null
  /** Keeps which memories were put into which prompt. */
  recordInjections:
    | ((uris: readonly string[], where: { conversationId: string; source: 'ask' }) => unknown)
    | null
  resources: ResourceRoots
}

const ALONE: AskCompany = {
  ...{ orgFacts: null, workFacts: null, memoryFacts: null, standingFacts: null },
  ...{ takeover: null, recordInjections: null, resources: {} },
  orgFactsTimeoutMs: 1500,
  memoryTimeoutMs: 2000,
}

type Prepared = ({ ok: true } & AskContext) | { ok: false; reason: 'context-unavailable' }

export interface MivoAskExecutor extends ParticipantExecutor {
  prepare(question: Asked): Promise<Prepared>
}

/** Lets the assistant answer a question beside a conversation: one streamed call of the model, without tools. */
export function createMivoAskExecutor(
  { log, closing }: Pick<Environment, 'log' | 'closing'>,
  needs: AskNeeds,
  given: Partial<AskCompany> = {},
): MivoAskExecutor {
  const company: AskCompany = { ...ALONE, ...given }
  const readPersona = createReadPersona(company.resources)

  async function prepare({ room, inbound }: Asked): Promise<Prepared> {
    const attached = readAttachedFacts(company, { room, inbound }, log)
    try {
      const persona = await readPersona(personaFileOf(room))
      const recent = await needs.rooms.getRecentRoomContext(room, inbound.seq)
      const hasFiles = inbound.fileRefs.length > 0
      const files = hasFiles ? await needs.rooms.readRoomFileRefs(room.projectPath, inbound.fileRefs) : ''
      return { ok: true, persona, recent, files, ...(await attached) }
    } catch (error) {
      log.error('[MivoAsk] nothing to answer from:', messageOf(error))
      return { ok: false, reason: 'context-unavailable' }
    }
  }

  async function run(question: Question): Promise<void> {
    const { room, inbound, emit, signal } = question
    const context = (question.prepared as Prepared | undefined) ?? (await prepare(question))
    if (!context.ok) throw new Error(context.reason)

    const { ROOM_DEEP_EFFORT, ROOM_QUICK_EFFORT } = needs.rooms.sessionRoomConfig
    // Where nobody takes jobs over, the answer must not say that somebody does.
    const spoken = createSpokenAnswer(question, company.takeover && context.work)
    const { user } = question.context
    const isMember = isJsonObject(user) && user.auth_mode === 'kavro-cloud'
    const fail = (reason: string, reasoningContent?: string) => {
      const text = [spoken.text, failureNotice(reason, isMember)].filter((part) => part !== '').join('\n\n')
      emit({ type: 'room-message-error', reason, text, reasoningContent })
    }
    const forget = closing.add("the assistant's answer", () => fail('interrupted'))
    const answer = await needs.models
      .runLightChatStream({
        system: buildSystemText(context.persona),
        messages: buildMessages(inbound.text, context, question.catchup),
        effort: question.deepThinking ? ROOM_DEEP_EFFORT : ROOM_QUICK_EFFORT,
        user,
        signal,
        onDelta: spoken.hear,
        onReasoningDelta: (text) => emit({ type: 'room-message-reasoning-delta', text }),
      })
      .finally(forget)

    const marked = spoken.end(answer.ok)
    const { reasoningContent, model, latencyMs } = answer
    const { text } = spoken
    const reason = answer.degraded?.reason ?? (text.trim() === '' ? 'empty-response' : null)
    if (reason === null) {
      const usage = usageOf(answer, context, marked)
      const personaVersion = context.persona.version
      emit({ type: 'room-message-complete', text, reasoningContent, model, latencyMs, personaVersion, usage })
      if (marked.takeover && !signal.aborted) await takeOver(question, marked.takeover)
    } else {
      fail(reason, reasoningContent)
    }
    await recordMemories(room.conversationId, context)
  }

  /** The answer, which says that the job is taken over, is stored by now. */
  async function takeOver({ room, inbound, replyMessageId }: Question, kind: TakeoverKind): Promise<void> {
    try {
      const request = { room, kind, inbound, receiptMessageId: replyMessageId }
      const opened = await company.takeover?.openFromMouth(request)
      if (!opened?.ok) log.warn('[MivoAsk] takeover not opened', { kind, reason: opened?.reason })
    } catch (error) {
      log.error('[MivoAsk] takeover not opened', { kind, code: codeOf(error), error: messageOf(error) })
    }
  }

  async function recordMemories(conversationId: string, { memory }: AskContext): Promise<void> {
    if (!memory?.text || memory.uris.length === 0) return
    try {
      await company.recordInjections?.(memory.uris, { conversationId, source: 'ask' })
    } catch (error) {
      log.warn('[MivoAsk] memories in use not recorded:', messageOf(error))
    }
  }

  return { prepare, run }
}

function usageOf(answer: LightChatResult, context: AskContext, { reroute }: MarkedAnswer): RoomUsage {
  const { facts, work, memory, standing } = context
  const { boundWork, recentFinishedWork, handedOutWorks = [] } = work?.snapshot ?? {}
  const hasOrgFacts = facts !== '' || boundWork || recentFinishedWork || handedOutWorks.length > 0
  const lengthOf = (text: string | null) => [...(text ?? '')].length
  return {
    ...roomUsage({ ...answer.usage, first_token_latency_ms: answer.firstTokenMs }),
    retrieved: false,
    ...(hasOrgFacts && { org_facts: true }),
    ...(memory && { memory: { outcome: memory.outcome, items: memory.items, ms: memory.ms } }),
    ...(standing && {
      standing: {
        instructions_chars: lengthOf(standing.instructions),
        told_chars: lengthOf(standing.told),
      },
    }),
    ...(reroute && { reroute: 'task' }),
  }
}
