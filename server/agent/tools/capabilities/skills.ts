import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import type { Skills as SkillStore } from '../../../office/skills/index.ts'
import type { Artifacts, SkillArtifactContract } from '../../../records/artifacts/index.ts'
import type { DatasetDeclaration, Datasets } from '../../../records/datasets/index.ts'
import type { CapabilityScope } from './databaseConnectors.ts'

type Frontmatter = Readonly<Record<string, unknown>>

/** The employee who works in the session, with the skills that go where the employee goes. */
interface SkillBearer {
  employeeId: string
  name?: string | null
  skills?: readonly string[]
}

/** A skill that the user picked for this message, from wherever it is installed. */
export interface InvokedSkill {
  name: string
  baseDir: string
}

export interface SkillHolders {
  employee?: SkillBearer | null
  invokedSkills?: readonly InvokedSkill[]
}

/** What a skill states about its runs, in its front matter. */
interface SkillDeclarations {
  artifactContract?: SkillArtifactContract
  effort?: string
  deliveryContracts?: readonly object[]
  /** What is wrong with declarations that therefore don't count. */
  declarationErrors?: readonly string[]
  requiresLedger: boolean
  ledgerFactTypes: readonly object[]
  datasetDeclarations: readonly DatasetDeclaration[]
  datasetUsage: readonly string[]
}

export interface SkillCapability extends SkillDeclarations {
  name: string
  displayName: string
  description: string
  /** Whose copy is in force: the workspace's own, the pool's, the employee's, or one for this message. */
  scope: 'workspace' | 'global' | 'employee' | 'invocation'
  source: 'workspace-mount' | 'employee-backpack' | 'skill-mention'
  grantedTo: { employeeId: string; name: string | null } | null
  /** The skill was mounted or granted, but its files are gone. */
  missing: boolean
  /** The workspace has a copy of its own, which hides the employee's. */
  shadowedBy?: 'workspace'
}

/** The skills that the organisation provides and nobody here has taken up. */
export interface OrgToolbox {
  names: string[]
  /** Where their folders lie. */
  folder: string
}

interface Skills {
  capabilities: SkillCapability[]
  orgToolbox: OrgToolbox | null
}

export interface SkillNeeds {
  skills: Pick<
    SkillStore,
    | 'readMountedSkillNamesSync'
    | 'scanDirectory'
    | 'parseSkillMd'
    | 'readCloudBadge'
    | 'validateSkillEffort'
    | 'validateSkillDelivery'
  >
  datasets: Pick<
    Datasets,
    | 'readSkillLedgerRequirement'
    | 'readSkillLedgerFactTypes'
    | 'readSkillDatasetDeclarations'
    | 'readSkillDatasetUsage'
  >
  artifacts: Pick<Artifacts, 'normalizeSkillArtifactContract'>
}

/** Every skill that is at hand, and what else the organisation has to offer. */
export function findSkills(
  env: Environment,
  needs: SkillNeeds,
  scope: Pick<CapabilityScope, 'workspacePath'>,
  holders: SkillHolders,
): Skills {
  const capabilities = listSkillCapabilities(env, needs, scope, holders)
  const known = new Set(capabilities.map(({ name }) => name))
  const pool = env.paths.getSystemSkillsDir()
  const untaken = needs.skills
    .scanDirectory(pool)
    .filter(
      (name) =>
        isSkillName(name) && !known.has(name) && needs.skills.readCloudBadge(join(pool, name)) !== null,
    )
    .sort()
  return { capabilities, orgToolbox: untaken.length > 0 ? { names: untaken, folder: pool } : null }
}

/** Each once: what the workspace mounted, what the employee brings, what was picked. */
export function listSkillCapabilities(
  env: Environment,
  needs: SkillNeeds,
  { workspacePath }: Pick<CapabilityScope, 'workspacePath'>,
  { employee, invokedSkills = [] }: SkillHolders,
): SkillCapability[] {
  const pool = env.paths.getSystemSkillsDir()
  const register = workspacePath ? needs.skills.readMountedSkillNamesSync(workspacePath).names : []
  const mounted = [...register].filter(isSkillName)
  const granted = new Set(employee?.skills?.filter(isSkillName))
  const grantedTo = employee ? { employeeId: employee.employeeId, name: employee.name || null } : null
  const read = (folder: string) => needs.skills.parseSkillMd(folder)?.frontmatter ?? null
  const found = new Map<string, SkillCapability>()

  for (const name of mounted) {
    const own = workspacePath && read(join(workspacePath, '.claude', 'skills', name))
    const frontmatter = own || read(join(pool, name))
    found.set(name, {
      ...describe(needs, name, frontmatter, 'workspace-mount'),
      scope: !own && frontmatter ? 'global' : 'workspace',
      grantedTo: granted.has(name) ? grantedTo : null,
      ...(granted.has(name) && { shadowedBy: 'workspace' }),
    })
  }
  for (const name of granted) {
    if (found.has(name)) continue
    const frontmatter = read(join(pool, name))
    found.set(name, {
      ...describe(needs, name, frontmatter, 'employee-backpack'),
      scope: 'employee',
      grantedTo,
    })
  }
  for (const { name, baseDir } of invokedSkills) {
    if (found.has(name)) continue
    found.set(name, {
      ...describe(needs, name, read(baseDir), 'skill-mention'),
      scope: 'invocation',
      grantedTo: null,
    })
  }
  return [...found.values()]
}

function describe(
  needs: SkillNeeds,
  name: string,
  frontmatter: Frontmatter | null,
  source: SkillCapability['source'],
): Omit<SkillCapability, 'scope' | 'grantedTo'> {
  const front = frontmatter ?? {}
  const title = [front.displayName, front.display_name, front.title].find((text) => onOneLine(text) !== '')
  return {
    name,
    displayName: onOneLine(title) || name,
    description: onOneLine(front.description),
    source,
    missing: frontmatter === null,
    ...declarationsOf(needs, name, front, source),
  }
}

function declarationsOf(
  needs: SkillNeeds,
  skillName: string,
  frontmatter: Frontmatter,
  source: string,
): SkillDeclarations {
  const { skills, datasets, artifacts } = needs
  const artifactContract = artifacts.normalizeSkillArtifactContract(frontmatter, { skillName, source })
  const effort = skills.validateSkillEffort(frontmatter)
  const delivery = skills.validateSkillDelivery(frontmatter)
  const declarationErrors = [...effort.errors, ...delivery.errors]
  return {
    ...(artifactContract && { artifactContract }),
    ...(effort.effort && { effort: effort.effort }),
    ...(delivery.contracts.length > 0 && { deliveryContracts: delivery.contracts }),
    ...(declarationErrors.length > 0 && { declarationErrors }),
    requiresLedger: datasets.readSkillLedgerRequirement(frontmatter),
    ledgerFactTypes: datasets.readSkillLedgerFactTypes(frontmatter),
    datasetDeclarations: datasets.readSkillDatasetDeclarations(frontmatter),
    datasetUsage: datasets.readSkillDatasetUsage(frontmatter),
  }
}

/** One line, whatever the author wrote: it may become a line of a prompt. */
function onOneLine(value: unknown): string {
  return typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : ''
}
