/*
 * Builds four operations that each bring one part of an employee to a projected state: the
 * profile, the rules, one named skill and one workplace. Rules and workplaces are read first and
 * written only where they differ, while the profile is written on each call. The services and the
 * lookup of skill contents are passed in, and nothing is remembered between calls.
 */
import { join } from 'node:path'
import type { Environment } from '../../../../base/environment.ts'
import { pathExists } from '../../../../base/files/pathExists.ts'
import type { Employees } from '../../../employees/index.ts'
import type { Skills } from '../../../skills/index.ts'
import { directiveChanges } from '../directiveChanges.ts'
import type { ProjectedEmployee, ProjectedSkill } from '../projection.ts'
import type { SkillContents } from './skillContents.ts'
import type { By, Sources } from './workspaceChanges.ts'

export interface EmployeeChangesNeeds {
  employees: Pick<
    Employees,
    | 'assignEmployee'
    | 'getEmployee'
    | 'grantSkills'
    | 'readDirectiveEntries'
    | 'revokeSkills'
    | 'unassignEmployee'
    | 'updateDirectives'
    | 'updateProfile'
  >
  skills: Pick<Skills, 'installFolder'>
}

/** The same for employees, and for where they work. */
export function createEmployeeChanges(
  { paths }: Pick<Environment, 'paths'>,
  needs: EmployeeChangesNeeds,
  { contents }: { contents: SkillContents },
) {
  const { employees } = needs

  return {
    async profile(id: string, wanted: ProjectedEmployee, { actor }: By): Promise<void> {
      const { name, role, personaPrompt, outputStyle, model } = wanted
      await employees.updateProfile(id, { name, role, personaPrompt, outputStyle, model }, { actor })
    },

    async directives(id: string, { directives }: ProjectedEmployee, { actor, origin }: By): Promise<void> {
      const changes = directiveChanges(await employees.readDirectiveEntries(id), directives)
      if (changes.length > 0) await employees.updateDirectives(id, changes, { actor, origin })
    },

    /** The skill itself is the same for all employees: one that is in the pool stays as it is. */
    async skills(
      id: string,
      name: string,
      wanted: ProjectedSkill | undefined,
      { actor, origin }: By,
      { keptIn, skillFolders }: Sources,
    ): Promise<void> {
      if (!wanted) {
        await employees.revokeSkills(id, [name], { actor })
        return
      }
      const { hash } = wanted
      // Only the presence of SKILL.md in the pool counts here; its hash isn't compared with the
      // wanted one. A null hash skips the install, as there is nothing to look contents up by, and
      // the grant still follows.
      if (hash && !(await pathExists(join(paths.getSystemSkillsDir(), name, 'SKILL.md')))) {
        await contents.withContents({ name, hash, keptIn, folders: skillFolders(name) }, (folder) =>
          needs.skills.installFolder(name, folder),
        )
      }
      // Comes after the install, so when no copy with the wanted hash is found and `withContents`
      // throws, nothing is granted.
      await employees.grantSkills(id, [name], { actor, origin })
    },

    async assignment(employeeId: string, workspaceId: string, isWanted: boolean, by: By): Promise<void> {
      // An employee who isn't found counts as having no assignments: an unwanted place then
      // returns quietly, a wanted one goes on to `assignEmployee`.
      const { assignments = [] } = (await employees.getEmployee(employeeId)) ?? {}
      // An assignment with any status but 'active' counts as absent, so wanting it assigns again.
      const isThere = assignments.some((each) => each.workspaceId === workspaceId && each.status === 'active')
      if (isThere === isWanted) return
      const place = { employeeId, workspaceId }
      if (isWanted) await employees.assignEmployee(place, { actor: by.actor })
      else await employees.unassignEmployee(place, { actor: by.actor })
    },
  }
}
