import type { Playbooks } from '../../playbooks/index.ts'
import { type PlaybookCounts, summarizePlaybook } from '../../playbooks/manifest/summary.ts'

export interface VoyagePlaybooksNeeds {
  playbooks: Pick<
    Playbooks,
    'buildPlaybook' | 'listPlaybooks' | 'loadPlaybook' | 'loadPlaybookState' | 'planPlaybook'
  >
  cloud: {
    /** What the organisation has declared for this member and isn't here yet. */
    pendingDeclaredPlaybooks(): Promise<{ id: string; name: string }[]>
  }
}

/** The one playbook with which the first voyage begins: what the organisation gives, unless there are several. */
export interface SuggestedPlaybook {
  id: string
  name: string
  summary: string
  counts: PlaybookCounts
  hasFirstTasks: boolean
}

export async function resolveSuggestedPlaybook({
  playbooks,
}: {
  playbooks: Pick<Playbooks, 'listPlaybooks'>
}): Promise<SuggestedPlaybook | null> {
  const given = (await playbooks.listPlaybooks()).filter(
    ({ source, valid, shadowedBy }) => source === 'cloud' && valid && !shadowedBy,
  )
  const [playbook, ...others] = given.map(summarizePlaybook)
  if (!playbook?.valid || others.length > 0) return null
  const { id, name, tagline, counts, teaching } = playbook
  const hasFirstTasks = (teaching?.firstTasks.length ?? 0) > 0
  return { id, name, summary: tagline ?? '', counts, hasFirstTasks }
}
