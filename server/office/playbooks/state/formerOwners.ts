import { createHash } from 'node:crypto'
import { mkdir, readdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { recordOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf } from '../../../base/errors.ts'
import { pathExists } from '../../../base/files/pathExists.ts'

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
  const folders = () => {
    const states = paths.getLocalPlaybooksStateDir()
    return [states, join(states, 'updates')]
  }
  const restOf = (folder: string, orgId: string) =>
    join(folder, 'resting', createHash('sha256').update(orgId).digest('hex'))

  /** Whose playbook such a file speaks of; null for one that isn't an organisation's. */
  async function ownerOf(path: string): Promise<string | null> {
    const { proactiveRecord, playbook } = recordOf(await stateFiles.read(path).catch(() => null))
    const { source, cloud } = recordOf(proactiveRecord ?? playbook)
    return source === 'cloud' ? textOf(recordOf(cloud).orgId) : null
  }

  async function move(path: string, folder: string, name: string): Promise<void> {
    await mkdir(folder, { recursive: true })
    await stateFiles.inTurn(path, () => rename(path, join(folder, name)))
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
    },
  }
}

async function jsonNamesIn(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch((error: unknown) => {
    if (codeOf(error) === 'ENOENT') return []
    throw error
  })
  return names.filter((name) => name.endsWith('.json'))
}
