import { existsSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { Writable } from 'node:stream'
import { prepareOnce } from '../../base/data/preparedStatements.ts'
import { createEnvironment, type Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { AGENT_MARK } from '../../base/processes/agentMark.ts'
import { SHORTEST_PASSWORD } from './accountRoutes.ts'
import { openApplicationDatabase } from './applicationDatabase.ts'
import { createPasswords } from './passwords.ts'
import { createUserDb } from './userDb.ts'

/**
 * For whoever runs the server, when nobody knows the password of its local account any more. Answers the account's
 * name. Sessions go on.
 */
async function renewPassword(env: Environment, password: string): Promise<string> {
  // It could sign in with it, and allow itself everything.
  if (AGENT_MARK in env.variables) throw new Error('No agent renews it')
  if (password.length < SHORTEST_PASSWORD) throw new Error(`It needs ${SHORTEST_PASSWORD} characters`)
  const folder = env.paths.getAppHomeDir()
  // Nothing is made where no server has been.
  if (!existsSync(env.paths.getSorvaneDir())) throw new Error(`There is no data in ${folder}`)
  const database = openApplicationDatabase(env)
  const userDb = createUserDb(
    prepareOnce(() => database),
    env.log,
  )
  const account = userDb.getLocalAccount()
  if (!account) throw new Error(`There is no local account in ${folder}`)
  userDb.updatePassword(account.id, await createPasswords().hashPassword(password))
  return account.username
}

/** Typed, nobody sees it on the screen. */
async function readPassword(): Promise<string> {
  process.stdout.write('The new password: ')
  const nowhere = new Writable({ write: (_text, _encoding, done) => done() })
  const terminal = createInterface({ input: process.stdin, output: nowhere, terminal: process.stdin.isTTY })
  for await (const line of terminal) return line
  return ''
}

const env = createEnvironment()
try {
  const username = await renewPassword(env, await readPassword())
  env.log.info(`\n${username} signs in with it from now on`)
} catch (error) {
  env.log.error(`\n❌ The password stays as it is: ${messageOf(error)}`)
  process.exitCode = 1
}
await env.closing.closeAll()
process.stdin.destroy()
