/*
 * Mounts skills into a workspace and takes them out again, keeping three things in step: the
 * folders under `.claude/skills`, the register in the workspace's configuration, and the
 * sub-agents. Single mounts and templates both look their skills up first, then pass through
 * `register`, which has `place` prepare each folder, saves the names and only then lets the
 * folders appear. Afterwards `follow` reconciles the sub-agents and activates the connectors of
 * whatever is mounted. Unmounting goes the other way: it changes the register first and removes
 * the folder second, so an interruption leaves a state that the next start can mend.
 */
import { mkdir } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { recordOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import { entryAt, pathExists } from '../../../base/files/pathExists.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import { reconcileWorkspaceSkillAgentsSync } from '../agents/workspaceAgents.ts'
import type {
  ConnectorDependencies,
  ConnectorDependencyActivation,
} from '../connectors/connectorDependencies.ts'
import { managedCopyOf, originOf } from '../copies/managedCopies.ts'
import { EMPLOYEE_PROJECTION_MARKER, isManagedCopy } from '../copies/markers.ts'
import { linkSkill, removeSkillFolder, replaceSkillFolder } from '../copies/replaceSkillFolder.ts'
import { scalarText } from '../frontmatter/yaml.ts'
import type { Skill } from '../registry/skill.ts'
import type { SkillRegistry } from '../registry/skillRegistry.ts'
import { namesOf, type SkillConfig, type SkillConfigs } from './skillConfig.ts'
import { SKILL_TEMPLATES, type SkillTemplate } from './templates.ts'

export interface MountedSkill extends Skill {
  /** Absent when no mounted skill names a connector. */
  connectorDependencies?: ConnectorDependencies
}

/** Which skills a workspace has, for everybody who works there. */
export interface SkillMounts {
  /** Lays the skill where agents find it, with its sub-agents, and enters its name in the workspace's register. */
  mountSkill(workspacePath: string, skillName: unknown, userId?: string): Promise<MountedSkill>
  /** A folder of the user's own stays where it is, and is no longer mounted. */
  unmountSkill(workspacePath: string, skillName: string): Promise<void>
  /** The same for a skill that lies there already, whose coming can't fail any more. */
  ensureWorkspaceSkillMounted(
    workspacePath: string,
    skillName: string,
  ): Promise<{ mounted: true } | { mounted: false; mountError: string }>
  /** Its skills take the place of those in the register; fails when one of them isn't installed. */
  applyTemplate(workspacePath: string, templateName: string, userId?: string): Promise<SkillTemplate>
  /** Makes the sub-agents of the workspace those of its skills; false when some could not be written. */
  syncWorkspaceSkillAgents(workspacePath: string, trigger: string): boolean
}

export function createSkillMounts(
  env: Environment,
  { changeConfig, readMountedSkillNamesSync }: SkillConfigs,
  { getSkill }: Pick<SkillRegistry, 'getSkill'>,
  { activateSkillConnectorDependencies }: ConnectorDependencyActivation,
): SkillMounts {
  // `placeOf` doesn't check the name it joins; callers do that before they touch the path on disk.
  const { log, variables } = env
  const placeOf = (workspacePath: string, name: string) => join(workspacePath, '.claude', 'skills', name)

  /**
   * Enters names once the copies are made, since a full disk keeps them from that, and before anything is placed: a link
   * that nobody claims would pass for one of a backpack, and go.
   */
  async function register(
    workspacePath: string,
    skills: readonly Skill[],
    changes: (config: SkillConfig) => { mounted: unknown[]; workspace?: object },
  ): Promise<string[]> {
    // The placing happens inside the callback, so the configuration that was read, the save and a
    // possible step back belong to one change.
    return changeConfig(workspacePath, async (config, save) => {
      const { mounted, ...more } = changes(config)
      // A name that is mounted now may not stay on the unmounted list, or the next start would
      // treat its copy as left over.
      const unmounted = namesOf(config.skills.unmounted).filter((name) => !mounted.includes(name))
      // Tells the error handler whether the file has been changed yet; before that there is
      // nothing to write back.
      let isEntered = false
      const placed: string[] = []
      // Nests the skills instead of looping over them: each hands the rest to `place` as the step
      // to run before its own folder appears. For [a, b] the order is: prepare a, prepare b, save,
      // put b in place, put a in place. An error while preparing therefore comes before the save.
      const placeAll = async ([next, ...others]: readonly Skill[]): Promise<void> => {
        if (next) {
          const isPlaced = await place(workspacePath, next, () => placeAll(others))
          if (isPlaced) placed.push(next.name)
          return
        }
        // Reached once, at the innermost level, when no skill is left. An empty list is passed as
        // undefined so that the key disappears from the file.
        await save({ mounted, unmounted: unmounted.length > 0 ? unmounted : undefined }, more)
        isEntered = true
      }
      try {
        await placeAll(skills)
      } catch (error) {
        // Agents would find them all the same, and the next start would mount them.
        for (const name of placed) await removeSkillFolder(env, placeOf(workspacePath, name)).catch(() => {})
        // Passes the values of the configuration it was given, `workspace` included, because a
        // template changes that too. Errors in removing the folders are swallowed above, so that
        // this step is still reached and the first error is the one reported.
        if (isEntered) await save(config.skills, { workspace: config.workspace })
        throw error
      }
      return namesOf(mounted)
    })
  }

  /** False for a skill that lies there already. */
  async function place(
    workspacePath: string,
    { name, baseDir }: Skill,
    beforePlacing: () => Promise<void>,
  ): Promise<boolean> {
    // A skill is there already if it was found in the workspace itself or if a SKILL.md can be
    // reached at the target. `beforePlacing` must run even so, since the other skills and the save
    // hang on it.
    const target = placeOf(workspacePath, name)
    if (resolve(baseDir) === resolve(target) || (await pathExists(join(target, 'SKILL.md')))) {
      await beforePlacing()
      return false
    }
    // What is left here has no SKILL.md. A link or a managed copy may be replaced, but any other
    // entry could be somebody's work. The refusal comes before `beforePlacing`, so nothing has
    // been entered yet.
    const present = await entryAt(target)
    if (present && !present.isSymbolicLink() && !(await isManagedCopy(target))) {
      throw new AppError('SKILL_PLACE_TAKEN', `工作空间里的 .claude/skills/${name} 不是技能，请先移走它`)
    }
    // The folder found may itself be a link or a copy, as with a user's personal skill; the new
    // one is made from where that came from, so that it doesn't hang on the one in between.
    const source = await originOf(env, baseDir)
    // `beforePlacing` goes along with the copy, to be run between making it and putting it in
    // place.
    if (variables.SKILLS_PREFER_SYMLINKS !== 'true') {
      return replaceSkillFolder(env, target, async () => ({
        ...(await managedCopyOf(env, source)),
        beforePlacing,
      }))
    }
    // A link needs no preparing, so the others and the save come first, and only then is the old
    // entry removed.
    await beforePlacing()
    if (present) await removeSkillFolder(env, target)
    // In a new workspace `.claude/skills` may not exist yet.
    await mkdir(dirname(target), { recursive: true })
    await linkSkill(source, target)
    return true
  }

  function syncWorkspaceSkillAgents(workspacePath: string, trigger: string): boolean {
    // Conflicts and invalid agents are set apart, so that they alone don't cause a log entry; they
    // are only reported along with an actual change or failure.
    const { conflicts, invalid, ...changes } = reconcileWorkspaceSkillAgentsSync(
      workspacePath,
      readMountedSkillNamesSync(workspacePath).unmounted,
    )
    if (Object.values(changes).every((names) => names.length === 0)) return true
    const event = 'workspace_skill_agents_reconciled'
    const facts = { event, workspacePath, trigger, ...changes, conflicts, invalid }
    log.info('[WorkspaceSkillManager] 技能子代理对账：', JSON.stringify(facts))
    // Only failed writes make the answer false; conflicts and invalid agents don't.
    return changes.failed.length === 0
  }

  // Gets the whole register and not just the new skill, so the connectors of skills mounted
  // earlier are looked at again. A false from the sub-agent sync is not passed on; the mount still
  // counts.
  async function follow(workspacePath: string, skillNames: string[], occasion: 'mount' | 'template') {
    syncWorkspaceSkillAgents(workspacePath, occasion)
    const trigger = `workspace-skill-${occasion}`
    const actor = { source: 'skill-dependency', trigger }
    return activateSkillConnectorDependencies({ workspacePath, skillNames, trigger, actor })
  }

  // Stands outside the returned object so that `ensureWorkspaceSkillMounted` can call it without
  // `this`.
  const mountSkill: SkillMounts['mountSkill'] = async (workspacePath, skillName, userId) => {
    // The name is checked first, so a value that is no skill name never reaches the registry or a
    // path.
    const skill =
      isSkillName(skillName) && (await getSkill(skillName, workspacePath, userId ? { userId } : {}))
    if (!skill) {
      const message = `技能 "${String(skillName)}" 不存在于全局技能池或当前工作空间技能目录中`
      throw new AppError('SKILL_NOT_FOUND', message)
    }
    // Keeps the entries as they stand in the file and appends the name only when it is missing:
    // [a] becomes [a, b] for b and stays [a] for a.
    const mounted = await register(workspacePath, [skill], ({ skills }) => {
      const names: unknown[] = Array.isArray(skills.mounted) ? skills.mounted : []
      return { mounted: namesOf(names).includes(skill.name) ? names : [...names, skill.name] }
    })
    const connectorDependencies = await follow(workspacePath, mounted, 'mount')
    return { ...skill, ...(connectorDependencies.declared.length > 0 && { connectorDependencies }) }
  }

  return {
    mountSkill,
    syncWorkspaceSkillAgents,

    async unmountSkill(workspacePath, skillName) {
      await changeConfig(workspacePath, async ({ skills }, save) => {
        const target = placeOf(workspacePath, skillName)
        // With an invalid name the disk is not touched, but an entry of that name can still be
        // taken off the register.
        const present = isSkillName(skillName) ? await entryAt(target) : null
        // Decides what happens to the folder: a link or managed copy is removed, a user's own
        // folder stays but is remembered as unmounted, and one with an employee's marker is
        // neither removed nor remembered.
        const isOurs = present && (present.isSymbolicLink() || (await isManagedCopy(target)))
        const isOwn = present && !isOurs && !(await pathExists(join(target, EMPLOYEE_PROJECTION_MARKER)))
        const names: unknown[] = Array.isArray(skills.mounted) ? skills.mounted : []
        // Compared as text, since YAML may have read a name such as 7 as a number.
        const index = names.findIndex((name) => scalarText(name) === skillName)
        // Without a match the index is -1 and the count 0, so the list is copied unchanged.
        const mounted = names.toSpliced(index, index >= 0 ? 1 : 0)
        const before = namesOf(skills.unmounted).filter((name) => name !== skillName)
        const saveWith = (unmounted: string[]) =>
          save({ mounted, unmounted: unmounted.length > 0 ? unmounted : undefined })
        // A copy that a kill or a full disk leaves there counts no more, and goes with the next start.
        if (isOurs || isOwn) await saveWith([...before, skillName])
        else if (index >= 0) await saveWith(before)
        // For a user's own folder the name stays on the unmounted list for good, which keeps the
        // next start from mounting it again.
        if (!isOurs) return
        try {
          await removeSkillFolder(env, target)
          // Only after the removal has succeeded is the name forgotten. If it fails, the error is
          // logged and not thrown: the skill is unmounted either way, and the name stays listed.
          await saveWith(before)
        } catch (error) {
          log.warn(`[WorkspaceSkillManager] 技能 "${skillName}" 的副本未能移除：`, messageOf(error))
        }
      })
      // Must come after the change, because it reads the unmounted names from the register.
      syncWorkspaceSkillAgents(workspacePath, 'unmount')
    },

    // Turns an error into an answer, so that a caller going through many skills can carry on with
    // the next.
    async ensureWorkspaceSkillMounted(workspacePath, skillName) {
      try {
        await mountSkill(workspacePath, skillName)
        return { mounted: true }
      } catch (error) {
        const mountError = messageOf(error)
        log.warn(`[WorkspaceSkillManager] 技能 "${skillName}" 已在工作空间但入册失败：`, mountError)
        return { mounted: false, mountError }
      }
    },

    async applyTemplate(workspacePath, templateName, userId) {
      // Looks at own keys alone, so that an inherited name such as `toString` is no template.
      const template = Object.hasOwn(SKILL_TEMPLATES, templateName) && SKILL_TEMPLATES[templateName]
      if (!template) throw new AppError('TEMPLATE_NOT_FOUND', `模板 "${templateName}" 不存在`)
      const skills: Skill[] = []
      // Finds every skill before anything is changed. No workspace is given, so a skill isn't
      // looked up as belonging to this one.
      for (const name of template.skills) {
        const skill = await getSkill(name, null, userId ? { userId } : {})
        if (!skill) throw new AppError('SKILL_NOT_FOUND', `技能 "${name}" 未安装，无法应用模板`)
        skills.push(skill)
      }
      // Replaces the list of mounted names as a whole, while other entries under `workspace` are
      // kept next to the new type.
      const mounted = await register(workspacePath, skills, ({ workspace }) => ({
        mounted: [...template.skills],
        workspace: { ...recordOf(workspace), type: templateName },
      }))
      await follow(workspacePath, mounted, 'template')
      return template
    },
  }
}
