/*
 * Records an applied release in the playbook's state and then writes a marker into its workspaces.
 * The state comes first: the loop goes through the workspaces that `changeState` returns, and no
 * marker is written if that call fails.
 */
import type { Environment } from '../../../base/environment.ts'
import { buildPlaybookHandoff } from '../building/handoff.ts'
import type { PlaybookStates } from '../state/playbookStates.ts'
import type { WorkspaceMarkers } from '../state/workspaceMarkers.ts'
import type { AppliedJournal } from './journalStates.ts'

export type CommitApplication = ReturnType<typeof createCommitApplication>

/** What a playbook that is applied whole leaves for everybody else: who teaches there, and which release it is. */
export function createCommitApplication(
  { paths }: Pick<Environment, 'paths'>,
  { states, markers }: { states: PlaybookStates; markers: Pick<WorkspaceMarkers, 'writePlaybookMarker'> },
) {
  return async (journal: AppliedJournal): Promise<void> => {
    const { playbook, appliedSnapshot: current, appliedVersion: version, appliedHash: manifestHash } = journal
    const { id: playbookId, source, cloud } = playbook
    const { workspaces } = await states.changeState(playbookId, (state) => {
      const { teaching } = current
      const skillPoolDirectory = paths.getSystemSkillsDir()
      // Set before the handoff is built, because `buildPlaybookHandoff` is given this same state
      // and so sees the new teaching.
      state.teaching = teaching
      state.handoff = buildPlaybookHandoff({ teaching, state, current, skillPoolDirectory })
      state.iterationBaseline = {
        version,
        manifestHash,
        catalogId: cloud?.catalog_id ?? null,
        ownerCompanyId: cloud?.owner_company_id ?? null,
        appliedAt: new Date().toISOString(),
      }
    })
    for (const [workspaceSlug, { workspacePath, detached }] of Object.entries(workspaces)) {
      // Passes over workspaces that the playbook has let go of and those that the applied snapshot
      // doesn't contain, so they get no marker for this release.
      if (detached || !Object.hasOwn(current.workspaces, workspaceSlug)) continue
      const release = { playbookId, workspaceSlug, version, manifestHash, source }
      await markers.writePlaybookMarker(workspacePath, release)
    }
  }
}
