/*
 * Drives the command line entry in process through init, snapshot, diff and rollback in one test
 * workspace, then through calls that fail or only print the usage.
 */
import { expect, test } from 'vitest'
import { runSnapshotCommand } from './command.ts'
import { createTestWorkspace } from './testWorkspace.ts'

test('takes, compares and goes back to protection points from the command line', async () => {
  const it = createTestWorkspace()
  const printed: string[] = []
  const print = (text: string) => printed.push(text)
  const run = async (...args: string[]) => {
    // All runs share this array, so it is emptied first; otherwise a result would also hold the
    // output of earlier commands.
    printed.length = 0
    return [
      await runSnapshotCommand(it.env, ['-C', it.folder, ...args], { print, printError: print }),
      ...printed,
    ]
  }
  try {
    expect(await run('init')).toEqual([0, `Workspace snapshot repo ready at ${it.folder}`])
    it.write({ a: '1' })
    const [, taken] = await run('snapshot', 'two', 'words')
    const { commitId, message } = JSON.parse(taken as string)
    // Both words end up in one reason, and the bar shows that another field follows it.
    expect(message).toContain('reason:two words |')
    it.write({ a: '2' })
    const [, diff] = await run('diff', commitId)
    expect(JSON.parse(diff as string)).toMatchObject({ totalFiles: 1 })
    expect((await run('rollback', commitId))[0]).toBe(0)
    expect(it.read()).toEqual({ a: '1' })

    expect(await run('rollback', 'nowhere')).toEqual([
      1,
      expect.stringMatching(/^Workspace snapshot error: /),
    ])
    // No command counts as help and succeeds, while a missing ref or an unknown command prints the
    // same usage with status 1.
    expect((await run())[0]).toBe(0)
    expect((await run('rollback'))[0]).toBe(1)
    expect((await run('push'))[0]).toBe(1)
  } finally {
    await it.env.end()
  }
})
