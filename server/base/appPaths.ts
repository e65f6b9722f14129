import { createHash } from 'node:crypto'
import { accessSync, constants, mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Variables } from './processes/processes.ts'

/**
 * Where everything lies on disk, derived from the workspace root. Beside it only `files/openPlaces.ts` spells this layout,
 * and `workspaces/place`, which works on other roots, too.
 * The root is read from the environment at every call, so that a change takes effect at once.
 */
export type AppPaths = ReturnType<typeof createAppPaths>

const HASH_DIGITS = 12
const SEGMENT_LIMIT = 120

export function createAppPaths(variables: Variables) {
  const root = () => resolve(variables.WORKSPACE_PATH || './workspace')
  const data = () => join(root(), '.sorvane')
  const system = () => join(root(), '.system')
  const mivo = () => join(root(), 'mivo')
  const localPlaybooks = () => resolve(variables.MIVO_PLAYBOOKS_DIR || join(mivo(), 'playbooks'))
  const userData = (userId?: string) => join(system(), 'users', sanitizeSystemPathSegment(userId))
  const claudeHome = (userId?: string) => join(userData(userId), 'claude-home')
  const claude = (userId?: string) => join(claudeHome(userId), '.claude')

  const paths = {
    /** The workspace root. Workspaces are its first-level folders; the hidden ones are the system's own. */
    getAppHomeDir: root,
    /** Databases, the workspace configuration and key files. */
    getSorvaneDir: data,
    getSkillLogsDir: () => join(data(), 'skill-logs'),
    getSystemDir: system,
    getSystemSkillsDir: () => join(system(), 'skills'),
    /** The earlier skill pool: only read and migrated. */
    getAgentSkillsDir: () => join(root(), '.agent', 'skills'),
    getSystemMcpServersDir: () => join(system(), 'mcp-servers'),
    getSystemPluginsDir: () => join(system(), 'plugins'),
    getSystemEmailDir: () => join(system(), 'email'),
    /** Which workspaces are archived, and what has to be known to bring them back. */
    getWorkspaceLifecycleDir: () => join(system(), 'workspace-lifecycle'),
    getSystemProjectsDir: () => join(system(), 'projects'),
    /** The system's state of one workspace: snapshots, git folders, media, deliveries. */
    getProjectStateDir: (key: string) => join(system(), 'projects', projectStateSegment(key)),
    getSystemCacheDir: () => join(system(), 'cache'),
    /** What of the settings of the workspaces' folders agents may see. */
    getAgentConfigsDir: () => join(system(), 'cache', 'agent-config'),
    getSystemDataDir: () => join(system(), 'data'),
    getSystemOnboardingDir: () => join(system(), 'onboarding'),
    getCacheDir: () => join(root(), '.cache'),

    getUserDataDir: userData,
    /** The home folder given to that user's agent processes. */
    getUserClaudeHomeDir: claudeHome,
    getUserClaudeDir: claude,
    /** Transcripts, one folder a workspace key. */
    getUserClaudeProjectsDir: (userId?: string) => join(claude(userId), 'projects'),
    getUserClaudeAgentsDir: (userId?: string) => join(claude(userId), 'agents'),
    getUserClaudeSkillsDir: (userId?: string) => join(claude(userId), 'skills'),
    getUserClaudeConfigPath: (userId?: string) => join(claudeHome(userId), '.claude.json'),
    /** Where an older installation kept the workspace configuration; only read. */
    getClaudeDir: () => join(root(), '.claude'),

    /** The assistant's own workspace, which also holds its control plane. */
    getMivoDir: mivo,
    getMivoRegistryPath: () => join(mivo(), 'registry.json'),
    getMivoEmployeesDir: () => join(mivo(), 'employees'),
    getMivoSnapshotsDir: () => join(mivo(), 'snapshots'),
    getMivoAcademyDir: () => join(mivo(), 'academy'),
    getMivoCloudDir: () => join(mivo(), 'cloud-repo'),
    getMivoSkillsRepoDir: () => join(mivo(), 'skills-repo'),
    getMivoAuditLogPath: () => join(mivo(), 'audit', 'audit.jsonl'),
    /** Playbooks that were written here, and what each has made of the installation. */
    getLocalPlaybooksDir: localPlaybooks,
    getLocalPlaybooksStateDir: () => join(localPlaybooks(), 'state'),
    /** What unfinished updates of playbooks have replaced, and would have to give back. No agent gets there. */
    getReplacedSkillsDir: () => join(system(), 'data', 'playbook-updates'),
    /** Those that the organisation provides. */
    getCloudPlaybooksDir: () =>
      resolve(variables.MIVO_CLOUD_PLAYBOOKS_DIR || join(mivo(), 'playbooks-cloud')),
    getMivoSkillsDir: () => join(mivo(), 'skills'),
    getMivoRuntimeSkillsDir: () => join(mivo(), '.claude', 'skills'),
    getMivoTemplatesDir: () => join(mivo(), 'templates'),
    getClaudeAgentsDir: () => join(mivo(), '.claude', 'agents'),
  }

  return {
    ...paths,

    /** Creates the fixed folders and fails at once when the root can't be written. */
    ensureAppHomeStructure(): void {
      const folders = [
        ...[root(), data(), system(), paths.getSystemCacheDir(), paths.getSystemSkillsDir()],
        ...[paths.getSystemMcpServersDir(), paths.getSystemEmailDir(), paths.getSystemDataDir()],
        ...[paths.getSystemOnboardingDir(), paths.getSystemProjectsDir(), paths.getSkillLogsDir(), mivo()],
        ...[paths.getMivoSkillsRepoDir(), paths.getMivoSkillsDir(), paths.getMivoRuntimeSkillsDir()],
        ...[paths.getMivoTemplatesDir(), paths.getMivoSnapshotsDir(), paths.getMivoEmployeesDir()],
        ...[paths.getMivoAcademyDir(), join(mivo(), 'audit')],
      ]
      for (const folder of folders) mkdirSync(folder, { recursive: true })
      for (const folder of [root(), data(), system()]) accessSync(folder, constants.W_OK)
    },

    /** Creates the runtime folders of one user, before that user's agent is used. */
    ensureUserClaudeHomeStructure(userId?: string): void {
      const folders = [
        ...[userData(userId), claudeHome(userId), claude(userId), paths.getUserClaudeProjectsDir(userId)],
        ...[paths.getUserClaudeAgentsDir(userId), paths.getUserClaudeSkillsDir(userId)],
      ]
      for (const folder of folders) mkdirSync(folder, { recursive: true })
      for (const folder of folders.slice(0, 3)) accessSync(folder, constants.W_OK)
    },
  }
}

/** A folder name for a user id or a workspace key. Applying it twice changes nothing. */
export function sanitizeSystemPathSegment(value?: string | null): string {
  const raw = String(value ?? '').trim() || 'default'
  const safe =
    raw
      .replace(/[^A-Za-z0-9_.-]/g, '_')
      .replace(/_+/g, '_')
      .replace(/^_|_$/g, '') || 'default'
  if (safe.length > SEGMENT_LIMIT) return withDigest(safe, raw)
  // Only dots would name the folder itself or its parent.
  return /^\.+$/.test(safe) ? safe.replaceAll('.', '-') : safe
}

/**
 * Keys that differ only in replaced characters share a sanitised name, and one workspace's rollback must
 * never reach the files of another: the digest keeps them apart.
 */
function projectStateSegment(key: string): string {
  const segment = sanitizeSystemPathSegment(key)
  return segment === key ? segment : withDigest(segment, key)
}

function withDigest(name: string, raw: string): string {
  const digits = createHash('sha1').update(raw, 'utf8').digest('hex').slice(0, HASH_DIGITS)
  return `${name.slice(0, SEGMENT_LIMIT - HASH_DIGITS - 1)}-${digits}`
}
