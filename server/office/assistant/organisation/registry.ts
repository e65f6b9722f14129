import { isJsonObject } from '../../../base/data/jsonValues.ts'

export interface EmployeeRecord {
  id: string
  name: string
  /** May be empty. */
  role: string
  status: 'active' | 'retired'
  /** The employee's folder. */
  path: string
  /** Only the employee that older versions hired by themselves has it; it grants nothing any more. */
  isDefault?: true
  /** Of the employee's rules. */
  version: number
  updatedAt: string
}

/** Where an employee works. There is one for each employee and workspace; it is revived, not repeated. */
export interface Assignment {
  employeeId: string
  /** The workspace's key. */
  workspaceId: string
  status: 'active' | 'inactive'
  assignedAt: string
  assignedBy: string
  unassignedAt?: string
}

export interface WorkspaceRecord {
  id: string
  name: string
  path: string
  description: string
  profile: Record<string, unknown>
  capabilities: unknown[]
  owners: unknown[]
  collaborators: unknown[]
  status: string
  createdAt: string
  updatedAt: string
}

/** A skill of the assistant's own, as the list of its drafts shows it. */
export interface SkillRecord {
  name: string
  title: string
  description: string
  version: string
  tags: string[]
  triggers: string[]
  /** The draft's folder. */
  repoPath: string
  /** "published" once it has been in the pool, whatever the draft says now. */
  publishState: 'draft' | 'published'
  createdAt: string
  updatedAt: string
  /** Of the text that was written last. */
  lastHash?: string
  revisionId?: string
  revision?: number
  /** The oldest first. */
  history: { version: string; hash: string; revision?: number; snapshotId?: string; updatedAt: string }[]
  evaluation?: { score: number; issues: string[]; recommendations: string[]; evaluatedAt: string }
  publishedAt?: string
  lastPublishSnapshot?: string | null
  lastRollbackSnapshot?: string
}

/** A helper that the assistant has defined for itself. */
export interface SubagentRecord {
  name: string
  description: string
  skills: string[]
  tools: string[]
  model: string
  /** Its instructions. */
  prompt: string
  /** Its definition, as the agent program reads it. */
  path: string
  createdAt: string
  updatedAt: string
}

/** When a user's mirror was last brought in line. */
export interface MirrorMarks {
  lastSyncAt: string
  lastDirection: string
  strategy: string
}

/** The small organisation of an installation: who is employed in it and works where. */
export interface Registry {
  version: number
  skills: Record<string, SkillRecord>
  agents: Record<string, SubagentRecord>
  employees: Record<string, EmployeeRecord>
  assignments: Assignment[]
  workspaces: Record<string, WorkspaceRecord>
  cloud: Record<string, MirrorMarks>
}

const VERSION = 2

/** Collections of the wrong kind become empty ones; what is in them is taken as it stands. */
export function normalizeRegistry(value: unknown): Registry {
  const { version, assignments, ...collections } = isJsonObject(value) ? value : {}
  const isNewer = typeof version === 'number' && version > VERSION
  const collection = <Item>(name: string) =>
    (isJsonObject(collections[name]) ? collections[name] : {}) as Record<string, Item>
  return {
    // What else a newer release keeps here, it will look for again.
    ...(isNewer && collections),
    version: typeof version === 'number' ? Math.max(VERSION, version) : VERSION,
    skills: collection('skills'),
    agents: collection('agents'),
    employees: collection('employees'),
    assignments: Array.isArray(assignments) ? assignments : [],
    workspaces: collection('workspaces'),
    cloud: collection('cloud'),
  }
}

/** A record by its id, which may come from outside and be the name of something that every object has. */
export function ownEntry<Item>(collection: Record<string, Item>, id: string): Item | undefined {
  return Object.hasOwn(collection, id) ? collection[id] : undefined
}
