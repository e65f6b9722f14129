import type { Variables } from '../../base/processes/processes.ts'

export const SNAPSHOT_ORIGINS = [
  /** Asked for by the user. */
  'manual',
  'run-pre',
  'run-post',
  /** Before the file routes change or remove something. */
  'file-api',
  'agent',
  /** What a restore or a rollback is about to change. */
  'pre-rollback',
  /** The first one of a repository that replaced a full one. */
  'rotate-seed',
] as const

/** Why the points around a run of the agent were taken. */
export const RUN_REASONS: Readonly<Record<string, string>> = {
  'run-pre': 'task started',
  'run-post': 'task finished',
}

/** Why a point was taken that holds files of two states: a rollback had been cut off. */
export const HALFWAY = 'interrupted rollback'

/** What a protection point says about itself, in the one line of its commit message. */
export interface SnapshotSubject {
  type: string
  targetRef?: string | null | undefined
  actor?: string | null | undefined
  reason?: string | null | undefined
  time?: string | null | undefined
  sessionId?: string | null | undefined
  runId?: string | null | undefined
  origin?: string | null | undefined
}

type SubjectField = Exclude<keyof SnapshotSubject, 'type'>

/** The fields in the order in which they are written. */
const FIELDS: [word: string, field: SubjectField][] = [
  ['target', 'targetRef'],
  ['actor', 'actor'],
  ['reason', 'reason'],
  ['time', 'time'],
  ['session', 'sessionId'],
  ['run', 'runId'],
  ['origin', 'origin'],
]

export const DEFAULT_AUTHOR = { name: 'Workspace Snapshot', email: 'snapshot@localhost' }

export function buildCommitMessage(subject: SnapshotSubject): string {
  const known = {
    ...subject,
    sessionId: sanitizeIdentifier(subject.sessionId),
    runId: sanitizeIdentifier(subject.runId),
    origin: SNAPSHOT_ORIGINS.find((origin) => origin === subject.origin),
  }
  const parts = FIELDS.flatMap(([word, field]) => {
    const value = inOnePart(known[field])
    return value === '' ? [] : [`${word}:${value}`]
  })
  return [subject.type, ...parts].join(' | ')
}

export function parseSnapshotMessage(message: string): SnapshotSubject {
  const [type = 'snapshot', ...parts] = message
    .split(' | ')
    .map((part) => part.trim())
    .filter(Boolean)
  const subject: SnapshotSubject = { type }
  for (const part of parts) {
    const colon = part.indexOf(':')
    const field = FIELDS.find(([word]) => word === part.slice(0, colon))?.[1]
    const value = part.slice(colon + 1).trim()
    if (colon > 0 && field && value) subject[field] = value
  }
  return subject
}

/** A label as people give it, in a form that fits into a subject. */
export function sanitizeLabel(value: unknown): string {
  return typeof value === 'string' ? value.replace(/\s+/g, ' ').replaceAll('|', '/').trim() : ''
}

/** The actor as the commit's author; git refuses a name that is nothing but punctuation. */
export function buildCommitEnv(actor?: string | null): Variables {
  const name = inOnePart(actor)
  return {
    GIT_AUTHOR_NAME: /[^\s.,:;<>"'\\]/.test(name) ? name : DEFAULT_AUTHOR.name,
    GIT_AUTHOR_EMAIL: DEFAULT_AUTHOR.email,
    GIT_COMMITTER_NAME: DEFAULT_AUTHOR.name,
    GIT_COMMITTER_EMAIL: DEFAULT_AUTHOR.email,
  }
}

function sanitizeIdentifier(value: string | null | undefined): string {
  return String(value ?? '').replace(/[\s|\0-\x1f\x7f]+/g, '')
}

/** File names are reasons too, and may hold a line break or the bar that separates the parts. */
function inOnePart(value: string | null | undefined): string {
  return String(value ?? '')
    .replace(/[\0-\x1f\x7f]+/g, ' ')
    .replace(/(^|\s)\|(?=\s|$)/g, '$1/')
    .trim()
}
