/*
 * Watches two real folders at once and counts, for each, how often its listener is called. Silence
 * can't be awaited, so it is proved by comparison: a change in `other` is made after the one that
 * `one` should ignore, and once it is heard, the count of `one` must be unchanged. That makes the
 * order of steps matter, and `other` has to stay watched until the end.
 */
import { cpSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { watchTasksFile } from './watchTasksFile.ts'

test('every change of the definitions is heard, and nothing else that happens in the workspace', async () => {
  const env = createTestEnvironment()
  const watchAnother = (name: string) => {
    const workspacePath = join(env.root, name)
    mkdirSync(workspacePath)
    const watched = {
      heard: 0,
      pathOf: (file: string) => join(workspacePath, file),
      write(file: string, content = 'x') {
        mkdirSync(join(workspacePath, '.task'), { recursive: true })
        writeFileSync(join(workspacePath, file), content)
      },
      stop: watchTasksFile(env, { projectName: name, workspaceId: name, workspacePath }, async () => {
        watched.heard++
      }),
    }
    return watched
  }
  // The count is read before the change, and polled, since the watcher holds each call back for
  // 300 ms.
  const hears = async (watched: ReturnType<typeof watchAnother>, change: () => void) => {
    const { heard } = watched
    change()
    await expect.poll(() => watched.heard).toBeGreaterThan(heard)
  }
  const [one, other] = [watchAnother('one'), watchAnother('other')]
  const save = (content: string) => () => other.write('.task/tasks.json', content)

  // Without definitions, too, nobody reads the folder again for each new file in it.
  for (let index = 0; index < 1000; index++) writeFileSync(one.pathOf(`${index}.txt`), 'x')
  await hears(other, save('first'))
  expect(one.heard).toBe(0)

  await hears(one, () => one.write('.task/tasks.json'))
  const { heard } = one
  one.write('.task/tasks.db-wal')
  await hears(other, save('second'))
  expect(one.heard).toBe(heard)

  // From here on the watched folder itself is replaced. Each save must be heard through a watcher
  // opened anew, as the old one stays with the folder that was moved.
  await hears(other, () => renameSync(other.pathOf('.task'), other.pathOf('aside')))
  await hears(other, save('in a new folder'))
  await hears(other, save('once more'))
  await hears(other, () => rmSync(other.pathOf('.task/tasks.json')))
  await hears(other, () => {
    renameSync(other.pathOf(''), other.pathOf('../before'))
    cpSync(other.pathOf('../before'), other.pathOf(''), { recursive: true })
  })
  await hears(other, save('in a copy of the workspace'))

  one.stop()
  one.write('.task/tasks.json', 'nobody listens')
  await hears(other, save('at the end'))
  expect(one.heard).toBe(heard)
  other.stop()
  await env.end()
})
