import { join } from 'node:path'
import { recordOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { readSmallFileSync } from '../../../base/files/readSmallFile.ts'
import { loadYaml, type Mapping, parseYamlMapping, scalarText } from '../frontmatter/yaml.ts'
import { leadsToSecrets } from '../registry/leadsToSecrets.ts'

/** What a workspace has settled about its skills. People edit the file, and keys that nobody here knows stay in it. */
export interface SkillConfig extends Mapping {
  skills: Mapping & {
    /** The register: these names belong to the mounts of the workspace, and to no employee's backpack. */
    mounted: unknown
    auto_mount: Mapping
    excluded: unknown
    /** Folders of the user's own that were unmounted: they stay, and no start mounts them again. */
    unmounted?: unknown
  }
  injection: Mapping
}

/** The file in which each workspace keeps them. */
export interface SkillConfigs {
  /** With what is usual where the file says nothing. Fails when it is there and can't be read. */
  getWorkspaceConfig(workspacePath: string): Promise<SkillConfig>
  /** Writes everything as given. */
  saveConfig(workspacePath: string, config: Mapping): Promise<void>
  /** Runs a change when no other one is under way. Whatever is saved before it ends or fails, stays saved. */
  changeConfig<T>(
    workspacePath: string,
    change: (config: SkillConfig, save: (skills: Mapping, more?: Mapping) => Promise<void>) => Promise<T>,
  ): Promise<T>
  /** The names that belong to the mounts of a workspace: at any moment, without waiting for anybody. */
  readMountedSkillNamesSync(workspacePath: string | null): {
    names: Set<string>
    unmounted: Set<string>
    /** False when the file can't be read, and nobody knows which skills belong to it. */
    ok: boolean
  }
}

const configPath = (workspacePath: string) => join(workspacePath, '.claude', 'workspace-skills.yaml')
/** Only counts while the newer file is missing, and is never changed. */
const legacyPath = (workspacePath: string) => join(workspacePath, '.agent', 'workspace.yaml')

export function createSkillConfigs(env: Environment): SkillConfigs {
  const { log, stateFiles } = env

  /** Null without a file. */
  function readMapping(workspacePath: string, pathIn: (workspacePath: string) => string): Mapping | null {
    const path = pathIn(workspacePath)
    let text: string
    try {
      text = readSmallFileSync(path)
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return null
      throw error
    }
    const isSecret = leadsToSecrets(env, workspacePath, path)
    const mapping = isSecret ? null : parseYamlMapping(text)
    if (mapping) return mapping
    const fault = isSecret ? 'is a link to what belongs to the system' : 'holds no mapping'
    throw new AppError('SKILL_CONFIG_DAMAGED', `${path} ${fault}`)
  }

  function load(workspacePath: string): { config: SkillConfig; isOld: boolean } {
    const present = readMapping(workspacePath, configPath)
    if (present) return { config: withDefaults(present), isOld: false }
    try {
      const old = readMapping(workspacePath, legacyPath)
      return { config: withDefaults(old ?? {}), isOld: old !== null }
    } catch (error) {
      log.warn('[WorkspaceSkillManager] Failed to migrate legacy workspace.yaml:', messageOf(error))
      return { config: withDefaults({}), isOld: false }
    }
  }

  async function write(workspacePath: string, config: Mapping): Promise<void> {
    const style = { indent: 2, lineWidth: 120, aliasDuplicateObjects: false }
    const text = loadYaml().stringify(config, style)
    // What couldn't be read again isn't written.
    parseYamlMapping(text)
    await writeFileAtomic(configPath(workspacePath), text)
  }

  const changeConfig: SkillConfigs['changeConfig'] = (workspacePath, change) =>
    stateFiles.inTurn(configPath(workspacePath), async () => {
      const { config } = load(workspacePath)
      return change(config, (skills, more) =>
        write(workspacePath, { ...config, ...more, skills: { ...config.skills, ...skills } }),
      )
    })

  return {
    changeConfig,
    saveConfig: (workspacePath, config) =>
      stateFiles.inTurn(configPath(workspacePath), () => write(workspacePath, config)),

    async getWorkspaceConfig(workspacePath) {
      const { config, isOld } = load(workspacePath)
      if (!isOld) return config
      try {
        await changeConfig(workspacePath, (_, save) => save({}))
      } catch (error) {
        log.warn('[WorkspaceSkillManager] Failed to migrate legacy workspace.yaml:', messageOf(error))
      }
      return config
    },

    readMountedSkillNamesSync(workspacePath) {
      const answer = ({ mounted, unmounted }: Mapping, ok: boolean) => ({
        names: new Set(namesOf(mounted)),
        unmounted: new Set(namesOf(unmounted)),
        ok,
      })
      if (!workspacePath) return answer({}, true)
      try {
        const file = readMapping(workspacePath, configPath) ?? readMapping(workspacePath, legacyPath)
        return answer(recordOf(file?.skills), true)
      } catch (error) {
        log.warn('[WorkspaceSkillMounts] 挂载册读取失败:', workspacePath, messageOf(error))
        return answer({}, false)
      }
    },
  }
}

export function namesOf(value: unknown): string[] {
  const names: unknown[] = Array.isArray(value) ? value : []
  return names.map(scalarText).filter((name) => name !== '')
}

function withDefaults(file: Mapping): SkillConfig {
  const skills = recordOf(file.skills)
  return {
    workspace: { name: '', type: 'custom' },
    ...file,
    skills: {
      mounted: [],
      excluded: [],
      ...skills,
      auto_mount: { enabled: true, rules: [], ...recordOf(skills.auto_mount) },
    },
    injection: { mode: 'index', max_skills: 5, auto_load_on_mention: true, ...recordOf(file.injection) },
  }
}
