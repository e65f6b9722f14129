/*
 * Turns command line words into calls on the snapshot functions and their outcome into an exit
 * status. Results go to print as JSON, except for init and the usage, and an error thrown by a
 * command becomes one line on printError with status 1. Output is passed in, so the same function
 * serves the process and a test.
 */
import { resolve } from 'node:path'
import { createEnvironment, type Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { diffWorkspaceSnapshot } from './diff.ts'
import { createSnapshotRepositories } from './repository.ts'
import { rollbackWorkspaceSnapshot } from './rollback.ts'
import { createWorkspaceSnapshot } from './takeSnapshot.ts'

const USAGE = `Protection points of the workspace in the current folder, or in the one that -C names:

  command.ts [-C <folder>] init
  command.ts [-C <folder>] snapshot [reason]
  command.ts [-C <folder>] rollback <ref> [reason]
  command.ts [-C <folder>] diff <ref> [ref]

WORKSPACE_PATH names the workspace root, as for the server. The server must not be running.`

interface Output {
  print(text: string): void
  printError(text: string): void
}

/** Answers the exit status. */
export async function runSnapshotCommand(
  env: Environment,
  args: readonly string[],
  { print, printError }: Output,
): Promise<number> {
  // With `-C /w rollback abc two words` the folder is /w, the command rollback, the ref abc and
  // the reason "two words"; a bare -C means the current folder.
  const [folder, [command = 'help', ...words]] =
    args[0] === '-C' ? [args[1] ?? '.', args.slice(2)] : ['.', args]
  const workspace = resolve(folder)
  // Called only inside the branches that need it, so printing the usage prepares no repository.
  const ensureSnapshotRepo = () => createSnapshotRepositories(env)(workspace)
  const printJson = (value: unknown) => print(JSON.stringify(value, null, 2))
  const joined = (parts: readonly string[]) => parts.join(' ').trim()
  const [ref, ...rest] = words

  try {
    if (command === 'init') {
      await ensureSnapshotRepo()
      print(`Workspace snapshot repo ready at ${workspace}`)
    } else if (command === 'snapshot') {
      printJson(
        await createWorkspaceSnapshot(await ensureSnapshotRepo(), { reason: joined(words) || 'snapshot' }),
      )
    } else if (command === 'rollback' && ref) {
      printJson(
        await rollbackWorkspaceSnapshot(env, await ensureSnapshotRepo(), ref, { reason: joined(rest) }),
      )
    } else if (command === 'diff' && ref) {
      printJson(await diffWorkspaceSnapshot(await ensureSnapshotRepo(), ref, rest[0]))
    } else {
      // Also reached by rollback or diff without a ref, which therefore end with 1.
      print(USAGE)
      return ['help', '-h', '--help'].includes(command) ? 0 : 1
    }
    return 0
  } catch (error) {
    printError(`Workspace snapshot error: ${messageOf(error)}`)
    return 1
  }
}

if (import.meta.main) {
  const env = createEnvironment()
  // Setting exitCode instead of calling process.exit lets the closing below run and pending output
  // drain.
  process.exitCode = await runSnapshotCommand(env, process.argv.slice(2), {
    print: (text) => process.stdout.write(`${text}\n`),
    printError: (text) => process.stderr.write(`${text}\n`),
  })
  await env.closing.closeAll()
}
