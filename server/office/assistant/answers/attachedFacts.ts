import type { ParticipantExecutor } from '../../../agent/rooms/index.ts'
import { withTimeout } from '../../../base/async/withTimeout.ts'
import { codeOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { RoomWorkFacts } from '../../work/index.ts'
import { roomBrakeIntent } from '../../work/words/userIntent.ts'

/** A question as the room hands it over. */
export type Question = Parameters<ParticipantExecutor['run']>[0]
export type Asked = Pick<Question, 'room' | 'inbound'>

/** What the memory service knows about the question. */
export interface MemoryFacts {
  text: string
  /** Where the memories lie that the text is made of. */
  uris: readonly string[]
  outcome: string
  items: number
  ms: number
}

/** The blocks that go with every turn of the assistant. */
export interface StandingFacts {
  instructions: string | null
  /** What the user was told lately. */
  told: string | null
}

type Source<In, Out> = ((input: In) => Promise<Out | null>) | null

/** Who knows something that an answer can rest on. Where nobody does, it is never attached. */
export interface FactSources {
  orgFacts: Source<string, string>
  workFacts: Source<Asked, RoomWorkFacts>
  memoryFacts: Source<Asked, MemoryFacts>
  standingFacts: Source<Asked, StandingFacts>
  /** Bounds the work and the standing blocks, too. */
  orgFactsTimeoutMs: number
  memoryTimeoutMs: number
}

export interface AttachedFacts {
  /** Of the organisation's records. */
  facts: string
  work: RoomWorkFacts | null
  memory: MemoryFacts | null
  standing: StandingFacts | null
}

const TOO_SLOW = 'FACTS_TOO_SLOW'
const ORDER_TIMEOUT_MS = 30_000

/** Asks everybody at once. Nobody is waited for long, and none that fails stops the answer. */
export async function readAttachedFacts(
  sources: FactSources,
  asked: Asked,
  log: Log,
): Promise<AttachedFacts> {
  const { orgFactsTimeoutMs, memoryTimeoutMs } = sources

  async function ask<In, Out>(source: Source<In, Out>, input: In, timeoutMs: number): Promise<Out | null> {
    if (!source) return null
    const answer = (async () => source(input))()
    return withTimeout(answer, timeoutMs, { code: TOO_SLOW })
  }

  /** The words of an error may quote the conversation. */
  const goWithout = (what: string) => (error: unknown) => {
    log.warn('[MivoAsk] answering without some facts', { what, code: codeOf(error) ?? 'failed' })
    return null
  }

  async function askMemory(): Promise<MemoryFacts | null> {
    const none = { text: '', uris: [], items: 0 }
    try {
      return await ask(sources.memoryFacts, asked, memoryTimeoutMs)
    } catch (error) {
      goWithout('memory')(error)
      const isLate = codeOf(error) === TOO_SLOW
      return {
        ...none,
        ...(isLate ? { outcome: 'timeout', ms: memoryTimeoutMs } : { outcome: 'error', ms: 0 }),
      }
    }
  }

  const isOrder = roomBrakeIntent(asked.inbound.text) !== null
  const [facts, work, standing, memory] = await Promise.all([
    ask(sources.orgFacts, asked.inbound.text, orgFactsTimeoutMs).catch(goWithout('records')),
    // What has become of an order has to be told, however long the work takes to stop.
    ask(sources.workFacts, asked, isOrder ? ORDER_TIMEOUT_MS : orgFactsTimeoutMs).catch(goWithout('work')),
    ask(sources.standingFacts, asked, orgFactsTimeoutMs).catch(goWithout('standing')),
    asked.room.userId ? askMemory() : null,
  ])
  return { facts: facts?.trim() ?? '', work, memory, standing }
}
