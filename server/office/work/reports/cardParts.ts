import { isJsonObject, parseJson } from '../../../base/data/jsonValues.ts'
import { clip } from '../clip.ts'
import type { Work } from '../store/records.ts'

/** How the user knows the places and people of a work; null where nobody knows. */
export interface WorkNames {
  workspaceName?: string | null | undefined
  employeeName?: string | null | undefined
}

/** One fixed version of a delivery, which the user can open. */
export interface DeliveryLink {
  projectName: string
  deliveryId: string
  revision: number
}

interface Delivered {
  title?: string | null
  ref?: DeliveryLink | null
}

/** Who carries the work out and where, as both kinds of card tell it. */
export function placesOf(work: Work, { workspaceName = null, employeeName = null }: WorkNames) {
  const { workspaceId, projectName, executor } = work.target
  return {
    workspace: { workspaceId, projectName, name: workspaceName },
    executor:
      executor.kind === 'employee'
        ? { kind: executor.kind, id: executor.employeeId, name: employeeName }
        : { kind: executor.kind, id: workspaceId, name: null },
    execution: { projectName, sessionId: work.providerSessionRef },
  }
}

export function linkOf(
  work: Work,
  { deliveryId, revision }: { deliveryId?: string | null; revision?: number | null },
): DeliveryLink | null {
  if (!deliveryId || !revision) return null
  return { projectName: work.target.projectName, deliveryId, revision }
}

/** A declaration without units says nothing about them. */
export const statedUnits = <Units extends { includedUnits: string[]; missingUnits: string[] }>(
  coverage: Units | null | undefined,
): Units | null =>
  coverage && coverage.includedUnits.length + coverage.missingUnits.length > 0 ? coverage : null

export const placeName = (name: string | null | undefined) => (name ? `「${name}」` : null)

/** Such as "「费用审核」的审核员". */
export function executorLabel({ workspace, executor }: ReturnType<typeof placesOf>): string {
  const place = placeName(workspace.name) ?? '目标空间'
  return executor.kind === 'employee' && executor.name ? `${place}的${executor.name}` : place
}

export const versionText = ({ title, ref }: Delivered, note = '') =>
  `${clip(title, 60) || '成果'}（第 ${ref?.revision} 版${note}）`

/** The first few of a list in one line. */
export const listed = (items: readonly unknown[], count: number, length: number, separator = '、') =>
  items
    .slice(0, count)
    .map((item) => clip(item, length))
    .join(separator)

/** The lines that say something, no longer than whoever quotes them has room for. */
export function joinLines(lines: readonly (string | false | null | undefined)[], maxChars: number): string {
  return clip(lines.filter(Boolean).join('\n'), maxChars)
}

/** A stored card; null for anything else, and for one that a later version has written. */
export function parseCard<Card extends { kind: string; version: number }>(
  content: string,
  { kind, version }: Pick<Card, 'kind' | 'version'>,
): Card | null {
  const card = parseJson(content)
  return isJsonObject(card) && card.kind === kind && card.version === version
    ? (card as unknown as Card)
    : null
}
