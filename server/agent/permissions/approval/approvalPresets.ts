/** How much a person wants to be asked: before everything with an effect, for the listed risks only, never. */
export const APPROVAL_PRESETS = Object.freeze(['ask', 'auto', 'full_access'] as const)
export type ApprovalPreset = (typeof APPROVAL_PRESETS)[number]

export const DEFAULT_APPROVAL_PRESET: ApprovalPreset = 'auto'

export function normalizeApprovalPreset(
  value: unknown,
  fallback: ApprovalPreset = DEFAULT_APPROVAL_PRESET,
): ApprovalPreset {
  return APPROVAL_PRESETS.find((preset) => preset === value) ?? fallback
}

type Baseline = 'ask' | 'allow'

/**
 * What a preset says about calls that no hard guard and no explicit declaration settles. Confirmation-gated
 * tools, declared confirmations and protected paths never ask this table.
 */
export interface ApprovalProfile {
  bashDefault: Baseline
  bashSafeReadOnly: Baseline
  bashGitEscalation: 'all-write' | 'outbound' | 'none'
  /** Whether package installs, git and destructive commands inside the workspace raise a card at all. */
  escalationsApply: boolean
  network: Baseline
  unknownMcp: Baseline
  /** Registered tools whose write side is only inferred from their impact. */
  mcpWriteSide: Baseline
  unknownTool: Baseline
}

export const APPROVAL_PROFILES: Readonly<Record<ApprovalPreset, Readonly<ApprovalProfile>>> = Object.freeze({
  ask: Object.freeze({
    bashDefault: 'ask',
    bashSafeReadOnly: 'ask',
    bashGitEscalation: 'all-write',
    escalationsApply: true,
    network: 'ask',
    unknownMcp: 'ask',
    mcpWriteSide: 'ask',
    unknownTool: 'ask',
  }),
  auto: Object.freeze({
    bashDefault: 'allow',
    bashSafeReadOnly: 'allow',
    bashGitEscalation: 'outbound',
    escalationsApply: true,
    network: 'allow',
    unknownMcp: 'allow',
    mcpWriteSide: 'allow',
    unknownTool: 'allow',
  }),
  full_access: Object.freeze({
    bashDefault: 'allow',
    bashSafeReadOnly: 'allow',
    bashGitEscalation: 'none',
    escalationsApply: false,
    network: 'allow',
    unknownMcp: 'allow',
    mcpWriteSide: 'allow',
    unknownTool: 'allow',
  }),
})
