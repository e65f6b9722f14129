import { copyFile, mkdir, readdir, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { whyNotAttachable } from '../../../base/files/forbiddenAttachments.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { CLOUD_MANIFEST_FILE, OS_JUNK_FILES } from '../../../base/files/systemPaths.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import { isManagedCopy } from '../../skills/copies/markers.ts'
import type { Skills } from '../../skills/index.ts'
import type { SkillReference } from '../manifest/manifest.ts'
import { isOutsideRelease } from '../release/directoryHash.ts'

export interface CarriedSkillsNeeds {
  skills: Pick<Skills, 'getGlobalSkillInfo'>
}

/** By whom a skill is used: a workspace, or one of its employees. */
interface Holder {
  axis: 'workspace' | 'employee'
  owner: string | null
}

export interface BundledSkill extends Holder {
  name: string
  sourceDir: string
}

export interface LeftSkill extends Holder {
  name: string
  reason: 'cloud' | 'missing'
  detail: string
}

/** What becomes of a skill: it is copied into the playbook, it is expected to be there, or nobody has it. */
export interface SkillCarry {
  reference?: SkillReference
  bundled?: BundledSkill
  poolDependency?: LeftSkill
  gap?: LeftSkill
}

export type ResolveSkillCarry = (
  name: string,
  holder: Holder & { origin?: string; workspacePath?: string },
) => Promise<SkillCarry>

export function createResolveSkillCarry(
  { paths }: Pick<Environment, 'paths'>,
  needs: CarriedSkillsNeeds,
): ResolveSkillCarry {
  /**
   * What came with a playbook, or was written there, is in the workspace alone, and has been worked on there. So is a copy
   * that has outlived its source, unless that was the organisation's.
   */
  async function findOwnCopy(
    name: string,
    workspacePath: string | undefined,
    isPooled: boolean,
  ): Promise<string | null> {
    if (!workspacePath) return null
    const folder = join(workspacePath, '.claude', 'skills', name)
    if (!(await pathExists(join(folder, 'SKILL.md')))) return null
    const isOfOthers = isPooled || (await pathExists(join(folder, CLOUD_MANIFEST_FILE)))
    if (isOfOthers && (await isManagedCopy(folder))) return null
    const [root, real] = await Promise.all([workspacePath, folder].map((each) => realpath(each)))
    return isPathInside(root!, real!) ? folder : null
  }

  return async (name, { axis, owner, origin = 'local', workspacePath }) => {
    const holder = { name, axis, owner }
    const pooled = isSkillName(name) ? needs.skills.getGlobalSkillInfo(name) : { exists: false as const }
    if (isSkillName(name) && (origin === 'cloud' || (pooled.exists && pooled.managedBy === 'cloud'))) {
      const detail = '企业下发技能，目标实例经自己的 entitlements 获取'
      return {
        reference: { name, source: 'pool' },
        poolDependency: { ...holder, reason: 'cloud', detail },
      }
    }
    const own = isSkillName(name) ? await findOwnCopy(name, workspacePath, pooled.exists) : null
    if (!own && !pooled.exists) {
      return { gap: { ...holder, reason: 'missing', detail: '全局技能池中没有实体，本次不携带' } }
    }
    const sourceDir = own ?? join(paths.getSystemSkillsDir(), name)
    return { reference: { name, source: 'bundled' }, bundled: { ...holder, sourceDir } }
  }
}

const LEFT_OUT = new Set([...OS_JUNK_FILES, 'node_modules', '__pycache__', '.venv'])

/**
 * The files of a skill that may travel, by their paths in it, and those that hold keys, perhaps. Links stay behind,
 * since they lead to something else there.
 */
export async function listSkillFiles(
  folder: string,
  way = '',
): Promise<{ files: string[]; withheld: string[] }> {
  const found = { files: [] as string[], withheld: [] as string[] }
  const entries = await readdir(join(folder, way), { withFileTypes: true })
  for (const entry of entries.sort((one, other) => (one.name < other.name ? -1 : 1))) {
    if (isOutsideRelease(entry.name) || LEFT_OUT.has(entry.name)) continue
    const path = way ? `${way}/${entry.name}` : entry.name
    if (whyNotAttachable(path)) found.withheld.push(path)
    else if (entry.isFile()) found.files.push(path)
    else if (entry.isDirectory()) {
      const below = await listSkillFiles(folder, path)
      found.files.push(...below.files)
      found.withheld.push(...below.withheld)
    }
  }
  return found
}

export async function copySkill(from: string, to: string): Promise<void> {
  const source = await realpath(from)
  for (const path of (await listSkillFiles(source)).files) {
    await mkdir(join(to, path, '..'), { recursive: true })
    await copyFile(join(source, path), join(to, path))
  }
}
