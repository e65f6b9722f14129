/*
 * Walks through the skill folders of workspaces and users and has each copy compared with its
 * source in the pool, and renewed if it differs. One pass shares its fingerprints among all
 * folders. If a copy fails, or a workspace's sub-agents can't be brought into step, a later pass
 * is asked for, and that one covers everything, even if this one was for a single workspace.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { createRetry } from '../../../base/async/createRetry.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import type { PersonalSkills } from '../pool/personalSkills.ts'
import type { SkillMounts } from '../workspace/mounts.ts'
import { refreshManagedSkillCopy, resolveManagedCopySourceFingerprint } from './managedCopies.ts'
import type { WorkspacesNeeds } from './workspaceCopies.ts'

/**
 * Finds the copies that have missed an update. Whoever brings one to the pool renews them at once, unless a kill or a
 * full disk cuts that off, or their workspace is away.
 */
export interface OutdatedCopies {
  /** Everywhere, or in one workspace that is back. Never fails: what can't be renewed now is tried again. */
  renewOutdatedCopies(workspacePath?: string): Promise<void>
  renewLater(): void
}

export function createOutdatedCopies(
  env: Environment,
  needs: WorkspacesNeeds,
  {
    listSkillUsers,
    syncWorkspaceSkillAgents,
  }: Pick<PersonalSkills, 'listSkillUsers'> & Pick<SkillMounts, 'syncWorkspaceSkillAgents'>,
): OutdatedCopies {
  const { log, paths } = env

  // Gives the kinds of outcome that occurred, not their number. One failed copy is logged and
  // doesn't keep the others from their turn; a folder that can't be read counts as empty.
  async function renewIn(folder: string, fingerprintOf: typeof resolveManagedCopySourceFingerprint) {
    const outcomes = new Set<string>()
    for (const name of (await readdir(folder).catch(() => [])).filter(isSkillName)) {
      const source = join(paths.getSystemSkillsDir(), name)
      // A copy outlives its source.
      if (!(await pathExists(join(source, 'SKILL.md')))) continue
      const answer = await refreshManagedSkillCopy(env, join(folder, name), source, { fingerprintOf })
      outcomes.add(answer.outcome)
      if (answer.outcome !== 'failed') continue
      log.warn(`[SkillInstaller] The copy of "${name}" in ${folder} could not be renewed:`, answer.error)
    }
    return outcomes
  }

  async function renewAll(workspacePath?: string): Promise<void> {
    // Keeps promises for one pass only: with 30 workspaces holding the same skill, its files are
    // hashed once for the comparison, while the next pass looks at the source afresh.
    const known = new Map<string, Promise<string | null>>()
    const fingerprintOf = (source: string) => {
      const fingerprint = known.get(source) ?? resolveManagedCopySourceFingerprint(source)
      known.set(source, fingerprint)
      return fingerprint
    }
    const workspaces = workspacePath
      ? [workspacePath]
      : (await needs.catalogue.listProjectsMetadata()).map(({ fullPath }) => fullPath)
    let hasFailed = false
    for (const workspace of workspaces) {
      const outcomes = await renewIn(join(workspace, '.claude', 'skills'), fingerprintOf)
      // Called on a line of its own, because behind ||= it would be left out for every workspace
      // after the first failure.
      const isInStep = syncWorkspaceSkillAgents(workspace, 'refresh')
      hasFailed ||= outcomes.has('failed') || !isInStep
    }
    // Users' own folders belong only to the pass over everything.
    for (const userId of workspacePath ? [] : await listSkillUsers()) {
      const outcomes = await renewIn(paths.getUserClaudeSkillsDir(userId), fingerprintOf)
      hasFailed ||= outcomes.has('failed')
    }
    if (hasFailed) renewLater()
  }

  async function renewOutdatedCopies(workspacePath?: string): Promise<void> {
    // A copy that fails is an outcome, not an exception, so what arrives here comes from
    // elsewhere, such as listing the workspaces.
    await renewAll(workspacePath).catch((error) => {
      log.warn('[SkillInstaller] Outdated copies of skills were not looked for:', messageOf(error))
    })
  }

  // renewAll uses this constant above its declaration; that works because no pass can start before
  // the factory has returned.
  const renewLater = createRetry(env, 'renew the copies of skills', () => renewOutdatedCopies())
  return { renewOutdatedCopies, renewLater }
}
