import { copyFile, mkdir, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { Routine, RoutineOutput } from '../../../../contracts/routines/routine.ts'
import { recordOf } from '../../../base/data/jsonValues.ts'
import { codeOf } from '../../../base/errors.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { entryAt } from '../../../base/files/pathExists.ts'
import { resolveLinks } from '../../../base/files/pathInside.ts'
import type { Files } from '../../../workspaces/files/index.ts'
import { toRelativePath } from '../../../workspaces/files/itemPath.ts'
import { replaceFile } from '../../../workspaces/files/replaceFile.ts'
import {
  endsWithSeparator,
  getFileOutputConfig,
  getMailOutputConfig,
  type OutputPaths,
} from '../definitions/outputPath.ts'
import { RoutineServiceError } from '../errors.ts'
import type { DeliveryStatus, RunDelivery } from '../store/runOutcomes.ts'
import type { RunStore, RunStores } from '../store/runStore.ts'

/** What became of the mails with a routine's result. */
export interface MailSummary {
  sent?: number
  held?: number
  blocked?: number
  failed?: number
  holdReason?: string | null
  outboxIds?: (string | number)[]
}

export interface RoutineOutputsNeeds {
  files: Pick<Files, 'changeProtected'>
  mail: {
    /** The host sends it, to the routine's own recipients, or holds it back for a person. */
    deliverRoutineMail(
      delivery: RunResult & { outputConfig: RoutineOutput; outputFilePath: string | null },
    ): Promise<MailSummary>
  }
}

export interface RunResult {
  workspacePath: string
  projectName: string
  task: Routine
  runId: string
  runStore: RunStore
  /** All that the agent has said. */
  resultContent: string
  /** Its last words alone, as people get them in a mail. */
  finalText: string
}

/** Where the result of a run goes: a file of the workspace, a mail, and a copy for the archive. */
export interface RoutineOutputs {
  /** Answers whom the result has reached; what can't be written fails the run. */
  dispatchOutputs(result: RunResult): Promise<RunDelivery>
}

/** The worst comes first. */
const RANKING: readonly DeliveryStatus[] = ['failed', 'blocked', 'held', 'delivered', 'none']
const DEFAULT_ARCHIVE_FOLDER = '.task/archive/{{taskId}}/{{runId}}'
/** What this file adds to a run, and what its failure does. */
const OWN_ARTIFACTS = ['file', 'archive', 'alert']

export function createRoutineOutputs(
  needs: RoutineOutputsNeeds,
  { resolveOutputPath }: Pick<OutputPaths, 'resolveOutputPath'>,
): RoutineOutputs {
  async function writeResultFile(result: RunResult, output: RoutineOutput): Promise<string | null> {
    const { workspacePath, runStore, runId } = result
    const path = typeof output.path === 'string' ? renderTemplate(output.path.trim(), result) : ''
    if (!path) return null
    const target = await resolveOutputPath(workspacePath, path)
    // An older definition may name a folder, or the agent has made one of that name.
    const isFolder = endsWithSeparator(path) || (await isDirectory(target))
    const file = isFolder ? join(target, `routine-result-${runId}.md`) : target
    await placeResult(result, file)
    runStore.addArtifact(runId, 'file', file)
    return file
  }

  /** People go on writing in the last result: what they have saved there is in a protection point. */
  async function placeResult({ projectName, workspacePath, resultContent }: RunResult, file: string) {
    const [root, path] = [await resolveLinks(workspacePath), await resolveLinks(file)]
    await mkdir(dirname(path), { recursive: true })
    if (!(await entryAt(path))) return replaceFile(path, resultContent)
    const items = [{ path, relativePath: toRelativePath(root, path) }]
    return needs.files.changeProtected(
      { projectName, actor: 'system', reason: 'auto pre-routine-result', items },
      (isUntouched) => replaceFile(path, resultContent, isUntouched),
    )
  }

  async function archive(result: RunResult, outputFilePath: string | null): Promise<void> {
    const { workspacePath, task, runStore, runId, resultContent } = result
    const settings = task.archive === true ? { enabled: true } : task.archive || {}
    if (!settings.enabled) return
    const path = renderTemplate(settings.path || DEFAULT_ARCHIVE_FOLDER, result)
    const folder = await resolveOutputPath(workspacePath, path)
    await mkdir(folder, { recursive: true })
    const kept = join(folder, outputFilePath ? basename(outputFilePath) : 'result.md')
    if (outputFilePath) await copyFile(outputFilePath, kept)
    else await writeFileAtomic(kept, resultContent)
    runStore.addArtifact(runId, 'archive', kept)
    runStore.appendEvent(runId, 'archive', 'archived:1')
  }

  return {
    async dispatchOutputs(result) {
      const { task, runStore, runId } = result
      const fileOutput = getFileOutputConfig(task.output)
      const mailOutput = getMailOutputConfig(task.output)
      const artifacts = runStore.listRunArtifacts(runId).filter(({ type }) => !OWN_ARTIFACTS.includes(type))
      const outputFilePath =
        fileOutput &&
        (await writeResultFile(result, fileOutput).catch((error) => throwInWords(error, fileOutput)))
      // Before the mail: a run that fails here has sent nothing.
      await archive(result, outputFilePath)
      const mail =
        mailOutput &&
        (await needs.mail.deliverRoutineMail({ ...result, outputConfig: mailOutput, outputFilePath }))

      const file: DeliveryStatus = outputFilePath ? 'delivered' : 'none'
      const outputType = task.output?.type ?? null
      return deliveryOf({ outputType, file: fileOutput && file, artifacts: artifacts.length }, mail)
    },
  }
}

const REASONS: Readonly<Record<string, string>> = {
  ENOSPC: '磁盘满了',
  EACCES: '那里不允许写入，文件可能是只读的',
  FILES_CHANGING: '有人正在不断改动那个文件',
}

/** People may have put something else there since the definition was accepted, or taken rights away. */
function throwInWords(error: unknown, { path }: RoutineOutput): never {
  if (error instanceof RoutineServiceError) throw error
  const reason = REASONS[codeOf(error) ?? ''] ?? '那里现在写不了文件，请看看它的上级文件夹'
  throw new RoutineServiceError(`结果没能保存到「${path}」：${reason}。完整的结果在这次履职的会话里。`)
}

/** What a run's delivery says of everything but its mail. */
interface OtherOutputs {
  outputType: string | null
  file: DeliveryStatus | null
  artifacts: number
}

function deliveryOf(others: OtherOutputs, mail: MailSummary | null): RunDelivery {
  const { outputType, file, artifacts } = others
  const status = mailDeliveryStatus(mail)
  return {
    status: worstDelivery(file ?? 'none', artifacts > 0 ? 'delivered' : 'none', status),
    detail: {
      outputType,
      file,
      artifacts,
      mail: mail && {
        status,
        sent: mail.sent ?? 0,
        held: mail.held ?? 0,
        blocked: mail.blocked ?? 0,
        failed: mail.failed ?? 0,
        holdReason: mail.holdReason ?? null,
        outboxIds: mail.outboxIds ?? [],
      },
    },
  }
}

/** Writes down what became of a run's mail after the run had ended; what is known of its other results stays. */
export type RecordMailDelivery = (run: { workspacePath: string; runId: string; mail: MailSummary }) => void

export function createRecordMailDelivery(
  stores: Pick<RunStores, 'getRunStore' | 'hasRunStore'>,
): RecordMailDelivery {
  return ({ workspacePath, runId, mail }) => {
    if (!stores.hasRunStore(workspacePath)) return
    const store = stores.getRunStore(workspacePath)
    const outcome = store.getRunOutcome(runId)
    if (!outcome) return
    const others = { outputType: null, file: null, artifacts: 0, ...recordOf(outcome.deliveryDetail) }
    store.recordDelivery(runId, deliveryOf(others, mail))
  }
}

/** A mail that is held, blocked or has failed has reached nobody. */
function mailDeliveryStatus(mail: MailSummary | null): DeliveryStatus {
  const counts = { delivered: mail?.sent, held: mail?.held, blocked: mail?.blocked, failed: mail?.failed }
  const happened = Object.entries(counts).filter(([, count]) => count)
  return worstDelivery(...happened.map(([status]) => status as DeliveryStatus))
}

const worstDelivery = (...statuses: DeliveryStatus[]): DeliveryStatus =>
  RANKING.find((status) => statuses.includes(status)) ?? 'none'

export function renderTemplate(path: string, { task, runId }: Pick<RunResult, 'task' | 'runId'>): string {
  return path
    .replaceAll('{{date}}', new Date().toISOString().slice(0, 10))
    .replaceAll('{{taskId}}', task.id)
    .replaceAll('{{runId}}', runId)
}

const isDirectory = (path: string) =>
  stat(path).then(
    (facts) => facts.isDirectory(),
    () => false,
  )
