import type { ClaudeRunOptions } from '../../../runs/types.ts'
import { buildProviderFingerprint } from '../../pools/warmRuntimes/providerFingerprint.ts'
import { stableHash } from './stableHash.ts'

/** What a process has fixed with its start. A turn that differs in anything of it needs another process. */
export interface LiveSessionIdentity {
  /** The form of the access and the switches of the start; never a credential. */
  readonly providerFingerprint: string
  readonly place: string
  readonly toolsSettings: string
  readonly employee: string
  readonly skillInvocations: string
  /** What the folder tells every agent that works in it. */
  readonly instructions: string
  readonly agentConfig: string
  /** A digest: a corrected key has to reach the agent with the next turn. */
  readonly credentials: string
  /** Limits, thinking, the form of the answer and whatever else no running process can be told. */
  readonly launch: string
  readonly key: string
}

export type IdentityDimension = Exclude<keyof LiveSessionIdentity, 'key'>

const DIMENSIONS: readonly IdentityDimension[] = [
  'providerFingerprint',
  'place',
  'toolsSettings',
  'employee',
  'skillInvocations',
  'instructions',
  'agentConfig',
  'credentials',
  'launch',
]

const CREDENTIAL_VARIABLES = ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN', 'CLAUDE_CODE_OAUTH_TOKEN']

const LAUNCH_OPTIONS = [
  ...(['maxTurns', 'maxBudgetUsd', 'thinking', 'outputFormat', 'tools', 'disallowedTools'] as const),
  ...(['settingSources', 'persistSession', 'pathToClaudeCodeExecutable'] as const),
]

export type LiveSessionIdentityInputs = Pick<
  ClaudeRunOptions,
  | 'options'
  | 'workingDir'
  | 'toolSettings'
  | 'employeeContext'
  | 'skillRefs'
  | 'instructionsStamp'
  | 'resolvedAgentConfig'
>

export function buildLiveSessionIdentity(inputs: LiveSessionIdentityInputs): LiveSessionIdentity {
  const {
    options,
    workingDir,
    toolSettings,
    employeeContext: employee,
    skillRefs,
    resolvedAgentConfig,
  } = inputs
  const { source, providerId, baseUrl, locked, capabilities } = resolvedAgentConfig
  const dimensions = {
    providerFingerprint: buildProviderFingerprint(options, { scope: 'live' }),
    place: [options.env?.HOME ?? '', workingDir, sorted(options.additionalDirectories).join(',')].join('|'),
    toolsSettings: stableHash({
      allowedTools: sorted(toolSettings.allowedTools),
      disallowedTools: sorted(toolSettings.disallowedTools),
    }),
    employee: `${employee?.employeeId ?? 'none'}@${employee?.directiveVersion ?? 'none'}`,
    skillInvocations: stableHash(onePerName(skillRefs)),
    instructions: inputs.instructionsStamp,
    agentConfig: stableHash({
      source,
      providerId,
      baseUrl,
      locked,
      supportsVision: capabilities?.supportsVision ?? null,
    }),
    credentials: stableHash(CREDENTIAL_VARIABLES.map((name) => options.env?.[name] ?? null)),
    launch: stableHash(LAUNCH_OPTIONS.map((name) => options[name] ?? null)),
  }
  return { ...dimensions, key: DIMENSIONS.map((name) => dimensions[name]).join('||') }
}

/** The first dimension in which they differ. */
export function diffLiveSessionIdentity(
  held: LiveSessionIdentity,
  wanted: LiveSessionIdentity,
): IdentityDimension | null {
  return DIMENSIONS.find((name) => held[name] !== wanted[name]) ?? null
}

function onePerName(skills: ClaudeRunOptions['skillRefs']) {
  const byName = new Map(skills.map(({ name, revision }) => [name, { name, revision }]))
  return [...byName.values()].sort((one, other) => one.name.localeCompare(other.name))
}

/** Rules may be records. */
function sorted(values: readonly unknown[] = []): string[] {
  return values.map((value) => (typeof value === 'string' ? value : JSON.stringify(value))).sort()
}
