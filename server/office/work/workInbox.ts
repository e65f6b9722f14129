import type { Submission } from '../../../contracts/work/submission.ts'
import type { WorkRun } from '../../agent/runs/index.ts'
import { isJsonObject } from '../../base/data/jsonValues.ts'
import type { Outcome, WorkInput } from './store/records.ts'

const DENIAL =
  '这里放着交给别的工作的材料，不属于这件工作。请只用约定里的输入和交给本件工作的材料；仍缺材料就在完成声明里写明缺口。'

/** Works of one workspace share its folder, and must not take each other's material for their own. */
export function workInboxToolDenial(run: Pick<WorkRun, 'workId'> | null, toolInput: unknown): string | null {
  if (!run) return null
  return textsIn(toolInput).some((text) => reachesForOthers(text, run.workId)) ? DENIAL : null
}

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value]
  if (Array.isArray(value)) return value.flatMap(textsIn)
  return isJsonObject(value) ? Object.values(value).flatMap(textsIn) : []
}

/** Some disks take capital letters for small ones. */
const normalized = (text: string) =>
  text
    .toLowerCase()
    .replaceAll('\\', '/')
    .replace(/\/(?:\.?\/)+/g, '/')

/** The folder above, alone or by a pattern: whoever searches it finds the inbox as well. */
const FOLDER_ABOVE = /(?<![\w.-])\.kavro(?:\/[^\s/"']*[*?[{]|\/?(?![\w./-]))/

function reachesForOthers(given: string, workId: string): boolean {
  const text = normalized(given)
  if (FOLDER_ABOVE.test(text)) return true
  return [...text.matchAll(/work-inbox([^\s"'`;|&<>()，。；、]*)/g)].some(([, rest]) => {
    const [, owner, ...below] = rest!.split('/')
    return owner !== workId.toLowerCase() || below.includes('..')
  })
}

interface Received {
  ownWorkId: string
  ownInputs: readonly WorkInput[]
  ownSupplements: readonly Outcome<'supplement'>[]
  /** Of the other works of the same workspace. */
  foreignSupplements: readonly Outcome<'supplement'>[]
}

/** What a declaration counts as material although only another work has received it. */
export function findForeignMaterialClaims(
  { sourceRefs, inputRevisionsUsed }: Pick<Submission, 'sourceRefs' | 'inputRevisionsUsed'>,
  { ownWorkId, ownInputs, ownSupplements, foreignSupplements }: Received,
): { declared: string; material: string }[] {
  const own = new Set([
    ...filesOf(ownSupplements),
    ...ownInputs.flatMap(({ path }) => (path ? [baseName(path)] : [])),
  ])
  // What somebody has put into the workspace itself is there for everybody who works in it.
  const brought = itemsOf(foreignSupplements).flatMap((item) =>
    item.kind === 'attachment' ? baseName(item.copy.path) : [],
  )
  const foreign = [...new Set(brought)].filter((name) => !own.has(name))
  const files = sourceRefs.flatMap((declared) => {
    const elsewhere = reachesForOthers(declared, ownWorkId) ? baseName(declared) : null
    const material = elsewhere ?? foreign.find((name) => mentions(declared, name))
    return material === undefined ? [] : [{ declared, material }]
  })

  const pinned = new Set(ownInputs.flatMap(({ datasetId }) => datasetId ?? []))
  for (const { datasetId } of datasetsOf(ownSupplements)) pinned.add(datasetId)
  // A work without data of its own was told to use what the workspace has.
  const supplied = pinned.size > 0 ? datasetsOf(foreignSupplements) : []
  const datasets = inputRevisionsUsed.flatMap(({ datasetId, revision }) => {
    const isForeign = supplied.some((item) => item.datasetId === datasetId && item.revision === revision)
    const declared = `${datasetId}@${revision}`
    return isForeign && !pinned.has(datasetId) ? [{ declared, material: datasetId }] : []
  })
  return [...files, ...datasets]
}

const itemsOf = (supplements: readonly Outcome<'supplement'>[]) =>
  supplements.flatMap(({ body }) => body?.items ?? [])

const filesOf = (supplements: readonly Outcome<'supplement'>[]) =>
  itemsOf(supplements).flatMap((item) => {
    if (item.kind === 'dataset_revision') return []
    return [baseName(item.kind === 'attachment' ? item.copy.path : item.path)]
  })

const datasetsOf = (supplements: readonly Outcome<'supplement'>[]) =>
  itemsOf(supplements).flatMap((item) => (item.kind === 'dataset_revision' ? [item] : []))

const baseName = (path: string) => path.split(/[\\/]/).at(-1) || path

/** Not as a part of a longer name: "a.csv" doesn't stand in "data.csv". */
function mentions(text: string, name: string): boolean {
  for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) {
    const around = text.slice(Math.max(0, at - 1), at) + text.slice(at + name.length, at + name.length + 1)
    if (!/[\p{L}\p{N}_-]/u.test(around)) return true
  }
  return false
}
