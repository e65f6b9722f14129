import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { watchTasksFile } from './watchTasksFile.ts'

test('what runs write beside the definitions is no change of them', async () => {
  const env = createTestEnvironment()
  const watch = (name: string) => {
    const workspacePath = join(env.root, name)
    mkdirSync(workspacePath)
    const watched = {
      heard: 0,
      write(file: string, content: string) {
        mkdirSync(join(workspacePath, '.task'), { recursive: true })
        writeFileSync(join(workspacePath, '.task', file), content)
      },
      stop: watchTasksFile(env, { projectName: name, workspaceId: name, workspacePath }, async () => {
        watched.heard++
      }),
    }
    return watched
  }
  const [one, other] = [watch('one'), watch('other')]
  // A watcher doesn't tell when it has begun: the first look comes before there is anything to see.
  let looks = 0
  const changeBoth = () => {
    // Whoever has heard of a change is left alone: nothing of it may still be on its way afterwards.
    const deaf = [one, other].filter(({ heard }) => heard === 0)
    if (looks++ > 0) for (const { write } of deaf) write('tasks.json', String(looks))
    return deaf.length === 0
  }
  await expect.poll(changeBoth, { interval: 1000 }).toBe(true)

  const { heard } = one
  one.write('tasks.db-wal', 'x')
  const before = other.heard
  other.write('tasks.json', 'changed')
  await expect.poll(() => other.heard).toBeGreaterThan(before)
  expect(one.heard).toBe(heard)
  await Promise.all([one.stop(), other.stop()])
  await env.end()
})
