/*
 * Turns the summary of a record, a fact or a file into one Chinese line that says its state, who
 * answers for it and when. Each line starts from a word for the state, adds a name phrase and a
 * UTC+8 stamp, and goes through joinParts. The line for a record also ends with the sentence from
 * describeRecordConclusion, which says whether it counts. Nothing is kept between calls, so the
 * order of calls doesn't matter.
 */
import { factStatusLabel } from '../../../../../contracts/records/factWording.ts'
import { describeRecordConclusion } from '../../../../../contracts/records/recordConclusion.ts'
import { recordStateLabel } from '../../../../../contracts/records/recordWording.ts'
import { joinParts, nameOrUnsigned } from '../../../../../contracts/records/responsibility.ts'
import type { FactSummary } from '../../../ledger/index.ts'
import type { RecordRefSummary } from '../recordReferences.ts'

/** A file that a text cites, as the file registry describes it. */
export interface FileRefSummary {
  name: string
  kindLabel: string | null
  state: string
  presence: string
  currentVersion: number
  pinnedVersion: number | null
  finalizedVersion: number | null
  responsible: { kind: string; name: string | null; at: string | null; role?: string | null } | null
}

interface Signer {
  kind: string
  name: string | null
}

const FILE_STATES: Readonly<Record<string, string>> = {
  draft: '草稿',
  finalized: '已定稿',
  finalized_drifted: '已定稿(定稿之后有修改)',
}

const DRAFT_ROLES: Readonly<Record<string, string>> = { produced: '产出', uploaded: '上传', received: '收到' }

const OFFSET_HOURS = 8

/** A moment as the assistant says it, who can't know the clock of whoever asks: "2026-10-02 14:05(UTC+8)". */
export function zonedStamp(time: string | null | undefined): string {
  // new Date(null) would be the start of 1970, so a missing time is turned into NaN, which gives
  // an invalid date and then an empty string.
  const moment = new Date(time ?? Number.NaN)
  if (Number.isNaN(moment.getTime())) return ''
  // Hours above 23 roll over into the next day: 20:30 UTC on 1 October becomes hour 28, which is
  // 04:30 on 2 October. The UTC fields now hold the shifted time, so toISOString prints it
  // whatever zone the server runs in.
  moment.setUTCHours(moment.getUTCHours() + OFFSET_HOURS)
  return `${moment.toISOString().slice(0, 16).replace('T', ' ')}(UTC+${OFFSET_HOURS})`
}

export function confirmerPhrase({ kind, name }: Signer): string {
  if (kind === 'rule') return name ? `规则自动确认(${name})` : '规则自动确认'
  return `${nameOrUnsigned(name)} 确认`
}

/** What a record is now, who says so, and whether it counts. */
export function recordStatusLine(record: RecordRefSummary): string {
  return `${recordStanding(record)};${describeRecordConclusion(record).sentence}`
}

function recordStanding({ state, responsible }: RecordRefSummary): string {
  const { name, original } = responsible
  const word = recordStateLabel(state).replace('（', '(').replace('）', ')')
  const at = zonedStamp(responsible.at)
  const done = (verb: string) => joinParts(word, `${nameOrUnsigned(name)} ${verb}`, at)
  switch (state) {
    case 'confirmed':
    case 'confirmed_drifted':
      return joinParts(word, confirmerPhrase(responsible), at)
    case 'corrected':
      // Whoever corrected a record hasn't confirmed it, so the two are named apart.
      return joinParts(done('更正'), original && `原确认:${firstConfirmation(original)}`)
    case 'voided':
      return done('作废')
    case 'candidate':
      return done('提出')
    case 'saved':
      return `${done('记下')},还没有人确认`
    default:
      // A state without a case of its own shows just its label, with neither name nor time.
      return word
  }
}

function firstConfirmation(original: NonNullable<RecordRefSummary['responsible']['original']>): string {
  const confirmed = joinParts(confirmerPhrase(original), zonedStamp(original.at))
  // The version is named only where it is known; a null revision leaves the clause out.
  return original.revision === null ? confirmed : `${confirmed},确认的是第 ${original.revision} 版`
}

export function factStatusLine(fact: FactSummary, signerName: string | null): string {
  const signer = confirmerPhrase({ kind: fact.actorKind, name: signerName })
  return joinParts(factStatusLabel(fact.status), signer, zonedStamp(fact.confirmedAt))
}

export function fileStatusLine(file: FileRefSummary): string {
  const { state, responsible, finalizedVersion, currentVersion } = file
  const word = FILE_STATES[state] ?? '状态未知'
  const name = nameOrUnsigned(responsible?.name)
  const at = zonedStamp(responsible?.at)
  // The kind of the responsible entry picks the form, not the state. A finalized entry names the
  // finalized version, so a file changed since then still shows the version that was signed off.
  // Otherwise the current version counts: a draft at version 3 with role "uploaded" gives 草稿, 第 3
  // 版 and the name with 上传.
  const line =
    responsible?.kind === 'finalized'
      ? joinParts(word, name, at || '时间不详', `第 ${finalizedVersion ?? '?'} 版`)
      : joinParts(
          word,
          `第 ${currentVersion} 版`,
          `${name} ${DRAFT_ROLES[responsible?.role ?? ''] ?? '登记'}`,
          at,
        )
  return file.presence === 'missing' ? joinParts(line, '不在工作空间') : line
}
