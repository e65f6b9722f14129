/*
 * Reports on the Excel and Word tools and switches them on for a workspace. The catalogue says
 * which exist, the runtime status says whether they can run here, and the project registration
 * says whether a workspace has them. Excel counts as enabled as soon as its runtime is installed,
 * whereas Word has to be registered for each workspace. Enabling checks the runtime, fits the
 * template to the folder, registers it and then reads the summary afresh.
 */
import { textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, messageOf } from '../../base/errors.ts'

/** What the catalogue says of a tool server. */
interface Preset {
  description?: string
}

interface Template {
  name: string
  type: string
  config: {
    command: string
    args: string[]
    env: Record<string, unknown>
    url: string
    headers: Record<string, unknown>
  }
}

interface Place {
  workspacePath: string
}

export interface CapabilitiesNeeds {
  /**
   * Runtime status belongs to the machine's side of a tool, registration to the workspace's; a
   * tool can have the first without the second.
   */
  mcp: {
    loadPresetCatalog(): Promise<{ servers: Record<string, Preset> }>
    getPresetRuntimeStatus(
      id: string,
      preset: Preset,
      place: Place,
    ): Promise<{ installed: boolean; canInstall: boolean; message: string }>
    hydratePresetTemplate(id: string, preset: Preset, place: Place): Template
    /**
     * Null means that the workspace has no server of this name.
     */
    getRegisteredMcpServer(name: string, place: Place & { scope: 'project' }): Promise<object | null>
    upsertRegisteredMcpServer(
      server: Record<string, unknown> & Place & { name: string; scope: 'project' },
    ): Promise<unknown>
  }
}

/** What working on Excel and Word files takes. */
export const ONBOARDING_RUNTIME_IDS = ['excel', 'office-word']
/** Agents get these whenever words call for them. */
const ONBOARDING_SYSTEM_CAPABILITY_IDS = ['excel']
/** These can also be there in a workspace all the time. */
const ONBOARDING_CAPABILITY_IDS = ['office-word']

/**
 * The label and description here go before the catalogue's. The envKey names the variable that
 * tells the tool where its files are.
 */
const ONBOARDING_CAPABILITY_META: Record<string, { label: string; description: string; envKey: string }> = {
  excel: { label: '表格处理', description: '读取和编辑 Excel 工作簿', envKey: 'EXCEL_FILES_PATH' },
  'office-word': { label: '文档处理', description: '读取和编辑 Word 文档', envKey: 'WORD_FILES_PATH' },
}

/** The path is empty before a folder is chosen. */
type Surroundings = Place & { managed: boolean }

export type Capabilities = ReturnType<typeof createCapabilities>

/** The office tools: which are there, and which a workspace has. */
export function createCapabilities({ log }: Pick<Environment, 'log'>, { mcp }: CapabilitiesNeeds) {
  /** Those that the catalogue offers. */
  async function findPresets(ids: readonly string[]): Promise<[id: string, preset: Preset][]> {
    const { servers } = await mcp.loadPresetCatalog()
    // Keeps the order of the ids and leaves out those that the catalogue lacks, so callers get a
    // shorter list and no error. Only own keys of the catalogue count.
    return ids.flatMap((id) => (Object.hasOwn(servers, id) ? [[id, servers[id]!] as [string, Preset]] : []))
  }

  // An installed runtime is "managed_ready" or "ready" depending on who runs the place. If it
  // isn't installed, managed plays no part, and canInstall alone decides between "installable" and
  // "manual_action_required".
  async function probe(id: string, preset: Preset, { managed, workspacePath }: Surroundings) {
    const runtime = await mcp.getPresetRuntimeStatus(id, preset, { workspacePath })
    const { installed, canInstall } = runtime
    const status = installed
      ? managed
        ? 'managed_ready'
        : 'ready'
      : canInstall
        ? 'installable'
        : 'manual_action_required'
    return { status, runtime }
  }

  // The summary and the enabling both build their template here, so the page shows the same
  // settings that are registered.
  const templateOf = (id: string, preset: Preset, workspacePath: string) =>
    withWorkspaceScopedCapabilityTemplate(
      id,
      mcp.hydratePresetTemplate(id, preset, { workspacePath }),
      workspacePath,
    )

  async function resolveRuntimeSummary(place: Surroundings) {
    const presets = await findPresets(ONBOARDING_RUNTIME_IDS)
    // The runtimes are asked side by side; if one question fails, the whole summary fails.
    const items = await Promise.all(
      presets.map(async ([id, preset]) => {
        const { status, runtime } = await probe(id, preset, place)
        const isManaged = status === 'managed_ready'
        const message = isManaged ? '由平台托管，已自动就绪' : runtime.message
        const label = id === 'excel' ? 'Excel System Runtime' : `${id} Runtime`
        return { id, label, status, message, runtime }
      }),
    )
    const installed = items.filter(({ runtime }) => runtime.installed).length
    // Needs at least one, so an empty catalogue isn't ready. With one of two installed, ready is
    // false and partial is true; with both it is the other way round.
    const ready = installed > 0 && installed === items.length
    return { ready, partial: installed > 0 && !ready, items }
  }

  async function resolveSystemCapabilitiesSummary(place: Surroundings) {
    const presets = await findPresets(ONBOARDING_SYSTEM_CAPABILITY_IDS)
    const items = await Promise.all(
      presets.map(async ([id, preset]) => {
        const { status, runtime } = await probe(id, preset, place)
        const { workspacePath, managed } = place
        // The wording for an installed runtime; without one, the runtime's own message goes first.
        const isThere = managed ? '系统内置能力，已默认可用' : '系统内置能力已就绪，表格任务会自动按需启用。'
        return {
          ...describe(id, preset, workspacePath),
          enabled: runtime.installed,
          status,
          message: runtime.installed ? isThere : runtime.message || '系统内置能力未准备好，可修复运行时。',
          runtime,
          systemManaged: true,
        }
      }),
    )
    const { enabled, available, isAll } = listEnabled(items)
    // Ready means all of them here, unlike in the workspace summary, where one is enough.
    return { available, enabled, ready: isAll, allEnabled: isAll, items }
  }

  async function resolveCapabilitiesSummary({ workspacePath }: Place) {
    const presets = await findPresets(ONBOARDING_CAPABILITY_IDS)
    const items = await Promise.all(
      presets.map(async ([id, preset]) => {
        const template = templateOf(id, preset, workspacePath)
        const place = { scope: 'project' as const, workspacePath }
        // Without a folder nothing is looked up. A lookup that fails counts as "not enabled", so
        // one broken registration doesn't cost the page its summary. The name comes from the
        // template, as it does when registering.
        const known =
          workspacePath && (await mcp.getRegisteredMcpServer(template.name || id, place).catch(() => null))
        return {
          ...describe(id, preset, workspacePath),
          enabled: Boolean(known),
          status: known ? 'enabled' : 'not_enabled',
          message: known ? '已启用到当前工作空间，仅对这个 Workspace 生效。' : '尚未启用到当前工作空间。',
          template,
        }
      }),
    )
    const { enabled, available, isAll } = listEnabled(items)
    // One enabled tool makes this ready. The length is checked because listEnabled calls an empty
    // list complete.
    return { available, enabled, ready: enabled.length > 0, allEnabled: isAll && items.length > 0, items }
  }

  return {
    findPresets,
    resolveRuntimeSummary,
    resolveSystemCapabilitiesSummary,
    resolveCapabilitiesSummary,

    /** Without ids all that can be. One that fails costs the others nothing. */
    async enableOnboardingCapabilities(chosen: readonly string[] | undefined, workspacePath: string) {
      // An empty list means the same as none: everything that can be enabled.
      const ids = chosen?.length ? chosen : ONBOARDING_CAPABILITY_IDS
      // Looks up only what can be enabled by workspace, so a request for "excel" ends among the
      // failed items as unknown.
      const presets = new Map(await findPresets(ONBOARDING_CAPABILITY_IDS))
      const enabledItems: string[] = []
      const failedItems: { id: string; message: string }[] = []
      // One after another, so that two registrations for the same workspace don't run at once.
      for (const id of ids) {
        try {
          const preset = presets.get(id)
          if (!preset) throw new AppError('CAPABILITY_UNKNOWN', '没有这项能力')
          const runtime = await mcp.getPresetRuntimeStatus(id, preset, { workspacePath })
          // Nothing is registered whose runtime is missing, since agents couldn't start it.
          if (!runtime.installed) throw new AppError('RUNTIME_MISSING', '请先准备好它的运行时')
          const { name, type, config } = templateOf(id, preset, workspacePath)
          // The config is spread first, so that name, type, scope and path win over keys of the
          // same name in it.
          await mcp.upsertRegisteredMcpServer({ ...config, name, type, scope: 'project', workspacePath })
          enabledItems.push(id)
        } catch (error) {
          // An AppError is an expected refusal and goes only to the caller; anything else is
          // logged too, because the message alone would say too little.
          if (!(error instanceof AppError)) log.warn('[Onboarding] A capability could not be enabled:', error)
          failedItems.push({ id, message: messageOf(error) })
        }
      }
      // Read after the loop, so the summary already shows what has just been registered.
      return { enabledItems, failedItems, ...(await resolveCapabilitiesSummary({ workspacePath })) }
    },
  }
}

/**
 * The part that system and workspace capabilities have in common; an id without an entry in the
 * table above shows the id as its label.
 */
const describe = (id: string, { description = '' }: Preset, workspacePath: string) => ({
  id,
  name: id,
  label: ONBOARDING_CAPABILITY_META[id]?.label ?? id,
  description: ONBOARDING_CAPABILITY_META[id]?.description || description,
  workspacePath,
  // The files lie where people work.
  dataPath: workspacePath,
})

/**
 * Compares the two counts, so 0 of 0 is complete as well.
 */
function listEnabled(items: readonly { id: string; enabled: boolean }[]) {
  const available = items.map(({ id }) => id)
  const enabled = items.filter((item) => item.enabled).map(({ id }) => id)
  return { available, enabled, isAll: enabled.length === available.length }
}

/** The tool finds the files of this workspace, unless the catalogue names others. */
function withWorkspaceScopedCapabilityTemplate(
  id: string,
  template: Template,
  workspacePath: string,
): Template {
  const { env: given } = template.config
  const name = ONBOARDING_CAPABILITY_META[id]?.envKey
  // Three cases leave the template as it is: a tool without a known variable, no folder chosen
  // yet, and a value that the catalogue has already set.
  if (!name || !workspacePath || textOf(given[name]) !== '') return template
  // Builds new objects and leaves the given template untouched. For "office-word" in /work/sales,
  // WORD_FILES_PATH becomes /work/sales.
  return { ...template, config: { ...template.config, env: { ...given, [name]: workspacePath } } }
}
