import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { recordOf } from '../../../base/jsonValues.ts'
import type { Log } from '../../../base/log.ts'
import { type Mapping, parseYamlMapping, scalarText } from '../frontmatter/yaml.ts'

const DEFAULT_MAX_SKILLS = 5

/** The skills of a workspace, as its own file says. */
export interface MountRegister {
  mounted: Set<string>
  /** Those of the mounted that count, in their order. */
  effective: string[]
  injection: {
    /** How they are put before the agent: "index", "full" or "none". */
    mode: string
    maxSkills: number
  }
}

/** `ok` false: the file can't be read, and nobody knows which skills belong to it. */
export type ReadMountedSkillNames = (workspacePath: string | null) => { names: Set<string>; ok: boolean }

/** Fails when the file is there and can't be read; a workspace without one has mounted nothing. */
export function readMountRegister(workspacePath: string): MountRegister {
  const { skills, injection } = readRegisterFile(workspacePath)
  const mounted = namesOf(recordOf(skills).mounted)
  const excluded = namesOf(recordOf(skills).excluded)
  const { mode, max_skills: most } = recordOf(injection)
  const maxSkills = typeof most === 'number' ? Math.max(most, 0) : DEFAULT_MAX_SKILLS
  return {
    mounted,
    effective: [...mounted.difference(excluded)].slice(0, maxSkills),
    injection: { mode: scalarText(mode) || 'index', maxSkills },
  }
}

export function createReadMountedSkillNames(log: Log): ReadMountedSkillNames {
  return (workspacePath) => {
    try {
      return { names: workspacePath ? readMountRegister(workspacePath).mounted : new Set(), ok: true }
    } catch (error) {
      log.warn('[WorkspaceSkillMounts] 挂载册读取失败:', workspacePath, messageOf(error))
      return { names: new Set(), ok: false }
    }
  }
}

/** The older place only counts while the newer file is missing. */
function readRegisterFile(workspacePath: string): Mapping {
  for (const path of [
    join(workspacePath, '.claude', 'workspace-skills.yaml'),
    join(workspacePath, '.agent', 'workspace.yaml'),
  ]) {
    try {
      return recordOf(parseYamlMapping(readFileSync(path, 'utf8')))
    } catch (error) {
      if (codeOf(error) !== 'ENOENT') throw error
    }
  }
  return {}
}

function namesOf(value: unknown): Set<string> {
  const names: unknown[] = Array.isArray(value) ? value : []
  return new Set(names.map(scalarText).filter((name) => name !== ''))
}
