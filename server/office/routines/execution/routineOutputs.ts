import { copyFile, mkdir, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Routine, RoutineOutput } from '../../../../contracts/routines/routine.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import {
  endsWithSeparator,
  getFileOutputConfig,
  getMailOutputConfig,
  type OutputPaths,
} from '../definitions/outputPath.ts'
import type { DeliveryStatus, RunDelivery } from '../store/runOutcomes.ts'
import type { RunStore } from '../store/runStore.ts'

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
  mail: {
    /** The host sends it, to the routine's own recipients, or holds it back for a person. */
    deliverRoutineMail(delivery: {
      workspacePath: string
      projectName: string
      task: Routine
      runId: string
      runStore: RunStore
      resultContent: string
      outputConfig: RoutineOutput
      outputFilePath: string | null
    }): Promise<MailSummary>
  }
}

export interface RunResult {
  workspacePath: string
  projectName: string
  task: Routine
  runId: string
  runStore: RunStore
  resultContent: string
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
    const { workspacePath, runStore, runId, resultContent } = result
    const path = typeof output.path === 'string' ? renderTemplate(output.path.trim(), result) : ''
    if (!path) return null
    const target = await resolveOutputPath(workspacePath, path)
    // An older definition may name a folder, or the agent has made one of that name.
    const isFolder = endsWithSeparator(path) || (await isDirectory(target))
    const file = isFolder ? join(target, `routine-result-${runId}.md`) : target
    await writeFileAtomic(file, resultContent)
    runStore.addArtifact(runId, 'file', file)
    return file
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
      const outputFilePath = fileOutput && (await writeResultFile(result, fileOutput))
      // Before the mail: a run that fails here has sent nothing.
      await archive(result, outputFilePath)
      const mail =
        mailOutput &&
        (await needs.mail.deliverRoutineMail({ ...result, outputConfig: mailOutput, outputFilePath }))

      const file: DeliveryStatus = outputFilePath ? 'delivered' : 'none'
      const published: DeliveryStatus = artifacts.length > 0 ? 'delivered' : 'none'
      return {
        status: worstDelivery(file, published, mailDeliveryStatus(mail)),
        detail: {
          outputType: task.output?.type ?? null,
          file: fileOutput && file,
          artifacts: artifacts.length,
          mail: mail && {
            status: mailDeliveryStatus(mail),
            sent: mail.sent ?? 0,
            held: mail.held ?? 0,
            blocked: mail.blocked ?? 0,
            failed: mail.failed ?? 0,
            holdReason: mail.holdReason ?? null,
            outboxIds: mail.outboxIds ?? [],
          },
        },
      }
    },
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

function renderTemplate(path: string, { task, runId }: Pick<RunResult, 'task' | 'runId'>): string {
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
