import { createHash } from 'node:crypto'
import { mkdir, rename } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { recordOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'
import { readFolder } from '../../../base/files/readFolder.ts'

/**
 * What the playbooks of an organisation have made says nothing about those of another one, which may bear the same names.
 * What was built stays where it is; the files that speak of it step aside.
 */
export interface FormerOwners {
  /** For an installation that changes hands: nothing of it comes back. */
  forgetFormerOwner(): Promise<void>
  /** For a member who changes the organisation: the files of each wait until it is back. */
  settleOrganisation(presentOrgId: string): Promise<void>
}

export function createFormerOwners({
  paths,
  stateFiles,
}: Pick<Environment, 'paths' | 'stateFiles'>): FormerOwners {
  const journals = () => join(paths.getLocalPlaybooksStateDir(), 'updates')
  const folders = () => [paths.getLocalPlaybooksStateDir(), journals()]
  const restOf = (folder: string, orgId: string) =>
    join(folder, 'resting', createHash('sha256').update(orgId).digest('hex'))

  /** Whose playbook such a file speaks of; null for one that isn't an organisation's. */
  async function ownerOf(path: string): Promise<string | null> {
    const { proactiveRecord, playbook } = recordOf(await stateFiles.read(path).catch(() => null))
    const { source, cloud } = recordOf(proactiveRecord ?? playbook)
    return source === 'cloud' ? textOf(recordOf(cloud).orgId) : null
  }

  /** Where lie the skills that the update of a journal has replaced: beside one another as the journals do. */
  const skillsOf = (journal: string) =>
    join(paths.getReplacedSkillsDir(), relative(journals(), journal).replace(/\.json$/, ''))

  async function move(path: string, folder: string, name: string): Promise<void> {
    const target = join(folder, name)
    await mkdir(folder, { recursive: true })
    await stateFiles.inTurn(path, async () => {
      // First: whoever finds the journal after a kill moves what is left.
      if (isPathInside(journals(), path)) await moveIfThere(skillsOf(path), skillsOf(target))
      await rename(path, target)
    })
  }

  return {
    async forgetFormerOwner() {
      const time = new Date().toISOString().replaceAll(/[:.]/g, '-')
      for (const folder of folders()) {
        const former = join(folder, 'former-owners')
        for (const name of await jsonNamesIn(folder)) {
          const path = join(folder, name)
          if ((await ownerOf(path)) !== null) await move(path, former, `${name.slice(0, -5)}-${time}.json`)
        }
        const resting = join(folder, 'resting')
        if (await pathExists(resting)) await move(resting, former, `resting-${time}`)
      }
    },

    async settleOrganisation(presentOrgId) {
      for (const folder of folders()) {
        for (const name of await jsonNamesIn(folder)) {
          const orgId = await ownerOf(join(folder, name))
          if (orgId && orgId !== presentOrgId) await move(join(folder, name), restOf(folder, orgId), name)
        }
        const back = restOf(folder, presentOrgId)
        for (const name of await jsonNamesIn(back)) {
          if (!(await pathExists(join(folder, name)))) await move(join(back, name), folder, name)
        }
      }
      // Also those whose journal a kill has kept from leaving.
      const skills = skillsOf(restOf(journals(), presentOrgId))
      for (const name of await readFolder(skills)) {
        await moveIfThere(join(skills, name), join(paths.getReplacedSkillsDir(), name))
      }
    },
  }
}

/** Nothing that lies at the target is replaced. */
async function moveIfThere(path: string, target: string): Promise<void> {
  if (!(await pathExists(path)) || (await pathExists(target))) return
  await mkdir(dirname(target), { recursive: true })
  await rename(path, target)
}

const jsonNamesIn = async (folder: string) =>
  (await readFolder(folder)).filter((name) => name.endsWith('.json'))
