/** Something that the assistant follows up for its user: one subject of one duty, as long as one person has the installation. */
export interface DutyWork {
  /** Of its epoch, its subject and its duty. */
  workKey: string
  localEpoch: string
  /** The subject, whatever its kind. */
  catalogId: string
  dutyId: string
  dutyVersion: string
  /** The latest facts about it, oldest first. */
  inputEventIds: string[]
  runId: string | null
  /** In which the user hears of it. */
  conversationId: string | null
  visibility: 'internal' | 'user_visible'
  state: WorkState
  nextWakeAt: string | null
  wakeId: string | null
  updatedAt: string
  /** Why the user has to hear of it, and since when. */
  mustReason: MustReason | null
  mustSince: string | null
  mustClockAt: string | null
  mustDeliveredAt: string | null
  userClosedAt: string | null
}

/**
 * "throttled": too much happens at once, and it comes later. "agreed": the user and the assistant have settled a time.
 * "deferred_to_voyage": the user takes their first steps here, and hears of it afterwards.
 */
export type WorkState =
  'investigating' | 'agreed' | 'waiting_user' | 'applying' | 'done' | 'throttled' | 'deferred_to_voyage'

export type MustReason = 'needs_action' | 'blocked_work'

/** What the workbench shows when the assistant could not, or must not, speak for itself. */
export interface NoticeRow {
  /** Of the work, or of whatever else the notice is about. */
  workKey: string
  localEpoch: string
  dutyId: string
  reasonCode: string
  subjectName: string | null
  openedAt: string
  resolvedAt: string | null
}

export interface NoticeWords {
  text: string
  actionLabel: string
  action:
    | { kind: 'mivo-prompt'; prompt: string }
    | { kind: 'navigate'; href: string }
    | { kind: 'location'; href: string }
    | { kind: 'work'; workId: string }
}

interface DutyCommon {
  id: string
  /** Of its text, too. */
  version: string
  displayName: string
  /** Among the assistant's own texts. */
  promptFile: string | null
  /** The facts that belong to it; no two duties share one. */
  eventTypes: readonly string[]
  /** Reads at once and never waits: it is asked at every beat. */
  mustReason(work: DutyWork): MustReason | null
  /** What the assistant may know when it looks into a work. Changes nothing. */
  inspect(work: DutyWork): object | Promise<object>
  subjectName(work: DutyWork): string | null
  /** In fixed words; without a work for what is about several, or about none. */
  noticeView(notice: NoticeRow, work: DutyWork | null): NoticeWords
  /** Looks at the source and writes down what is new there. */
  reconcile?(localEpoch: string): Promise<unknown>
}

/** Wakes the assistant, which looks into the matter and decides whether to tell the user. */
export interface WakingDuty extends DutyCommon {
  wake?: undefined
  promptFile: string
  defaultPrompt: string
  /** Added when the user has to hear of it. */
  mustPrompt: string
  /** Answers an assistant that would rather say nothing then. */
  mustRejection: string
  /** What a fact makes of its work by itself, as what the user has just done does; null where somebody has to look. */
  settles?(eventId: string): WorkState | null
  /** For one last sentence where the user has heard of it, once all is well again. */
  resolvedPrompt?: string
  isResolved?(work: DutyWork): boolean
  timeoutMs?: number
  /** Whether its user is still taking their first steps here, and would only be disturbed. Asked before each wake. */
  isTooEarly?(work: DutyWork): Promise<boolean>
  /** Whether it may wake the assistant for a work now. */
  throttle?(workKey: string, now: number): Throttled | null
  /** Names the one notice about all works that are held back. */
  summaryKey?(localEpoch: string): string
}

/** "recent": the assistant has looked into it today. "quota": it has too much to do at the moment, and comes to it later. */
export type Throttled = 'recent' | 'quota'

/** Shows notices, and never asks a model. */
export interface QuietDuty extends DutyCommon {
  wake: 'never'
}

export type Duty = WakingDuty | QuietDuty

export const wakesAssistant = (duty: Duty): duty is WakingDuty => duty.wake !== 'never'
