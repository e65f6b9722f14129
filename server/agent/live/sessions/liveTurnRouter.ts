import { isRecord } from '../../../../contracts/isRecord.ts'
import type { SDKMessage } from '../agentSdk.ts'
import { AddedWords } from './addedWords.ts'
import { type BackgroundTask, BackgroundWork } from './backgroundWork.ts'

/** What becomes of a message of the host; the SDK passes it on without declaring it. */
export interface CommandLifecycleMessage {
  type: 'command_lifecycle'
  command_uuid: string
  state: 'queued' | 'started' | 'completed' | 'cancelled'
}

export type AgentFrame = SDKMessage | CommandLifecycleMessage

/** A turn that no host turn waits for. */
export interface AutonomousTurn {
  readonly startedAt: number
  /** The words of the user that came too late for the turn they were meant for; none for a finished task. */
  readonly userMessageUuid: string | null
}

/** Where a frame belongs. Without a kind it belongs to nobody. */
export type FrameRoute =
  | { kind: 'control' | 'session_state' | 'turn_cancelled' | 'turn' | 'turn_result' | null }
  | { kind: 'task_fact'; target: 'turn' | null }
  | {
      kind: 'autonomous' | 'autonomous_result'
      autonomous: AutonomousTurn | null
      autonomousStarted: boolean
    }

interface HostTurn {
  uuid: string | null
  readonly steered: Set<string>
  /** The program has begun with it, and executes one turn at a time. */
  hasStarted: boolean
}

/**
 * Tells for every frame of a live session whose it is. The program runs turns of its own between those of the
 * host, and only what it echoes tells them apart: of a turn's frames the first reply and the result carry the
 * ids of the messages that they answer, and the others belong to the turn that the program is in.
 */
export class LiveTurnRouter {
  private readonly now: () => number
  private readonly background: BackgroundWork
  private readonly addedWords: AddedWords
  /** A program that never reports on messages gives no evidence: then everything is the host's. */
  private reportsCommands = false
  private hostTurn: HostTurn | null = null
  private ownTurn: (AutonomousTurn & { isAnnounced: boolean }) | null = null

  constructor({ now = Date.now }: { now?: () => number } = {}) {
    this.now = now
    this.background = new BackgroundWork(now)
    this.addedWords = new AddedWords(now)
  }

  get autonomousActive(): boolean {
    return this.ownTurn !== null
  }

  activeBackground(): readonly BackgroundTask[] {
    return this.background.active()
  }

  /** The ids of the words that the agent owes an answer, also when it has ended. */
  unansweredWords(): readonly string[] {
    return this.reportsCommands ? this.addedWords.unanswered() : []
  }

  isDrained(): boolean {
    const owesAnswer = this.reportsCommands && this.addedWords.areAwaited()
    return !this.autonomousActive && !owesAnswer && this.background.isDrained()
  }

  /** When the agent may be drained without another frame. */
  nextNoticeDeadline(): number | null {
    const deadlines = [this.background.noticeDeadline(), this.addedWords.reportDeadline()]
    return deadlines.reduce((one, other) => (one && other ? Math.max(one, other) : (one ?? other)))
  }

  beginTurn({ uuid }: { uuid: string | null }): void {
    this.hostTurn = { uuid, steered: new Set(), hasStarted: false }
  }

  /** What answers these words is part of the current turn, too. */
  steerTurn(uuid: string): void {
    this.hostTurn?.steered.add(uuid)
    this.addedWords.add(uuid)
  }

  endTurn(): void {
    this.hostTurn = null
  }

  reset(): void {
    this.endTurn()
    this.ownTurn = null
    this.background.reset()
  }

  classify(message: AgentFrame): FrameRoute {
    if (message.type === 'command_lifecycle') return { kind: this.noteCommand(message) }
    if (message.type === 'result') return this.endOfTurn(messageTurnUuids(message))
    if (message.type !== 'system') return this.partOfTurn(message)

    const { background } = this
    switch (message.subtype) {
      case 'session_state_changed':
        background.stateChanged(message.state)
        if (background.reportsIdle()) {
          this.ownTurn = null
          this.addedWords.programIsIdle()
        }
        return { kind: 'session_state' }
      case 'background_tasks_changed':
        background.replaceTasks(message.tasks)
        return this.taskFact()
      case 'task_notification':
        background.taskEnded(message.task_id)
        return this.taskFact()
      case 'task_started':
      case 'task_progress':
      case 'task_updated':
        return this.taskFact()
      default:
        return this.partOfTurn(message)
    }
  }

  private taskFact(): FrameRoute {
    return { kind: 'task_fact', target: this.runsHostTurn() ? 'turn' : null }
  }

  private noteCommand({ command_uuid: uuid, state }: CommandLifecycleMessage): 'control' | 'turn_cancelled' {
    this.reportsCommands = true
    this.addedWords.noteCommand(uuid, state)
    const { hostTurn } = this
    if (state === 'started') {
      if (hostTurn) hostTurn.uuid ??= uuid
      if (hostTurn?.uuid === uuid) this.startHostTurn(hostTurn)
      else if (!this.runsHostTurn()) this.ownTurn ??= this.newOwnTurn(uuid)
    } else if (state !== 'queued' && this.ownTurn?.userMessageUuid === uuid) this.ownTurn = null
    const isLost = state === 'cancelled' && hostTurn?.uuid === uuid && !hostTurn.hasStarted
    return isLost ? 'turn_cancelled' : 'control'
  }

  private endOfTurn(answered: string[]): FrameRoute {
    const { hostTurn, ownTurn } = this
    this.addedWords.answered(answered)
    if (!this.reportsCommands) return { kind: hostTurn ? 'turn_result' : null }
    this.ownTurn = null
    const endsHostTurn =
      hostTurn !== null &&
      answered.some((uuid) => uuid === hostTurn.uuid || (hostTurn.hasStarted && hostTurn.steered.has(uuid)))
    if (endsHostTurn) return { kind: 'turn_result' }
    this.background.closeNotice()
    return { kind: 'autonomous_result', ...announce(ownTurn ?? this.newOwnTurn(answered[0])) }
  }

  private partOfTurn(message: SDKMessage): FrameRoute {
    const { hostTurn } = this
    const answered = messageTurnUuids(message)
    if (hostTurn?.uuid && answered.includes(hostTurn.uuid)) this.startHostTurn(hostTurn)
    const isSteered = answered.some((uuid) => hostTurn?.steered.has(uuid))
    if (this.runsHostTurn() || isSteered) return { kind: 'turn' }
    if (!this.reportsCommands) return { kind: null }

    const isOfTurnItself = isTurnActivity(message) && !isOfSubtask(message)
    if (isOfTurnItself && !this.background.reportsIdle()) {
      this.ownTurn ??= this.newOwnTurn(answered[0])
      return { kind: 'autonomous', ...announce(this.ownTurn) }
    }
    if (!this.ownTurn && !isOfSubtask(message)) return { kind: null }
    return { kind: 'autonomous', autonomous: this.ownTurn, autonomousStarted: false }
  }

  private runsHostTurn(): boolean {
    return this.hostTurn !== null && (this.hostTurn.hasStarted || !this.reportsCommands)
  }

  /** Also in the middle of a turn of the program's own, which is the host's from there on. */
  private startHostTurn(hostTurn: HostTurn): void {
    hostTurn.hasStarted = true
    this.ownTurn = null
  }

  private newOwnTurn(userMessageUuid: string | null = null) {
    this.background.closeNotice()
    return { startedAt: this.now(), userMessageUuid, isAnnounced: false }
  }
}

/** True with the first frame of a turn. */
function announce(turn: AutonomousTurn & { isAnnounced: boolean }) {
  const autonomousStarted = !turn.isAnnounced
  turn.isAnnounced = true
  return { autonomous: turn, autonomousStarted }
}

const TURN_ACTIVITY_TYPES: readonly string[] = [
  'assistant',
  'user',
  'stream_event',
  'tool_progress',
  'tool_use_summary',
]
const TURN_ACTIVITY_SYSTEM_SUBTYPES: readonly string[] = [
  'init',
  'thinking_tokens',
  'api_retry',
  'compact_boundary',
]

/** Whether a frame shows that the agent program is in the middle of a turn. */
export function isTurnActivity(message: SDKMessage): boolean {
  if (message.type === 'user' && 'isReplay' in message && message.isReplay) return false
  if (message.type === 'system') return TURN_ACTIVITY_SYSTEM_SUBTYPES.includes(message.subtype)
  return TURN_ACTIVITY_TYPES.includes(message.type)
}

/** Sub-agents and running tools go on speaking while the program itself is in no turn. */
export const isOfSubtask = (message: SDKMessage): boolean =>
  'parent_tool_use_id' in message && Boolean(message.parent_tool_use_id)

/** What the agent program tells of its work in the background: each change, and the whole set. */
export const TASK_FACT_SUBTYPES = Object.freeze([
  'task_started',
  'task_progress',
  'task_updated',
  'task_notification',
  'background_tasks_changed',
] as const)

export function isTaskFactMessage(message: unknown): boolean {
  return (
    isRecord(message) &&
    message.type === 'system' &&
    TASK_FACT_SUBTYPES.some((subtype) => subtype === message.subtype)
  )
}

/** The ids of the host's own messages that a message of the agent answers. */
export function messageTurnUuids(message: unknown): string[] {
  if (!isRecord(message)) return []
  const { user_message_uuids: uuids, user_message_uuid: uuid } = message
  const isId = (value: unknown): value is string => typeof value === 'string' && value !== ''
  return Array.isArray(uuids) && uuids.length > 0 ? uuids.filter(isId) : [uuid].filter(isId)
}
