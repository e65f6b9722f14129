import type { SkillCapability } from '../../../agent/tools/index.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import type { Workspace } from '../../../workspaces/catalogue/index.ts'
import { clipLine } from '../clip.ts'
import { workspaceTitle } from '../reports/workNames.ts'

/** Where facts come from; what can't be read is left out of a card and named there. */
export type FactSource = 'staff' | 'skills' | 'purpose' | 'connectors'

export interface SkillEntry {
  ref: string
  name: string
  displayName: string | null
  description: string | null
}

export interface DatasetEntry {
  ref: string
  id: string
  label: string | null
  /** Whether one of the skills keeps it, or they only read it. */
  role: 'owner' | 'consumer'
  /** The skills by which it is here. */
  via: string[]
}

export interface ConnectorEntry {
  ref: string
  key: string
  name: string
}

export interface StaffEntry {
  ref: string
  employeeId: string
  name: string
  role: string | null
}

/** What a workspace can do, as far as the host knows it. Every `ref` is something that a choice may rest on. */
export interface CapabilityCard {
  /** The folder's name. */
  workspaceId: string
  /** The workspace key. */
  projectName: string
  displayName: string
  purpose: string | null
  skills: SkillEntry[]
  datasets: DatasetEntry[]
  connectors: ConnectorEntry[]
  staff: StaffEntry[]
  /** Never shown to the model. */
  workspacePath: string
  incomplete: FactSource[]
  /** Of the facts alone: as long as they stay, so does what was written about them. */
  factsHash: string
  refs: readonly string[]
}

export interface CardFacts {
  project: Pick<Workspace, 'id' | 'name' | 'displayName' | 'fullPath' | 'description'>
  placeNote: string | null
  /** The workspace's own first. */
  skills: readonly Pick<
    SkillCapability,
    'name' | 'displayName' | 'description' | 'missing' | 'datasetDeclarations' | 'datasetUsage'
  >[]
  connectors: readonly { key: string; name: string }[]
  staff: readonly { employeeId: string; name: string; role: string | null }[]
  datasetLabels: ReadonlyMap<string, string>
  incomplete: readonly FactSource[]
}

export const NAME_CHARS = 40
const PURPOSE_DESCRIPTION_CHARS = 200
const PURPOSE_NOTE_CHARS = 117
export const SKILL_DESCRIPTION_CHARS = 80

/** The same facts make the same card, in whatever order they were found. */
export function buildCapabilityCard(facts: CardFacts): CapabilityCard {
  const { project } = facts
  const purpose = [
    clipLine(project.description, PURPOSE_DESCRIPTION_CHARS),
    clipLine(facts.placeNote, PURPOSE_NOTE_CHARS),
  ]
  const known = {
    workspaceId: project.id,
    projectName: project.name,
    displayName: clipLine(workspaceTitle(project), NAME_CHARS),
    purpose: purpose.filter(Boolean).join(' / ') || null,
    skills: skillsOf(facts),
    datasets: datasetsOf(facts),
    connectors: byKey(facts.connectors, ({ key }) => key).map(({ key, name }) => ({
      ref: `connector:${key}`,
      key,
      name: clipLine(name || key, NAME_CHARS),
    })),
    staff: byKey(facts.staff, ({ employeeId }) => employeeId).map(({ employeeId, name, role }) => ({
      ref: `staff:${employeeId}`,
      employeeId,
      name: clipLine(name, NAME_CHARS),
      role: clipLine(role, NAME_CHARS) || null,
    })),
  }
  const entries = [...known.skills, ...known.datasets, ...known.connectors, ...known.staff]
  return {
    ...known,
    workspacePath: project.fullPath,
    incomplete: [...new Set(facts.incomplete)].sort(),
    factsHash: contentHash(known),
    refs: entries.map(({ ref }) => ref),
  }
}

function presentSkills({ skills }: Pick<CardFacts, 'skills'>) {
  const first = new Map<string, CardFacts['skills'][number]>()
  for (const skill of skills) {
    if (skill.name && !skill.missing && !first.has(skill.name)) first.set(skill.name, skill)
  }
  return [...first.values()]
}

const skillsOf = (facts: CardFacts): SkillEntry[] =>
  byKey(presentSkills(facts), ({ name }) => name).map(({ name, displayName, description }) => ({
    ref: `skill:${name}`,
    name,
    displayName: displayName && displayName !== name ? clipLine(displayName, NAME_CHARS) : null,
    description: clipLine(description, SKILL_DESCRIPTION_CHARS) || null,
  }))

function datasetsOf(facts: CardFacts): DatasetEntry[] {
  const found = new Map<string, { label?: string; isOwned: boolean; via: Set<string> }>()
  const add = (id: string, skill: string, declared?: string) => {
    const entry = found.get(id) ?? { isOwned: false, via: new Set() }
    found.set(id, entry)
    entry.via.add(skill)
    if (declared === undefined) return
    entry.isOwned = true
    entry.label ??= declared
  }
  for (const { name, datasetDeclarations, datasetUsage } of presentSkills(facts)) {
    for (const { id, label } of datasetDeclarations) add(id, name, label)
    for (const id of datasetUsage) add(id, name)
  }
  return byKey([...found], ([id]) => id).map(([id, { label, isOwned, via }]) => ({
    ref: `dataset:${id}`,
    id,
    label: clipLine(label || facts.datasetLabels.get(id), NAME_CHARS) || null,
    role: isOwned ? 'owner' : 'consumer',
    via: [...via].sort(),
  }))
}

/** In plain order; of several with one key the last. */
function byKey<Item>(items: readonly Item[], keyOf: (item: Item) => string): Item[] {
  const last = new Map(items.map((item) => [keyOf(item), item]))
  return [...last.keys()].sort().map((key) => last.get(key)!)
}
