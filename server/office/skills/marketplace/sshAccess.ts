import { chmod, lstat, mkdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { RUN_SCRATCH_PARENT } from '../../../agent/live/environment/runScratchDir.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import type { Variables } from '../../../base/processes/processes.ts'

const KEY_FILE = 'skills_marketplace_key'

/**
 * What git needs to reach the catalogue by SSH with the operator's key. Nothing without such a key, or where the
 * operator has said how git is to connect.
 */
export async function prepareSshAccess(env: Environment, address: string): Promise<Variables> {
  const { variables, log, paths } = env
  const host = /^git@([^:]+):/.exec(address)?.[1]
  const encodedKey = variables.SKILLS_SSH_PRIVATE_KEY
  if (!host || !encodedKey || variables.GIT_SSH_COMMAND) return {}

  let keyFile: string
  try {
    // Not among the workspaces: their volume may not keep the permissions, and then ssh refuses the key. Of what lies
    // in this place, agents see their own folder alone.
    const parent = await privateFolder(join(tmpdir(), RUN_SCRATCH_PARENT))
    keyFile = join(await privateFolder(join(parent, 'ssh')), KEY_FILE)
    const key = Buffer.from(encodedKey, 'base64').toString().trimEnd()
    await writeFileAtomic(keyFile, `${key}\n`, { mode: 0o600 })
  } catch (error) {
    log.error('[SkillMarketplace] Failed to decode/write SKILLS_SSH_PRIVATE_KEY:', messageOf(error))
    return {}
  }

  const folder = join(paths.getSystemDir(), 'ssh')
  const knownHostsFile = join(folder, 'known_hosts')
  const checking = variables.SKILLS_SSH_STRICT_HOST_KEY_CHECKING || 'accept-new'
  const hosts = variables.SKILLS_SSH_KNOWN_HOSTS_B64
    ? Buffer.from(variables.SKILLS_SSH_KNOWN_HOSTS_B64, 'base64').toString()
    : variables.SKILLS_SSH_KNOWN_HOSTS
  const named = variables.SKILLS_SSH_HOST || host
  const alias = variables.SKILLS_SSH_HOST_ALIAS || `${named}-skills`
  // For whoever looks for a fault; git gets the same as a command.
  const config = [
    `Host ${named} ${alias}`,
    `  HostName ${named}`,
    '  User git',
    `  IdentityFile ${inSshWords(keyFile)}`,
    '  IdentitiesOnly yes',
    `  StrictHostKeyChecking ${checking}`,
    `  UserKnownHostsFile ${inSshWords(knownHostsFile)}`,
  ]
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 })
    // An empty one takes the host's key at the first contact, and refuses another one later.
    if (hosts || !(await pathExists(knownHostsFile))) {
      await writeFileAtomic(knownHostsFile, hosts ? `${hosts.trimEnd()}\n` : '', { mode: 0o644 })
    }
    await writeFileAtomic(join(folder, 'config'), `${config.join('\n')}\n`, { mode: 0o600 })
  } catch (error) {
    log.warn('[SkillMarketplace] The SSH settings could not be written:', messageOf(error))
  }
  const options = [
    'IdentitiesOnly=yes',
    `StrictHostKeyChecking=${checking}`,
    `UserKnownHostsFile=${inSshWords(knownHostsFile)}`,
  ]
  const words = ['-i', keyFile, ...options.flatMap((option) => ['-o', option])]
  return { GIT_SSH_COMMAND: ['ssh', ...words.map(inShellWords)].join(' ') }
}

/** Everybody on the machine may write beside it, so somebody else may have made it. */
async function privateFolder(path: string): Promise<string> {
  await mkdir(path, { recursive: true, mode: 0o700 })
  const { uid } = await lstat(path).then((entry) => (entry.isDirectory() ? entry : { uid: null }))
  if (process.getuid && uid !== process.getuid()) throw new Error(`${path} belongs to somebody else`)
  await chmod(path, 0o700)
  return path
}

/** ssh parts values at blanks and takes a percent sign for the beginning of a placeholder. */
const inSshWords = (path: string) => `"${path.replaceAll('%', '%%')}"`
const inShellWords = (text: string) =>
  /^[\w=./-]+$/.test(text) ? text : `'${text.replaceAll("'", "'\\''")}'`
