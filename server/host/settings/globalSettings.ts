import { isJsonObject, type JsonRecord, recordOf, textOf } from '../../base/data/jsonValues.ts'
import type { DesktopBootstrapSettings } from './desktopSettings.ts'
import { isKnownModelOf } from './modelCatalogue.ts'
import { ensureProviderDefaults, ensureSingleDefaultProvider, type ProviderEntry } from './providerEntry.ts'

const SETTINGS_VERSION = 1
const DEFAULT_AGENT_LIVENESS_TIMEOUT_MS = 5 * 60_000
const DEFAULT_SNAPSHOT_RUN_PRE_TIMEOUT_MS = 15_000
/** A timer that is set to more than this fires at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1

/** The settings of the whole machine. Callers treat what they get as read-only. */
export interface GlobalSettings {
  version: number
  agent: {
    providerMode: string
    activeProviderId: string | null
    providers: ProviderEntry[]
    runtime: AgentRuntimeSettings
  }
  desktop: DesktopSettings
  /** The least that the log takes: "debug", "info", "warn" or "error". */
  diagnostics: { logLevel: string }
  /** Belongs to the web page, which alone knows its members. */
  ui: JsonRecord
  /** ISO time of the last save. */
  updatedAt: string
}

export interface AgentRuntimeSettings {
  /** Used when the active provider names no model. */
  defaultModel: string
  /** Agents write down all that they do, below `.claude/debug` in their home. */
  debug: boolean
  /** How long a run may go on without a word from the agent program. */
  livenessTimeoutMs: number
  /** Take a protection point of the workspace before each run. */
  snapshotRunSafetyNet: boolean
  snapshotOutcomeCard: boolean
  /** After this the run goes on without its protection point. */
  snapshotRunPreTimeoutMs: number
}

export interface DesktopSettings {
  autoRestartService: boolean
  openWorkspaceOnLaunch: boolean
  /** The configured root. It takes effect when the shell restarts the server. */
  workspaceRootPath: string
  /** The root that this server runs on. */
  effectiveWorkspaceRootPath: string
}

export const DEFAULT_DESKTOP_SETTINGS: DesktopSettings = {
  autoRestartService: true,
  openWorkspaceOnLaunch: false,
  workspaceRootPath: '',
  effectiveWorkspaceRootPath: '',
}

/** The desktop shell's part of the settings; null when there is no shell. */
export type DesktopState = (DesktopBootstrapSettings & { effectiveWorkspaceRootPath: string }) | null

/** The complete settings from whatever the document holds, and nothing else that stands there. */
export function ensureSettingsShape(stored: unknown, desktop: DesktopState): GlobalSettings {
  const settings = recordOf(stored)
  const agent = recordOf(settings.agent)
  return {
    version: SETTINGS_VERSION,
    agent: {
      providerMode: textOf(agent.providerMode) || 'custom',
      ...ensureSingleDefaultProvider({
        activeProviderId: textOf(agent.activeProviderId) || null,
        providers: ensureProviderDefaults(agent.providers),
      }),
      runtime: runtimeOf(recordOf(agent.runtime)),
    },
    desktop: desktopOf(recordOf(settings.desktop), desktop),
    diagnostics: { logLevel: textOf(recordOf(settings.diagnostics).logLevel) || 'info' },
    ui: isJsonObject(settings.ui) ? settings.ui : {},
    updatedAt: textOf(settings.updatedAt) || '1970-01-01T00:00:00.000Z',
  }
}

/**
 * The first-run flow notes the model of the chosen provider as the default, too. Another provider may not know it, and
 * would refuse every message.
 */
export function withoutFormerModel(
  settings: GlobalSettings,
  before: GlobalSettings['agent'],
): GlobalSettings {
  const { agent } = settings
  const { defaultModel } = agent.runtime
  const left = before.providers.find((entry) => entry.id === before.activeProviderId)
  const isLeft = left !== undefined && left.id !== agent.activeProviderId
  if (!isLeft || defaultModel !== before.runtime.defaultModel) return settings
  if (defaultModel !== left.model && !isKnownModelOf(left.type, defaultModel)) return settings
  return { ...settings, agent: { ...agent, runtime: { ...agent.runtime, defaultModel: '' } } }
}

function runtimeOf(stored: JsonRecord): AgentRuntimeSettings {
  return {
    defaultModel: textOf(stored.defaultModel),
    debug: Boolean(stored.debug),
    livenessTimeoutMs: normalizePositiveInteger(
      stored.livenessTimeoutMs ?? stored.agentLivenessTimeoutMs,
      DEFAULT_AGENT_LIVENESS_TIMEOUT_MS,
    ),
    snapshotRunSafetyNet: Boolean(stored.snapshotRunSafetyNet ?? true),
    snapshotOutcomeCard: Boolean(stored.snapshotOutcomeCard ?? true),
    snapshotRunPreTimeoutMs: normalizePositiveInteger(
      stored.snapshotRunPreTimeoutMs,
      DEFAULT_SNAPSHOT_RUN_PRE_TIMEOUT_MS,
    ),
  }
}

function desktopOf(stored: JsonRecord, desktop: DesktopState): DesktopSettings {
  if (!desktop) return DEFAULT_DESKTOP_SETTINGS
  const choose = (name: 'autoRestartService' | 'openWorkspaceOnLaunch') =>
    Boolean(desktop[name] ?? stored[name] ?? DEFAULT_DESKTOP_SETTINGS[name])
  return {
    autoRestartService: choose('autoRestartService'),
    openWorkspaceOnLaunch: choose('openWorkspaceOnLaunch'),
    workspaceRootPath: desktop.workspaceRootPath,
    effectiveWorkspaceRootPath: desktop.effectiveWorkspaceRootPath,
  }
}

/** Milliseconds as a number or as its digits; anything else gives the default. */
function normalizePositiveInteger(value: unknown, otherwise: number): number {
  const number = typeof value === 'string' ? Number(value) : value
  return Number.isInteger(number) && (number as number) > 0 && (number as number) <= LONGEST_TIMER_MS
    ? (number as number)
    : otherwise
}
