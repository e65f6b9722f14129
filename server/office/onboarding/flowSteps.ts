/** What the page shows of the way in: two steps, and what the platform or the organisation prepares meanwhile. */

export function buildUnifiedFlowSteps({
  managed,
  workspaceSelected,
  completed,
}: {
  managed: boolean
  workspaceSelected: boolean
  completed: boolean
}) {
  // On a managed host the platform does these steps, so neither is required of the user nor
  // blocks.
  const source = managed ? 'platform' : 'user'
  return [
    {
      id: 'workspace',
      label: '选择工作空间',
      description: managed ? '平台已经为你准备工作目录。' : '选择后续对话与文件操作的默认根目录。',
      status: workspaceSelected ? (managed ? 'auto_completed' : 'completed') : 'pending',
      required: !managed,
      blocking: !managed,
      source,
    },
    {
      id: 'complete',
      label: managed ? '就绪落地' : '完成初始化',
      description: managed ? '等待平台自动完成初始化后进入 Oza 对话。' : '确认当前工作空间已经可以开始使用。',
      status: completed ? 'completed' : 'pending',
      required: false,
      blocking: false,
      source,
    },
  ]
}

/**
 * Completion goes first, even if no workspace is selected. A managed host passes over the choice
 * of a folder, because the platform provides it.
 */
export function resolveCurrentStep(state: {
  managed: boolean
  workspaceSelected: boolean
  completed: boolean
}): 'done' | 'complete' | 'workspace' {
  if (state.completed) return 'done'
  return state.managed || state.workspaceSelected ? 'complete' : 'workspace'
}

/**
 * Derives the state of the preparation from what is found on the machine.
 */
export function buildBootstrapFallback(found: {
  managed: boolean
  workspaceSelected: boolean
  runtimeReady: boolean
  capabilitiesReady: boolean
}) {
  const { managed, workspaceSelected, runtimeReady, capabilitiesReady } = found
  // Here only the folder counts; runtime and capabilities don't change the answer, and there are
  // no steps to show.
  if (!managed) {
    const status = workspaceSelected ? 'in_progress' : 'pending'
    return { mode: 'manual', status, ready: false, source: 'manual_local', steps: [] }
  }
  const step = (id: string, label: string, isDone: boolean, description: string) => ({
    id,
    label,
    status: isDone ? 'auto_completed' : 'pending',
    source: 'platform',
    description,
  })
  // All three must be there. The steps below show one by one which is still missing.
  const ready = runtimeReady && capabilitiesReady && workspaceSelected
  return {
    mode: 'auto',
    status: ready ? 'ready' : 'in_progress',
    ready,
    source: 'platform_preset',
    steps: [
      step('workspaceMount', '工作空间挂载', workspaceSelected, '运行环境已经为当前用户准备工作目录。'),
      step('presetRuntime', '预设运行时', runtimeReady, '平台已自动准备运行时与依赖。'),
      step('presetCapabilities', '预设能力', capabilitiesReady, '常用能力由平台自动预装或默认启用。'),
    ],
  }
}

/**
 * Counts may be missing, and a missing one is summed as 0. Once planned is set, a total of 0 means
 * that nothing was sent and not that nothing is known yet.
 */
interface Channel {
  total?: number
  ok?: number
  failed?: number
  planned?: boolean
}

/** What the organisation's cloud brings to this machine for a member, as far as it is. */
export interface ProvisionState {
  /**
   * "running" and "failed" are told apart; any other value leaves the decision to the counts.
   */
  status: string
  /** In milliseconds. */
  startedAt: number
  stage?: string | null
  error?: string | null
  channels: Record<string, Channel | undefined>
}

/** For so long the page waits for the organisation's blueprints, so that nobody builds a team from a template first. */
const BLUEPRINT_LANDING_WAIT_MS = 90_000

/**
 * The order is the order on the page. A step may add up several channels, as the connectors do
 * with "mcp" and "connector".
 */
const PROVISION_CHANNEL_STEPS = [
  {
    id: 'skillProvision',
    label: '技能包',
    channels: ['skill'],
    empty: '企业没有下发技能包。',
    // The count is of those that succeeded, not of all that were sent.
    ready: (count: number) => `${count} 个技能已就绪。`,
  },
  {
    id: 'connectorEnablement',
    label: '连接器',
    channels: ['mcp', 'connector'],
    empty: '企业没有下发连接器。',
    ready: (count: number) => `${count} 个连接器已就绪。`,
  },
  {
    id: 'playbookProvision',
    label: '组织蓝图',
    channels: ['playbook'],
    empty: '企业没有下发组织蓝图。',
    ready: (count: number) => `${count} 份组织蓝图已就绪。`,
  },
]

/**
 * Only the blueprints can hold the page, only during a running sync, and only for less than 90
 * seconds: 89,999 ms after the start still blocks, 90,000 no longer does. The time is a parameter,
 * so it can be set from outside.
 */
export const blueprintCellBlocksLanding = (
  { stepId, running, startedAt }: { stepId: string; running: boolean; startedAt: number },
  now = Date.now(),
) => stepId === 'playbookProvision' && running && now - startedAt < BLUEPRINT_LANDING_WAIT_MS

export function buildChannelProvisionSteps(state: ProvisionState | null) {
  // Without a provisioning state there is nothing to show, not even empty steps.
  if (!state) return []
  return PROVISION_CHANNEL_STEPS.map(({ id, label, channels, empty, ready }) => {
    // Channels that haven't reported are dropped, so a step can have no buckets and sums of 0.
    const buckets = channels.flatMap((channel) => state.channels[channel] ?? [])
    const sum = (field: 'total' | 'ok' | 'failed') =>
      buckets.reduce((total, bucket) => total + (Number(bucket[field]) || 0), 0)
    const counts = { total: sum('total'), ok: sum('ok'), failed: sum('failed') }
    // One planned channel is enough for the step to go by its counts, even if another of its
    // channels hasn't reported.
    const isPlanned = buckets.some(({ planned }) => planned)
    const running = state.status === 'running'
    const told = tellStep(state, { ...counts, isPlanned, running, empty, ready })
    // Needs a known total, so a step that is still reading the configuration doesn't block, nor
    // does one for which nothing was sent.
    const isUnderWay = told.status === 'in_progress' && counts.total > 0
    return {
      id,
      label,
      source: 'kavro-cloud',
      ceremony: true,
      ...told,
      blocking: isUnderWay && blueprintCellBlocksLanding({ stepId: id, running, startedAt: state.startedAt }),
    }
  })
}

/**
 * The first case that fits wins, so the order matters: what isn't known yet, then a failed sync,
 * then nothing sent, then failed items, then work under way, then done.
 */
function tellStep(
  { status, stage, error }: ProvisionState,
  step: {
    total: number
    ok: number
    failed: number
    isPlanned: boolean
    running: boolean
    empty: string
    ready(count: number): string
  },
): { status: string; description: string } {
  const { total, ok, failed, isPlanned, running } = step
  // A failed item is over too, so progress moves on past it.
  const done = ok + failed
  if (!isPlanned && running) return { status: 'in_progress', description: '正在读取企业配置...' }
  // Must come before the test for an empty total, or a sync that failed before it had a plan would
  // read as "nothing was sent".
  if (total === 0 && !isPlanned && status === 'failed') {
    const words = `企业配置同步失败${error ? `：${error}` : ''}。不影响开始使用，可稍后在设置页重试。`
    return { status: 'failed', description: words }
  }
  if (total === 0) return { status: 'auto_completed', description: step.empty }
  // Failures are told only when the sync has stopped; while it runs, the page goes on showing
  // progress.
  if (failed > 0 && !running) {
    const words = `${failed}/${total} 项未能在本机就绪。不影响开始使用，可稍后在设置页查看详情并重试。`
    return { status: 'failed', description: words }
  }
  // Shows the item in hand and not the number finished: with 1 ok and 0 failed of 3 it says 2/3.
  // The stage is added if there is one.
  if (done < total) {
    const words = `正在准备（${Math.min(done + 1, total)}/${total}）${stage ? ` · ${stage}` : ''}`
    return { status: 'in_progress', description: words }
  }
  return { status: 'auto_completed', description: step.ready(ok) }
}
