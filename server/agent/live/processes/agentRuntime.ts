import { existsSync } from 'node:fs'
import { resolveUnpackedResourcePath } from '../../../base/files/resolveUnpackedResourcePath.ts'
import type { Variables } from '../../../base/processes/processes.ts'

/** Finds the script runtime for the agent program, where that is a script, and for its tool servers. */
export interface AgentRuntime {
  /**
   * The runtime to start instead of the asked one. For a script of the server's own, ask for the server's own
   * executable: a runtime that lies about may be older.
   */
  resolveAgentRuntimeCommand(requestedCommand?: string): string
  /** Where that runtime finds the script. */
  resolveExecutableScriptPath(scriptPath: string, runtimeCommand: string): string
  /** Makes the desktop application's executable behave as a plain runtime; empty for any other. */
  runtimeSwitchOf(runtimeCommand: string): Record<string, string>
}

interface Executable {
  path: string
  /** The server runs in the desktop application itself. */
  isDesktopApplication: boolean
}

const BARE_RUNTIME = 'node'
const RUN_AS_RUNTIME = 'ELECTRON_RUN_AS_NODE'

const ownExecutable = (): Executable => ({
  path: process.execPath,
  isDesktopApplication: 'electron' in process.versions,
})

export function createAgentRuntime(variables: Variables, own: Executable = ownExecutable()): AgentRuntime {
  return {
    resolveAgentRuntimeCommand(requested = BARE_RUNTIME) {
      const isBare = requested === BARE_RUNTIME
      const candidates = [
        isBare || requested === own.path ? undefined : resolveUnpackedResourcePath(requested),
        ...(isBare || own.isDesktopApplication
          ? [
              ...[variables.KAVRO_NODE_PATH, variables.CLAUDE_CODE_NODE_PATH, variables.ORIGINAL_NODE_PATH],
              ...['/opt/homebrew/bin/node', '/usr/local/bin/node', '/usr/bin/node', BARE_RUNTIME],
            ]
          : []),
        own.path,
      ]
      const usable = (command: string) => !/[\\/]/.test(command) || existsSync(command)
      return candidates.map((each) => each?.trim()).find((each) => each && usable(each)) || own.path
    },

    resolveExecutableScriptPath(script, runtimeCommand) {
      const unpacked = resolveUnpackedResourcePath(script)
      return runtimeCommand !== own.path && existsSync(unpacked) ? unpacked : script
    },

    runtimeSwitchOf(runtimeCommand) {
      const value = variables[RUN_AS_RUNTIME]
      return runtimeCommand === own.path && value ? { [RUN_AS_RUNTIME]: value } : {}
    },
  }
}
