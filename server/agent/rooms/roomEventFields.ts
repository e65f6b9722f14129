import { isRecord } from '../../../contracts/isRecord.ts'
import { firstCharacters } from '../../base/text/clipText.ts'
import { MAX_REASONING_CHARS, ROOM_PROMISES, type RoomPromise } from './vocabulary.ts'

const MAX_SOURCES = 20
const REASON_CHARS = 100
const COUNTS = [
  'input_tokens',
  'output_tokens',
  'cache_read_input_tokens',
  'cache_creation_input_tokens',
  'first_token_latency_ms',
] as const
const MEMORY_OUTCOMES = ['hit', 'empty', 'disabled', 'circuit_open', 'error', 'timeout', 'skipped']

export const TERMINAL_EVENTS = Object.freeze([
  'room-message-complete',
  'room-message-error',
  'room-message-cancelled',
] as const)
export type TerminalEventType = (typeof TERMINAL_EVENTS)[number]

/** The end of an answer, as far as it may be stored and shown. */
export interface RoomTerminalFields {
  type: TerminalEventType
  text: string
  reasoningContent: string
  reason: string | null
  model: string | null
  personaVersion: string | null
  retrievedAt: string | null
  latencyMs?: number
  usage: RoomUsage
  sources: { url: string; title: string }[]
}

export interface RoomUsage extends Partial<Record<(typeof COUNTS)[number], number>> {
  /** Whether the answer was searched for on the web. */
  retrieved?: boolean
  /** The answer rests on data of the organisation that the server attached. */
  org_facts?: true
  /** A quick answer found the question to be a task. */
  reroute?: 'task'
  /** The answer says that the assistant takes the job: a start looks whether it has. */
  promises?: RoomPromise
  memory?: { outcome: string; items: number; ms: number }
  standing?: { instructions_chars: number; told_chars: number }
}

/** Lets through what is known, so that nothing else of an engine or a model reaches the page or the file. */
export function roomTerminalFields(
  event: { type: TerminalEventType } & Record<string, unknown>,
): RoomTerminalFields {
  const { latencyMs } = event
  return {
    type: event.type,
    text: textOrNull(event.text) ?? '',
    reasoningContent: firstCharacters(textOrNull(event.reasoningContent) ?? '', MAX_REASONING_CHARS),
    reason: textOrNull(event.reason)?.slice(0, REASON_CHARS) ?? null,
    model: textOrNull(event.model),
    personaVersion: textOrNull(event.personaVersion),
    retrievedAt: textOrNull(event.retrievedAt),
    ...(isAmount(latencyMs) ? { latencyMs } : {}),
    usage: roomUsage(event.usage),
    sources: (Array.isArray(event.sources) ? event.sources : []).flatMap(toSource).slice(0, MAX_SOURCES),
  }
}

export function roomUsage(value: unknown): RoomUsage {
  const given = isRecord(value) ? value : {}
  const usage: RoomUsage = {}
  for (const name of COUNTS) {
    const amount = given[name]
    if (isAmount(amount)) usage[name] = amount
  }
  if (typeof given.retrieved === 'boolean') usage.retrieved = given.retrieved
  if (given.org_facts === true) usage.org_facts = true
  if (given.reroute === 'task') usage.reroute = 'task'
  const promises = ROOM_PROMISES.find((kind) => kind === given.promises)
  if (promises) usage.promises = promises
  const { memory, standing } = given
  if (isRecord(memory) && MEMORY_OUTCOMES.includes(String(memory.outcome))) {
    const ms = isAmount(memory.ms) ? Math.round(memory.ms) : 0
    usage.memory = { outcome: String(memory.outcome), items: wholeNumber(memory.items), ms }
  }
  if (isRecord(standing)) {
    usage.standing = {
      instructions_chars: wholeNumber(standing.instructions_chars),
      told_chars: wholeNumber(standing.told_chars),
    }
  }
  return usage
}

function toSource(source: unknown): RoomTerminalFields['sources'] {
  const url = isRecord(source) ? textOrNull(source.url) : null
  if (!isRecord(source) || url === null || !/^https?:\/\//i.test(url)) return []
  return [{ url, title: textOrNull(source.title) ?? url }]
}

const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null)

const isAmount = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0

const wholeNumber = (value: unknown) => (Number.isInteger(value) && isAmount(value) ? value : 0)
