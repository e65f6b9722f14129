import { join } from 'node:path'
import { isAssistantsWorkspaceName } from '../../../../contracts/assistantName.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Connectors } from '../../../outside/connectors/index.ts'
import { type DeclarationNeeds, LEFT_OUT } from '../distilling/toolServerDeclaration.ts'
import type { ToolServerDeclaration } from '../manifest/manifest.ts'
import type { PlaybookRecord } from '../manifest/playbookRecords.ts'
import { countParts, describePlaybookScale } from '../manifest/summary.ts'
import { directoryHash } from '../release/directoryHash.ts'
import { validatePlaybookRelease } from '../release/validateRelease.ts'
import { appliedFromInstantiationState } from '../state/applied.ts'
import type { InstantiationState } from '../state/instantiationState.ts'
import type { PlaybookStates } from '../state/playbookStates.ts'
import type { ProjectedServer, ProjectedSkill, Projection } from '../updates/projection.ts'
import { describeToolServer } from './describeToolServer.ts'
import type { FindExisting } from './existing.ts'
import { buildSteps, type Step, valueAt } from './steps.ts'

export interface PlanningNeeds extends DeclarationNeeds {
  connectors: Pick<Connectors, 'listConnectorAvailability'>
}

/**
 * "create" and "change" do something. Everything else leaves things as they are: "done" is as the playbook wants it,
 * "keep" is as people want it, "waiting" lacks credentials, "unavailable" isn't granted by the organisation.
 */
export type StepAction = 'create' | 'change' | 'done' | 'keep' | 'waiting' | 'unavailable'

export interface PlannedStep {
  step: Step
  action: StepAction
  reason?: string
  now: unknown
  wanted: unknown
}

/** What would happen now, with all that it depends on. */
export interface Planned {
  id: string
  blockers: string[]
  steps: PlannedStep[]
  /** With what was found here for it. */
  state: InstantiationState
  current: Projection
  isApplied: boolean
  /** Some of it was done before, and not all. */
  isResumed: boolean
  summary: {
    playbook: { id: string; name: string; version: string }
    scale: string
    /** Every program that would be started, and every address that would be called. */
    toolServers: string[]
  }
}

export interface Projecting {
  project(record: PlaybookRecord): Promise<Projection>
  capture(record: PlaybookRecord, state: InstantiationState): Promise<Projection>
}

export type MakePlan = (
  record: PlaybookRecord,
  options: {
    userId: string
    /** For an update, which brings a part of a playbook that is already applied. */
    isAddition?: boolean
  },
) => Promise<Planned>

export const hashOf = (value: unknown): string => contentHash([value])
const isSame = (one: unknown, other: unknown) => hashOf(one) === hashOf(other)

export function createMakePlan(
  { log, paths }: Environment,
  needs: PlanningNeeds,
  parts: {
    findExisting: FindExisting
    projecting: Projecting
    states: Pick<PlaybookStates, 'loadState'>
  },
): MakePlan {
  /** By their keys; null when nobody can tell. */
  async function readConnectorAvailability(): Promise<Map<string, boolean> | null> {
    try {
      const available = await needs.connectors.listConnectorAvailability()
      return new Map(
        available.map(({ instanceId, metadata }) => [instanceId, metadata.activation === 'always']),
      )
    } catch (error) {
      log.warn('[Playbook] connector availability unreadable', messageOf(error))
      return null
    }
  }

  /** A skill of the same name that is another one, and whose it is; null when there is none in the way. */
  async function findOtherSkill(
    step: Step,
    wanted: unknown,
    state: InstantiationState,
  ): Promise<string | null> {
    if (step.kind !== 'skill' && step.kind !== 'employeeSkill') return null
    const { source, hash } = wanted as ProjectedSkill
    // What comes from the pool is mounted as it lies there.
    if (source === 'pool' && step.kind === 'employeeSkill') return null
    const workspace = step.kind === 'skill' ? state.workspaces[step.ws.id] : null
    if (step.kind === 'skill' && !workspace) return null
    const folder = workspace ? join(workspace.workspacePath, '.claude', 'skills') : paths.getSystemSkillsDir()
    const present = await directoryHash(join(folder, step.skill.name)).catch(() => 'unreadable')
    if (present === null || present === hash) return null
    const place = step.kind === 'skill' ? `工作空间「${step.ws.displayName || step.ws.name}」` : '技能池'
    return `${place}里已有另一个同名技能「${step.skill.name}」，内容与蓝图不同：请先改名或移走它`
  }

  async function judge(
    step: Step,
    known: {
      current: Projection
      target: Projection
      state: InstantiationState
      availability: Map<string, boolean> | null
      isSettled: boolean
      stored: InstantiationState
    },
  ): Promise<PlannedStep & { blocker?: string | null }> {
    const { current, target, state, availability, isSettled } = known
    const [now, wanted] = [valueAt(step, current), valueAt(step, target)]
    const judged = (action: StepAction, reason?: string) => ({
      step,
      action,
      now,
      wanted,
      ...(reason && { reason }),
    })
    if (isSame(now, wanted))
      return judged('done', isFound(step, known.stored) ? '沿用已有的，不另建' : undefined)
    const record = state.steps[step.key]
    // Whatever differs in a playbook that stands was changed by somebody since; updates ask them about it.
    if (isSettled && record?.status === 'done') return judged('keep')
    if (step.kind === 'connector') {
      if (!availability) return judged('unavailable', '暂时读不到公司的连接器授权清单')
      const isAlwaysOn = availability.get(step.connector.key)
      if (isAlwaysOn) return judged('done')
      return isAlwaysOn === undefined ? judged('unavailable', '不在公司当前的授权范围内') : judged('create')
    }
    if (step.kind === 'mcp' && now === undefined) {
      const missing = missingCredentials(wanted as ProjectedServer, step.server)
      if (missing.length > 0) return judged('waiting', `缺少凭据：${missing.join('、')}`)
    }
    const isOurs = record?.status === 'done' && isUntouched(record.written, now)
    if (now === undefined || isOurs || lacksSome(now, wanted)) {
      const blocker = isOurs ? null : await findOtherSkill(step, wanted, state)
      return { ...judged(now === undefined ? 'create' : 'change'), blocker }
    }
    return { ...judged('keep'), blocker: await findOtherSkill(step, wanted, state) }
  }

  return async (record, { userId, isAddition = false }) => {
    const { manifest, manifestHash, dir, source } = record
    const stored = await parts.states.loadState(record.id)
    const state = await parts.findExisting(record, stored, userId)
    const { project, capture } = parts.projecting
    const [target, current, availability] = await Promise.all([
      project(record),
      capture(record, state),
      readConnectorAvailability(),
    ])
    const isApplied = appliedFromInstantiationState(stored).applied
    const isSettled = isApplied && !isAddition
    const judged = await Promise.all(
      buildSteps(manifest).map((step) =>
        judge(step, { current, target, state, availability, isSettled, stored }),
      ),
    )
    const steps = judged.map(({ blocker: _, ...planned }) => planned)
    const { issues } = await validatePlaybookRelease(
      { manifest, dir },
      { strict: false, poolDirectory: paths.getSystemSkillsDir() },
    )
    const blockers = [
      ...(isSettled ? whyUpdate(stored, record) : []),
      ...whyNotNamed(record),
      ...whyAway(record, state),
      ...issues,
      ...judged.flatMap(({ blocker }) => blocker ?? []),
    ]
    const facts = {
      manifestHash,
      source,
      target: hashOf(target),
      steps: steps.map(({ step: { key }, action, now }) => [key, action, hashOf(now)]),
      objects: [state.workspaces, state.employees],
      runs: stored.runs.length,
      blockers,
    }
    const { id, name, version } = manifest.meta
    return {
      id: `playbook-plan-${contentHash(facts).slice(0, 24)}`,
      blockers: [...new Set(blockers)],
      steps,
      state,
      current,
      isApplied,
      isResumed: !isApplied && Object.keys(stored.steps).length > 0,
      summary: {
        playbook: { id, name, version },
        scale: describePlaybookScale(countParts(manifest)),
        toolServers: manifest.workspaces.flatMap(({ mcpServers = [] }) =>
          mcpServers.map((server) => describeToolServer(needs, server)),
        ),
      },
    }
  }
}

/** Somebody has made it, and nobody for this playbook. */
function isFound(step: Step, { workspaces, employees }: InstantiationState): boolean {
  if (step.kind === 'workspace') return !Object.hasOwn(workspaces, step.ws.id)
  return step.kind === 'employee' && !Object.hasOwn(employees, step.emp.id)
}

/** With a key that was left out among its arguments it would start, and not work. */
function missingCredentials(
  { required, given }: ProjectedServer,
  { args = [], url = '' }: ToolServerDeclaration,
): string[] {
  const isIncomplete = [url, ...args].some((text) => text.includes(LEFT_OUT))
  const missing = Object.keys(required).filter((name) => !given[name]?.trim())
  return isIncomplete ? [...missing, '启动参数或地址里的密钥'] : missing
}

const isMapping = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null

/** Rules are compared one by one: each that is as it was written may be written anew. */
function isUntouched(written: unknown, now: unknown): boolean {
  if (!isMapping(written)) return written === hashOf(now)
  return isMapping(now) && Object.entries(now).some(([id, text]) => written[id] === hashOf(text))
}

/** Of a list of rules; anything else is there as a whole. */
const lacksSome = (now: unknown, wanted: unknown) =>
  isMapping(now) &&
  isMapping(wanted) &&
  Object.values(wanted).every((value) => typeof value === 'string') &&
  Object.keys(wanted).some((id) => !Object.hasOwn(now, id))

function whyUpdate({ iterationBaseline, runs }: InstantiationState, record: PlaybookRecord): string[] {
  const applied =
    iterationBaseline?.manifestHash ?? runs.findLast(({ manifestHash }) => manifestHash)?.manifestHash
  if (!applied || applied === record.manifestHash) return []
  const { name } = record.manifest.meta
  return [`蓝图「${name}」已经组建过，内容又有变化：请改用 update_org_playbook 预览更新，不会覆盖本地改动`]
}

function whyNotNamed({ manifest }: PlaybookRecord): string[] {
  return manifest.workspaces
    .filter(({ name, displayName }) => [name, displayName].some(isAssistantsWorkspaceName))
    .map(({ name, displayName }) => `工作空间不能叫「${displayName || name}」：这是助手自己的空间的名字`)
}

function whyAway({ manifest }: PlaybookRecord, { workspaces }: InstantiationState): string[] {
  return manifest.workspaces
    .filter(({ id }) => workspaces[id]?.lifecycle === 'archived')
    .map(({ name, displayName }) => `工作空间「${displayName || name}」已归档：请先恢复它，再继续组建`)
}
