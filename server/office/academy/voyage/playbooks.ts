/** A task with which somebody can begin, as a playbook describes it. */
export interface FirstTaskDeclaration {
  id: string
  label: string
  pitch?: string | undefined
  /** Who does it; without one, the playbook's spotlight. */
  employee?: string | undefined
  material?: { skill: string; path: string } | undefined
  instruction: string
  improvements: { label: string; directive: string }[]
}

export interface PlaybookManifest {
  meta: { id: string; name: string; tagline?: string | undefined }
  workspaces: { id: string; name: string; displayName?: string | undefined }[]
  employees: { id: string; name: string }[]
  assignments: { employee: string; workspace: string }[]
  teaching?: { spotlight?: string | undefined; firstTasks?: FirstTaskDeclaration[] | undefined } | undefined
}

export interface PlaybookRecord {
  id: string
  source: string
  dir: string
  valid: boolean
  manifest?: PlaybookManifest | undefined
  manifestHash?: string | undefined
  /** Another one of the same id counts in its place. */
  shadowedBy?: string | undefined
}

/** What a playbook has built here, by the names that it uses itself. */
export interface PlaybookState {
  workspaces?: Record<string, { projectName?: string | undefined }> | undefined
  employees?: Record<string, string> | undefined
}

export interface PlaybookPlan {
  id: string
  ready: boolean
  blockers?: string[] | undefined
  steps: { action?: string | undefined }[]
  runtimeState?: PlaybookState | null | undefined
}

interface PlaybookSummary {
  id: string
  name?: string | undefined
  tagline?: string | null | undefined
  counts?: { workspaces: number; employees: number; skills: number } | undefined
  teaching?: { firstTasks: readonly unknown[] } | null | undefined
}

export interface VoyagePlaybooksNeeds {
  playbooks: {
    listPlaybooks(): Promise<PlaybookRecord[]>
    /** Fails for one that isn't there or isn't valid. */
    loadPlaybook(id: string): Promise<PlaybookRecord>
    summarizePlaybook(playbook: PlaybookRecord): PlaybookSummary
    playbookInstantiationService: {
      /** Changes nothing. */
      plan(playbook: PlaybookRecord & { userId: string }): Promise<PlaybookPlan>
      /** Fails when the plan isn't the one that was expected. */
      execute(
        playbook: PlaybookRecord & {
          planId: string
          expectedPlanId: string
          actor: string
          userId: string
          confirmation: 'user_click'
        },
      ): Promise<unknown>
      loadState(id: string): Promise<PlaybookState>
    }
  }
  cloud: {
    /** What the organisation has declared for this member and isn't here yet. */
    pendingDeclaredPlaybooks(): { id: string; name: string }[]
  }
}

/** The one playbook with which the first voyage begins: what the organisation gives, unless there are several. */
export interface SuggestedPlaybook {
  id: string
  name: string
  summary: string
  counts: { workspaces: number; employees: number; skills: number }
  hasFirstTasks: boolean
}

export async function resolveSuggestedPlaybook({
  playbooks,
}: Pick<VoyagePlaybooksNeeds, 'playbooks'>): Promise<SuggestedPlaybook | null> {
  const given = (await playbooks.listPlaybooks()).filter(
    ({ source, valid, shadowedBy }) => source === 'cloud' && valid && !shadowedBy,
  )
  const [playbook, ...others] = given
  if (!playbook || others.length > 0) return null
  const { id, name = id, tagline, counts, teaching } = playbooks.summarizePlaybook(playbook)
  return {
    id,
    name,
    summary: tagline ?? '',
    counts: counts ?? { workspaces: 0, employees: 0, skills: 0 },
    hasFirstTasks: (teaching?.firstTasks.length ?? 0) > 0,
  }
}
