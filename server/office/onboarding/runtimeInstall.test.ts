/*
 * Takes the install manager through one job that fails and a second that succeeds, using a fake
 * install function whose promise the test settles by hand. The job stays open until `finish` is
 * called, so the running state can be checked without a race before the test polls for the end.
 */
import { expect, onTestFinished, test } from 'vitest'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { createRuntimeInstallManager, type InstallOnboardingRuntime } from './runtimeInstall.ts'

test('one installation runs at a time, and tells how it went', async () => {
  const env = createTestEnvironment()
  onTestFinished(env.end)
  const events: unknown[] = []
  let finish = (_failedItems: object[]) => {}
  const install = (({ onProgress, isForAgent }) => {
    expect(isForAgent).toBe(true)
    // Fifty lines against a tail of forty: the last call passes '49', which becomes the stage, and
    // the tail keeps '10' to '49'.
    for (let line = 0; line < 50; line++) onProgress?.(`${line}`)
    return new Promise((resolve) => {
      finish = (failedItems) => resolve({ failedItems } as never)
    })
  }) as InstallOnboardingRuntime
  const manager = createRuntimeInstallManager(env, install, async ({ name }) => events.push(name))
  const order = { component: 'office', workspacePath: env.root }

  expect(manager.getStatus()).toEqual({ status: 'idle' })
  const { installId } = manager.start(order)
  expect(manager.start(order)).toEqual({ status: 'running', installId })
  expect(manager.getStatus(installId)).toMatchObject({ status: 'running', stage: '49' })
  expect(manager.getStatus().logTail).toHaveLength(40)
  expect(manager.getStatus('another')).toEqual({ status: 'unknown' })
  const failedItems = [{ id: 'excel', message: '缺少 Python' }]
  finish(failedItems)
  // Resolving the promise changes the job only in a later microtask, hence the poll.
  await expect.poll(() => manager.getStatus()).toMatchObject({ status: 'failed', failedItems })
  expect(manager.start(order)).toMatchObject({ status: 'started' })
  finish([])
  await expect.poll(() => manager.getStatus().status).toBe('success')
  expect(events.slice(0, 2)).toEqual(['runtime_lazy_install_triggered', 'runtime_lazy_install_failed'])
})
