/*
 * Keeps the list of skills in each employee's profile: grants them, takes them back and gathers
 * them for a workspace. A change reads the profile, normalizes its list, writes the whole profile
 * back and then leaves an entry in the audit log. All of this happens in the employee's turn,
 * because two changes at once would overwrite each other. Reading doesn't wait for a turn. Whether
 * somebody exists or is active comes from the registry, what they carry from the profile.
 */
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import { scalarText } from '../../skills/frontmatter/yaml.ts'
import type { EmployeeFolders } from '../employeeFiles.ts'
import {
  audit,
  type By,
  type EmployeeRegistryNeeds,
  employeesIn,
  inWords,
  requireActiveEmployee,
  requireEmployee,
} from '../employeeRegistry.ts'
import { invalidSkillNames } from '../errors.ts'

/** A skill that an employee carries into every workspace. */
export interface BackpackEntry {
  /**
   * Passes isSkillName and occurs once in a backpack.
   */
  name: string
  /** Who may take it back: "cloud" what the organisation delivers, "local" and playbooks what people gave. */
  origin: string
  /**
   * An ISO time when granted here; null when the profile gives none.
   */
  grantedAt: string | null
}

export interface Backpacks {
  /** Empty when the employee's profile can't be read. */
  getBackpack(employeeId: string): Promise<BackpackEntry[]>
  /**
   * Only for active employees. One invalid name refuses all of them; names already held are
   * answered as skipped.
   */
  grantSkills(
    employeeId: string,
    names: readonly string[],
    options?: By & { origin?: string },
  ): Promise<{ granted: string[]; skipped: string[] }>
  /** With an origin, only what came from there. */
  revokeSkills(
    employeeId: string,
    names: readonly string[],
    options?: By & { onlyOrigin?: string | null },
  ): Promise<{ revoked: string[] }>
  /** Every skill of whoever works there: conversations with different employees share the workspace's folder. */
  getWorkspaceBackpackUnion(workspaceId: string): Promise<string[]>
}

export function createBackpacks(needs: EmployeeRegistryNeeds, folders: EmployeeFolders): Backpacks {
  // A missing profile becomes an empty list by way of normalizeBackpack, which takes undefined.
  const getBackpack = async (employeeId: string) =>
    normalizeBackpack((await folders.findEmployeeFile(employeeId))?.skills)

  return {
    getBackpack,

    grantSkills: (employeeId, names, { origin = 'local', ...by } = {}) =>
      folders.inTurn(employeeId, async () => {
        // Asked within the turn, so it counts how things stand when the change is made and not
        // when it was requested.
        const employee = await requireActiveEmployee(needs, employeeId)
        const asked = distinctNames(names)
        const invalid = asked.filter((name) => !isSkillName(name))
        // Thrown before the profile is read, so a refused grant has changed nothing.
        if (invalid.length > 0) throw invalidSkillNames(invalid)
        const profile = await folders.readEmployeeFile(employeeId)
        const backpack = normalizeBackpack(profile.skills)
        const held = new Set(backpack.map(({ name }) => name))
        // A held skill keeps its first origin. If "report" was given as "local", a later grant
        // from "cloud" skips it, and revoking with onlyOrigin "cloud" leaves it there.
        const [granted, skipped] = [
          asked.filter((name) => !held.has(name)),
          asked.filter((name) => held.has(name)),
        ]
        // Without a new skill there is neither a write nor an audit entry, so a grant can be
        // repeated freely.
        if (granted.length > 0) {
          const updatedAt = new Date().toISOString()
          const added = granted.map((name) => ({ name, origin, grantedAt: updatedAt }))
          // The other fields of the profile must be carried along, since the whole file is
          // written. Handwritten entries take their normalized form here, and those without a
          // valid name drop out.
          await folders.writeEmployeeFile(employeeId, {
            ...profile,
            skills: [...backpack, ...added],
            updatedAt,
          })
          const summary = `授予员工 ${inWords(employee)}技能：${granted.join('、')}`
          // Comes after the write, so a grant that couldn't be saved isn't recorded as done.
          await audit(needs, 'grant_employee_skills', by, summary, { employeeId, granted, origin })
        }
        return { granted, skipped }
      }),

    revokeSkills: (employeeId, names, { onlyOrigin = null, ...by } = {}) =>
      folders.inTurn(employeeId, async () => {
        // Also from whoever has retired: this is how one cleans up.
        const employee = requireEmployee(await needs.assistant.mivoStore.load(), employeeId)
        const asked = new Set(distinctNames(names))
        // With nothing but blank names the file isn't even looked for. An unknown employee has
        // been refused by then all the same.
        const profile = asked.size > 0 ? await folders.findEmployeeFile(employeeId) : null
        if (!profile) return { revoked: [] }
        const backpack = normalizeBackpack(profile.skills)
        // Without an origin the name alone decides. With "cloud", an entry of the same name from
        // "local" stays and isn't among the revoked.
        const isRevoked = ({ name, origin }: BackpackEntry) =>
          asked.has(name) && (!onlyOrigin || origin === onlyOrigin)
        const revoked = backpack.filter(isRevoked).map(({ name }) => name)
        if (revoked.length > 0) {
          const skills = backpack.filter((entry) => !isRevoked(entry))
          await folders.writeEmployeeFile(employeeId, {
            ...profile,
            skills,
            updatedAt: new Date().toISOString(),
          })
          const summary = `收回员工 ${inWords(employee)}技能：${revoked.join('、')}`
          await audit(needs, 'revoke_employee_skills', by, summary, { employeeId, revoked, onlyOrigin })
        }
        return { revoked }
      }),

    async getWorkspaceBackpackUnion(workspaceId) {
      const employees = employeesIn(await needs.assistant.mivoStore.load(), workspaceId)
      const backpacks = await Promise.all(employees.map(({ id }) => getBackpack(id)))
      // A skill that several employees carry appears once, where it came up first.
      return [...new Set(backpacks.flat().map(({ name }) => name))]
    },
  }
}

/** What a profile says about skills, which people may have written by hand. */
export function normalizeBackpack(value: unknown): BackpackEntry[] {
  // The first entry of a name wins: after "report", a later { name: "report", origin: "cloud" } is
  // ignored.
  const entries = new Map<string, BackpackEntry>()
  for (const item of Array.isArray(value) ? (value as unknown[]) : []) {
    // A bare name is allowed as well: "report" becomes { name: "report", origin: "local",
    // grantedAt: null }.
    const fields = isJsonObject(item) ? item : { name: item }
    const name = scalarText(fields.name)
    // A bad entry is passed over instead of thrown at, so one slip in the file doesn't cost the
    // employee the other skills.
    if (!isSkillName(name) || entries.has(name)) continue
    const [origin, grantedAt] = [scalarText(fields.origin), scalarText(fields.grantedAt)]
    entries.set(name, { name, origin: origin || 'local', grantedAt: grantedAt || null })
  }
  return [...entries.values()]
}

/**
 * [" report ", "quotes", "quotes", " "] gives ["report", "quotes"]. Trimming must come before the
 * Set, or " report " and "report" would both stay.
 */
const distinctNames = (names: readonly string[]) => [
  ...new Set(names.map((name) => name.trim()).filter((name) => name !== '')),
]
