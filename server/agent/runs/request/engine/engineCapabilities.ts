/** What a family of engines can do. */
export interface EngineCapabilities {
  readonly supportsResumeById: boolean
  readonly supportsContinueLatest: boolean
  readonly supportsMcp: boolean
  /** Tool servers that live in our own process. */
  readonly supportsInProcessMcp: boolean
  readonly supportsSubagents: boolean
  readonly supportsUserInputRequests: boolean
  readonly supportsSandboxPolicy: boolean
  readonly supportsToolAllowDeny: boolean
}

/**
 * Holds only what the three sets below agree on. A flag that differs is spelled out in each of
 * them, and their type annotation makes the compiler reject a set that leaves one out.
 */
const common = {
  supportsResumeById: true,
  supportsContinueLatest: true,
  supportsMcp: true,
  supportsUserInputRequests: true,
  supportsToolAllowDeny: true,
}

export const CLI_ENGINE_CAPABILITIES: EngineCapabilities = Object.freeze({
  ...common,
  supportsInProcessMcp: false,
  supportsSubagents: false,
  supportsSandboxPolicy: false,
})

/**
 * engineDefaults hands out this very object, so freezing it keeps one caller from changing it for
 * others.
 */
export const CLAUDE_AGENT_SDK_CAPABILITIES: EngineCapabilities = Object.freeze({
  ...common,
  supportsInProcessMcp: true,
  supportsSubagents: true,
  supportsSandboxPolicy: false,
})

export const CODEX_SDK_CAPABILITIES: EngineCapabilities = Object.freeze({
  ...common,
  supportsInProcessMcp: false,
  supportsSubagents: true,
  supportsSandboxPolicy: true,
})
