import { formatStampTime } from './formatStampTime.ts'
import { describeConfirmationDrift, describeRecordConclusion } from './recordConclusion.ts'
import {
  CONFIRMED_BY_RULE,
  CORRECTED_TO,
  type CurrentFact,
  joinLines,
  joinParts,
  nameOrUnsigned,
  plainResponsibility,
  type ResponsibilityLine,
  responsibilityLine,
  type Stamp,
  type Tone,
  versionPart,
  voidedLine,
} from './responsibility.ts'

export const RECORD_STATES = [
  'candidate',
  'saved',
  'confirmed',
  'confirmed_drifted',
  'corrected',
  'voided',
  'deleted',
] as const
export type RecordState = (typeof RECORD_STATES)[number]

const STATE_WORDS: Readonly<Record<RecordState, { label: string; tone: Tone }>> = {
  candidate: { label: '待补', tone: 'pending' },
  saved: { label: '尚未确认', tone: 'neutral' },
  confirmed: { label: '已确认', tone: 'confirmed' },
  confirmed_drifted: { label: '已确认（确认之后有修改）', tone: 'confirmed' },
  corrected: { label: '已被更正', tone: 'warning' },
  voided: { label: '已作废', tone: 'warning' },
  deleted: { label: '已删除', tone: 'muted' },
}

/** Whoever answers for a record's state, as the record layer found them. */
export interface RecordResponsible {
  /** "rule" for a rule; anything else is a person. */
  kind?: string | null
  name?: string | null
  at?: Stamp
  /** Why the record was proposed, or voided. */
  reason?: string | null
  /** Who first confirmed a record that was corrected later; never the same as who corrected it. */
  original?: Confirmation | null | undefined
  current?: CurrentFact | null
  /** Set for a record that came with a published package: the package's name, which may be empty. */
  importedFrom?: string | null
}

interface Confirmation {
  kind?: string | null
  name?: string | null
  at?: Stamp
  revision?: number | null
}

export interface RecordSummary {
  label?: string | null
  businessKey?: string | null
  state: string
  responsible?: RecordResponsible | null
  datasetLabel?: string | null
  revision?: number | null
  confirmedRevision?: number | null
}

export function recordStateLabel(state: string): string {
  return wordsOf(state).label
}

export function recordStateTone(state: string): Tone {
  return wordsOf(state).tone
}

/** Who answers for the record, and for what. */
export function buildRecordResponsibility({
  state,
  responsible,
}: {
  state: string
  responsible?: RecordResponsible | null
}): ResponsibilityLine {
  const who = responsible ?? {}
  const name = nameOrUnsigned(who.name)
  const at = formatStampTime(who.at)
  switch (state) {
    case 'candidate':
      return responsibilityLine('pending', joinParts('待补', `${name} ${done('提出', at)}`), {
        detail: who.reason ? `原因：${who.reason}` : '',
      })
    case 'confirmed':
    case 'confirmed_drifted':
      return responsibilityLine(
        'confirmed',
        joinParts(who.kind === 'rule' ? CONFIRMED_BY_RULE : '已确认', name, at),
      )
    case 'corrected':
      return responsibilityLine('warning', CORRECTED_TO, {
        detail: [`${name} ${done('更正', at)}`, firstConfirmation(who.original)].filter(Boolean).join('；'),
        current: who.current ?? null,
      })
    case 'voided':
      return voidedLine(who.reason)
    case 'deleted':
      return responsibilityLine('muted', joinParts('已删除', name, at))
    default:
      return responsibilityLine('neutral', joinParts('尚未有人确认', origin(who, name, at)))
  }
}

/** What a record's reference tells when it is pointed at. */
export function buildRecordChipTooltip(record: RecordSummary | null | undefined): string {
  if (!record) return '引用无法解析'
  return joinLines(
    record.label || record.businessKey,
    plainResponsibility(buildRecordResponsibility(record)),
    joinParts(record.datasetLabel, versionPart(record.revision)),
    describeConfirmationDrift({ ...record, currentRevision: record.revision }),
  )
}

/**
 * What an employee tells the user about a record, in these very words: no codes, and no times, since the
 * server's clock need not be the user's.
 */
export function describeRecordInUserWords(record: {
  state: string
  responsible?: RecordResponsible | null
  confirmedRevision?: number | null
  revision?: number | null
  coversCurrent?: boolean | null
}): { status: string; responsibility: string; conclusion: string; drift?: string } {
  const { state, responsible } = record
  const timeless = responsible && {
    ...responsible,
    at: null,
    original: responsible.original && { ...responsible.original, at: null },
  }
  const drift = describeConfirmationDrift({ ...record, currentRevision: record.revision })
  return {
    status: recordStateLabel(state),
    responsibility: plainResponsibility(buildRecordResponsibility({ state, responsible: timeless ?? null })),
    conclusion: describeRecordConclusion(record).sentence,
    ...(drift && { drift: `${drift}当前这一版还没有人确认。` }),
  }
}

/** Where a record came from. */
export function describeRecordSourceKind(
  source: { kind?: string | null; importedFrom?: string | null } | null | undefined,
): string {
  switch (source?.kind) {
    case 'package':
      return source.importedFrom ? `随「${source.importedFrom}」导入` : '随发布导入'
    case 'proposed':
      return '员工提出'
    case 'import':
      return '员工批量写入'
    default:
      return '员工写入'
  }
}

function wordsOf(state: string): { label: string; tone: Tone } {
  return Object.hasOwn(STATE_WORDS, state) ? STATE_WORDS[state as RecordState] : STATE_WORDS.saved
}

function done(verb: string, at: string): string {
  return at ? `${verb}于 ${at}` : verb
}

function origin(who: RecordResponsible, name: string, at: string): string {
  if (who.importedFrom === null || who.importedFrom === undefined) {
    return `${name} ${at ? done('记', at) : '记下'}`
  }
  return `${who.importedFrom ? `随「${who.importedFrom}」` : '随发布'}${done('导入', at)}`
}

function firstConfirmation(confirmation: Confirmation | null | undefined): string {
  if (!confirmation) return ''
  const name = nameOrUnsigned(confirmation.name)
  const who = confirmation.kind === 'rule' ? `${CONFIRMED_BY_RULE}（${name}）` : `${name} 确认`
  return `原确认：${joinParts(who, formatStampTime(confirmation.at), versionPart(confirmation.revision))}`
}
