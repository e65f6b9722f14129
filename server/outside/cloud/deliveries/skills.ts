/*
 * Brings an organisation's skills into the shared pool and takes them out again. `install` hands
 * the import a delivery record that names the organisation; `withdraw` and `leaveOthers` read the
 * marker in a skill's folder to tell delivered skills from people's own. Withdrawing also revokes
 * the skill from the employees.
 */
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import { CLOUD_MANIFEST_FILE } from '../../../base/files/systemPaths.ts'
import { isSkillName } from '../../../base/text/skillName.ts'
import type { Employees } from '../../../office/employees/index.ts'
import { readMarker } from '../../../office/skills/copies/markers.ts'
import type { Skills } from '../../../office/skills/index.ts'
import { readBundle, withBundle } from './bundles.ts'
import type { Channel } from './channel.ts'

export interface DeliveredSkillsNeeds {
  employees: Pick<Employees, 'listEmployees' | 'revokeSkills'>
  skills: Pick<Skills, 'getGlobalSkillInfo' | 'importFromFile' | 'scanDirectory' | 'uninstall'>
}

/** Skills, which come into the pool that all workspaces share. */
export function createDeliveredSkills(env: Environment, needs: DeliveredSkillsNeeds): Channel {
  const { employees, skills } = needs
  const pool = () => env.paths.getSystemSkillsDir()

  // A skill that is already gone from the pool still has its grants revoked, so a withdrawal that
  // broke off after the uninstalling can be repeated. Where the folder has no marker, neither the
  // folder nor any grant is touched.
  async function withdraw(skillName: string): Promise<void> {
    if (skills.getGlobalSkillInfo(skillName).exists) {
      // A person may have put one of their own into its place.
      if (!(await readMarker(join(pool(), skillName), CLOUD_MANIFEST_FILE))) return
      await skills.uninstall(skillName, { allowCloudManaged: true })
    }
    // Retired employees are included, so that none keeps a cloud grant. `onlyOrigin` limits this
    // to what came from the cloud.
    for (const { id } of await employees.listEmployees({ includeRetired: true })) {
      await employees.revokeSkills(id, [skillName], { onlyOrigin: 'cloud' })
    }
  }

  return {
    async install({ key: skillName, version, entry }, { owner, putInPlace, signal }) {
      if (!isSkillName(skillName)) throw new AppError('INVALID_SKILL_NAME', `技能名称无效：${skillName}`)
      const bundle = readBundle(entry)
      // A sum `ab12` becomes `sha256:ab12` and serves as the fingerprint too. Where there is no
      // sum, the version takes that place.
      const checksum = bundle.sum && `sha256:${bundle.sum}`
      const delivery = {
        managedBy: 'kavro-cloud',
        id: skillName,
        orgId: owner.orgId,
        version,
        checksum,
        fingerprint: checksum ?? version,
        locked: entry.locked === true,
        installedAt: new Date().toISOString(),
      } as const
      // The import has to happen within this callback, since the archive is handed out only there.
      // `putInPlace` receives it as a function and so decides when it runs.
      await withBundle(env, bundle, signal, (archive) =>
        putInPlace(() => skills.importFromFile(archive, { skillName, delivery })),
      )
    },

    withdraw,

    async leaveOthers(presentOrgId) {
      for (const skillName of skills.scanDirectory(pool())) {
        // Folders without a marker, or whose marker names no organisation, are passed over:
        // nothing shows that another organisation delivered them.
        const orgId = (await readMarker(join(pool(), skillName), CLOUD_MANIFEST_FILE))?.orgId
        if (orgId && orgId !== presentOrgId) await withdraw(skillName)
      }
    },
  }
}
