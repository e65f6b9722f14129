/*
 * Finds the SSH key pairs on this machine and tries out whether a host accepts one. The two
 * functions don't depend on each other: the first only looks at files, the second runs the `ssh`
 * program and judges by the text it prints.
 */
import { access } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { assertSafeRef } from '../../../base/git/safeRef.ts'
import { remoteVariables } from './remoteAccess.ts'

export interface SshKey {
  type: string
  privatePath: string
  publicPath: string
}

export type SshTest = { success: boolean; message: string; isConnectionError?: boolean }

const KEY_NAMES = ['id_rsa', 'id_ed25519', 'id_ecdsa']
const LIMIT_MS = 15_000

/** The key pairs of the installation, then those of the person. */
export async function checkSSHKeyExists({ paths, variables }: Environment): Promise<SshKey[]> {
  const home = variables.HOME || variables.USERPROFILE || homedir()
  const keys: SshKey[] = []
  for (const folder of [join(paths.getSystemDir(), 'ssh'), join(home, '.ssh')]) {
    for (const name of KEY_NAMES) {
      const key = {
        type: name.slice(3),
        privatePath: join(folder, name),
        publicPath: join(folder, `${name}.pub`),
      }
      // Both halves must be there; a private key without its `.pub` file is passed over without an
      // error.
      const isPair = Promise.all([access(key.privatePath), access(key.publicPath)]).then(
        () => true,
        () => false,
      )
      if (await isPair) keys.push(key)
    }
  }
  return keys
}

/** Whether a hosting service knows one of the person's keys. It says so in its greeting, then hangs up. */
export async function testSSHConnection(
  { processes, variables }: Environment,
  host: string,
): Promise<SshTest> {
  // ssh gives up connecting after 10 seconds, before the limit of 15 for the whole run, so its own
  // message can still arrive. A host that `assertSafeRef` rejects throws to the caller, as this
  // stands outside the try.
  const args = ['-T', '-o', 'ConnectTimeout=10', `git@${assertSafeRef(host, 'hostname')}`]
  const options = { timeoutMs: LIMIT_MS, variables: remoteVariables(variables) }
  let message: string
  let hasFailed = true
  try {
    const { code, stdout, stderr, timedOut } = await processes.run('ssh', args, options)
    hasFailed = code !== 0
    message = `${stdout}${stderr}`.trim() || (timedOut ? 'Connection timeout' : 'The host said nothing')
  } catch (error) {
    message = messageOf(error)
  }
  // The text decides, not the exit code: GitHub, for one, greets a known key and still ends with
  // code 1.
  if (message.includes('successfully authenticated')) return { success: true, message }
  return {
    success: false,
    message,
    ...(hasFailed && { isConnectionError: /Connection|timeout/.test(message) }),
  }
}
