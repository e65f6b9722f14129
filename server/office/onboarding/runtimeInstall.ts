/*
 * Installs preset runtimes in sequence and wraps that work in a manager that keeps a single
 * background job in memory. `start` creates the job and hands the same object to `run`, which
 * writes progress and the outcome into it, while `getStatus` gives out copies. A job leaves the
 * 'running' state once, through `finish`, and then stays readable until the next `start` replaces
 * it.
 */
import { randomUUID } from 'node:crypto'
import type { Live } from '../../agent/live/index.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { type Capabilities, type CapabilitiesNeeds, ONBOARDING_RUNTIME_IDS } from './capabilities.ts'

export interface RuntimeInstallNeeds {
  live: Pick<Live, 'getRuntimeEnvironmentSnapshot'>
  mcp: Pick<CapabilitiesNeeds['mcp'], 'getPresetRuntimeStatus'> & {
    installPresetRuntime(
      id: string,
      options: {
        force: boolean
        workspacePath: string
        isForAgent: boolean
        onProgress(event: { stage: string; message?: string }): void
      },
    ): Promise<unknown>
  }
}

interface InstallRequest {
  targets?: readonly string[] | undefined
  force?: boolean | undefined
  workspacePath: string
  /** Nobody has looked at what would be installed. */
  isForAgent?: boolean
  onProgress?: (line: string) => void
}

interface InstallJob {
  installId: string
  status: 'running' | 'success' | 'failed'
  stage: string
  /** The last lines. */
  logTail: string[]
  failedItems: { id: string; message: string }[]
  finishedAt?: string
}

const INSTALL_TIMEOUT_MS = 15 * 60_000
const LOG_TAIL_MAX = 40

const MANAGED = {
  id: 'office-runtime',
  label: 'Office Runtime',
  status: 'managed_ready',
  message: '由平台托管，已自动就绪',
}

export type InstallOnboardingRuntime = ReturnType<typeof createInstallOnboardingRuntime>

/** Installs what working on office files takes, one after the other; whatever fails costs the rest nothing. */
export function createInstallOnboardingRuntime(
  { live, mcp }: RuntimeInstallNeeds,
  { findPresets, resolveRuntimeSummary }: Pick<Capabilities, 'findPresets' | 'resolveRuntimeSummary'>,
) {
  return async (request: InstallRequest) => {
    const { targets = [], force = false, workspacePath, isForAgent = false, onProgress } = request
    const installedItems: string[] = []
    const failedItems: { id: string; message: string }[] = []
    const { environment, managed } = live.getRuntimeEnvironmentSnapshot()
    // The two arrays are shared by reference, so what the loop pushes later shows in the object
    // returned at the end.
    const facts = { environment, managed, installedItems, failedItems }
    if (managed) return { ...facts, ready: true, partial: false, items: [MANAGED] }

    const presets = await findPresets(ONBOARDING_RUNTIME_IDS)
    // Empty or missing targets mean all presets found. Targets that match no preset drop out
    // without a failed item.
    const wanted = targets.length > 0 ? presets.filter(([id]) => targets.includes(id)) : presets
    for (const [id, preset] of wanted) {
      try {
        const status = await mcp.getPresetRuntimeStatus(id, preset, { workspacePath })
        // Neither there nor installable: this becomes a failed item with the status message, and
        // the loop goes on. A preset that was there already still ends up in `installedItems`.
        if (!status.installed && !status.canInstall) {
          failedItems.push({ id, message: status.message || '当前环境暂时无法自动准备该能力' })
          continue
        }
        if (!status.installed) {
          onProgress?.(`${id}：开始安装`)
          await mcp.installPresetRuntime(id, {
            force,
            workspacePath,
            isForAgent,
            // An event without a message falls back to its stage: for the id 'excel', the stage
            // 'download' gives 'excel：download'.
            onProgress: ({ stage, message = '' }) => onProgress?.(`${id}：${message || stage}`),
          })
        }
        installedItems.push(id)
      } catch (error) {
        failedItems.push({ id, message: messageOf(error) || '运行时安装失败' })
      }
    }
    // Asked after the loop so that it can see what was just installed. Its fields are spread last
    // and win over those of the same name in `facts`.
    return { ...facts, ...(await resolveRuntimeSummary({ managed, workspacePath })) }
  }
}

/** Installs what agents ask for, in the background and one at a time: they and pages look how far it is. */
export function createRuntimeInstallManager(
  { closing }: Pick<Environment, 'closing'>,
  install: InstallOnboardingRuntime,
  recordAcademyEvent: (event: Record<string, unknown>) => Promise<unknown>,
) {
  let job: InstallJob | null = null

  async function run(current: InstallJob, workspacePath: string): Promise<void> {
    // The first call decides: the time limit and the end of `install` both lead here, and the
    // status check turns the later one into a no-op.
    const finish = (failedItems: InstallJob['failedItems'], status: 'success' | 'failed') => {
      // What comes after the time is over changes nothing any more.
      if (current.status !== 'running') return
      clearTimeout(timer)
      forget()
      const stage = status === 'success' ? '安装完成' : '安装没有完成'
      Object.assign(current, { status, failedItems, stage, finishedAt: new Date().toISOString() })
      void recordAcademyEvent({ name: `runtime_lazy_install_${status}`, failed: failedItems.length })
    }
    // 15 * 60,000 ms is 900,000 ms. With `unref`, the pending timer alone doesn't keep the process
    // alive. It and `forget` must exist before `install` is called, since `finish` uses both.
    const timer = setTimeout(
      () => finish([{ id: 'office-runtime', message: '安装超时' }], 'failed'),
      INSTALL_TIMEOUT_MS,
    ).unref()
    const forget = closing.add('the time limit of an installation', () => clearTimeout(timer))
    const onProgress = (line: string) => {
      if (current.status !== 'running') return
      current.stage = line
      // Builds a new array instead of pushing, because `getStatus` copies the job only shallowly:
      // a status handed out earlier keeps the tail it had.
      current.logTail = [...current.logTail, line].slice(-LOG_TAIL_MAX)
    }
    try {
      const { failedItems } = await install({ workspacePath, isForAgent: true, onProgress })
      // One failed item makes the whole job 'failed', even if the other presets were installed.
      finish(failedItems, failedItems.length === 0 ? 'success' : 'failed')
    } catch (error) {
      finish([{ id: 'office-runtime', message: messageOf(error) || '运行时安装失败' }], 'failed')
    }
  }

  return {
    start({ component, workspacePath }: { component: string; workspacePath: string }) {
      // A second request joins the running job: it gets that job's id, and its own component and
      // workspace path go unused.
      if (job?.status === 'running') return { status: 'running' as const, installId: job.installId }
      const installId = randomUUID()
      job = { installId, status: 'running', stage: '准备安装', logTail: [], failedItems: [] }
      void recordAcademyEvent({ name: 'runtime_lazy_install_triggered', component })
      void run(job, workspacePath)
      return { status: 'started' as const, installId }
    },
    getStatus(installId?: string): Partial<Omit<InstallJob, 'status'>> & { status: string } {
      // An id from a job that has since been replaced is 'unknown' too. Without an id, the answer
      // is about the latest job, finished or not.
      if (installId && installId !== job?.installId) return { status: 'unknown' }
      return job ? { ...job } : { status: 'idle' }
    },
  }
}
