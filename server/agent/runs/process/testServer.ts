import type { ChildProcess } from 'node:child_process'
import { createEnvironment } from '../../../base/environment.ts'
import { createTestProcesses } from './testProcesses.ts'

/**
 * A server that a test can kill. It tells the ids of two agents: one that talks to the given model, and one
 * that never ends when it is asked to.
 */
const [modelUrl = ''] = process.argv.slice(2)
const agents = createTestProcesses(createEnvironment())
const run = agents.createRun('c1')
const deaf = agents.spawnClaudeCodeSdkProcess({
  command: 'sh',
  args: ['-c', `trap '' TERM; while :; do sleep 0.1; done`],
  env: {},
})
const reply = await agents.converse(run, modelUrl)
for await (const { type } of reply) {
  if (type === 'system') process.stderr.write(`${(run.handle.process as ChildProcess).pid} ${deaf.pid}\n`)
}
