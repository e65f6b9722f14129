/*
 * Puts what is known about a file into the Chinese text that people read: who answers for it, how
 * far it moved on after finalising, a row of its version list, and the tooltip of a reference. The
 * tooltip reuses the responsibility and drift functions, so it agrees with them word for word.
 * Unknown values turn into empty strings, null or undefined, which joinParts and joinLines drop
 * together with their separators. The functions share only constant label tables, so they can be
 * called in any order.
 */
import { formatStampTime } from './formatStampTime.ts'
import {
  joinLines,
  joinParts,
  nameOrUnsigned,
  plainResponsibility,
  type ResponsibilityLine,
  responsibilityLine,
  type Stamp,
  versionPart,
} from './responsibility.ts'

export interface FileResponsible {
  name?: string | null
  at?: Stamp
  /**
   * Shown in the responsibility line, whereas the version of FileSummary stands beside the kind
   * label.
   */
  version?: number | null
  /** How a draft came about: "produced", "uploaded" or "received"; nobody vouches for any other. */
  role?: string | null
}

export interface FileSummary {
  name: string
  state: string
  responsible?: FileResponsible | null
  kindLabel?: string | null
  version?: number | null
  presence?: string | null
  finalizedVersion?: number | null
  currentVersion?: number | null
  /** The version that the reference points to. */
  pinnedVersion?: number | null
  sentCount?: number | null
}

export interface FileVersionRow {
  version: number
  origin: string
  actor?: { type?: string | null; name?: string | null } | null
  at?: Stamp
  fingerprint?: string | null
}

const ORIGIN_LABELS: Readonly<Record<string, string>> = {
  run_output: '员工产出',
  user_upload: '用户上传',
  artifact_save: '成果另存',
  edit: '编辑保存',
  artifact: '成果文件',
  mail_attachment: '邮件附件',
  on_demand: '查询时登记',
}

const UNNAMED_ACTORS: Readonly<Record<string, string>> = { employee: '员工', user: '用户', platform: '系统' }

/** Who answers for a file: who finalised it, or how the draft came about. */
export function buildFileResponsibility({
  state,
  responsible,
}: {
  state: string
  responsible?: FileResponsible | null
}): ResponsibilityLine {
  const who = responsible ?? {}
  const at = formatStampTime(who.at)
  const version = versionPart(who.version)
  // Both finalised states read alike here; buildFileChipTooltip adds the later change as a line of
  // its own.
  if (state === 'finalized' || state === 'finalized_drifted') {
    return responsibilityLine('confirmed', joinParts('定稿', nameOrUnsigned(who.name), at, version))
  }
  return responsibilityLine('neutral', joinParts('草稿', version, draftOrigin(who, at)))
}

/** What to know about a file that was changed after it was finalised. */
export function describeFinalizeDrift({
  finalizedVersion,
  currentVersion,
}: {
  finalizedVersion?: number | null
  currentVersion?: number | null
}): string | null {
  // Finalised 2 and current 5 give the sentence; 5 and 5, or an unknown number on either side,
  // give null.
  if (!isWhole(finalizedVersion) || !isWhole(currentVersion) || currentVersion <= finalizedVersion) {
    return null
  }
  return `定稿的是第 ${finalizedVersion} 版，这份文件之后又改到第 ${currentVersion} 版，定稿不覆盖之后的修改。`
}

/** One line of a file's version list. */
export function describeFileVersionRow({ version, origin, actor, at, fingerprint }: FileVersionRow): string {
  // An unknown origin shows its raw code, but an unnamed actor of unknown type is left out.
  return joinParts(
    `第 ${version} 版`,
    labelOf(ORIGIN_LABELS, origin) ?? origin,
    actor?.name || labelOf(UNNAMED_ACTORS, actor?.type),
    formatStampTime(at),
    fingerprint && `指纹 ${fingerprint.slice(0, 12)}`,
  )
}

/** What a file's reference tells when it is pointed at. */
export function buildFileChipTooltip(file: FileSummary | null | undefined): string {
  if (!file) return '引用无法解析'
  const { pinnedVersion, currentVersion, sentCount } = file
  // Differs in either direction: a reference to version 2 of a file now at 5 gets the line, and so
  // would 5 against 2.
  const pinnedToOther = isWhole(pinnedVersion) && isWhole(currentVersion) && pinnedVersion !== currentVersion
  // Without a responsible the line is omitted, since buildFileResponsibility would otherwise
  // report a bare "草稿 · 已登记".
  return joinLines(
    file.name,
    file.responsible && plainResponsibility(buildFileResponsibility(file)),
    joinParts(file.kindLabel, versionPart(file.version)),
    file.presence === 'missing' ? '文件已不在工作空间，已留存的版本仍能打开' : '',
    file.state === 'finalized_drifted' ? describeFinalizeDrift(file) : '',
    pinnedToOther ? `这是第 ${pinnedVersion} 版，文件现在是第 ${currentVersion} 版` : '',
    isWhole(sentCount) && sentCount > 0 ? `已发出 ${sentCount} 次` : '',
  )
}

function draftOrigin({ role, name }: FileResponsible, at: string): string {
  switch (role) {
    case 'produced':
      return at ? `${nameOrUnsigned(name)} 在 ${at} 产出` : `${nameOrUnsigned(name)} 产出`
    case 'uploaded':
      return at ? `你上传于 ${at}` : '你上传'
    case 'received':
      return at ? `随邮件附件登记于 ${at}` : '随邮件附件登记'
    default:
      return at ? `登记于 ${at}` : '已登记'
  }
}

function isWhole(value: number | null | undefined): value is number {
  // Rejects null, undefined, NaN and fractions but lets zero through, hence the extra check on
  // sentCount.
  return Number.isInteger(value)
}

function labelOf(
  texts: Readonly<Record<string, string>>,
  key: string | null | undefined,
): string | undefined {
  // Own keys only, so that a key such as "constructor" finds no inherited member.
  return key && Object.hasOwn(texts, key) ? texts[key] : undefined
}
