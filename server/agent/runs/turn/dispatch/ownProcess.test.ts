/*
 * Runs startSession against a real child process that stays silent until it hears a user message.
 * The fake openSession feeds the input queue to the started process and collects its replies, so
 * the run can finish only if the start doesn't wait for the agent's first answer.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { createTestEnvironment } from '../../../../base/testEnvironment.ts'
import type { SDKUserMessage } from '../../../live/agentSdk.ts'
import { createPools } from '../../../live/pools/index.ts'
import { buildStreamUserMessage, createPushQueue } from '../../../live/sessions/pushQueue.ts'
import { createTestTurn } from '../testTurn.ts'
import type { NewSession } from './liveTurns.ts'
import { createOwnProcesses } from './ownProcess.ts'

/** An agent program that answers nothing, not even whether it is there, before it has heard the user. */
const LATE_RISER = `
import { createInterface } from 'node:readline'
const say = (message) => console.log(JSON.stringify(message))
let question
createInterface({ input: process.stdin }).on('line', (line) => {
  const { type, request_id, message } = JSON.parse(line)
  if (type === 'control_request') question ??= request_id
  if (type !== 'user') return
  say({ type: 'control_response', response: { subtype: 'success', request_id: question, response: {} } })
  say({ type: 'result', subtype: 'success', result: 'heard ' + message.content })
})
`

it('has the prompt lie ready before the agent has answered for the first time', async () => {
  const env = createTestEnvironment()
  const program = join(env.root, 'agent.mjs')
  writeFileSync(program, LATE_RISER)
  // The SDK is pointed at the script written above instead of its own agent program.
  const { turn } = createTestTurn(
    {},
    { projectionHash: 'tools', options: { pathToClaudeCodeExecutable: program, env: env.variables } },
  )
  const input = createPushQueue<SDKUserMessage>()
  const replies: unknown[] = []
  const { startSession } = createOwnProcesses({ live: createPools(env) }, {
    reports: { emitRuntimeStage() {} },
    // Reads the stream to its end before it settles, so awaiting the opened session also awaits
    // the replies.
    async openSession(_turn: unknown, { converse }: NewSession) {
      for await (const message of converse(input)) {
        replies.push(message)
        // One reply is enough; ending the input lets the program's stdin close and the loop
        // finish.
        input.end()
      }
    },
  } as never)
  // The process is started here, while the session is opened only by the call further down. If
  // warming waited for the control response, that call would hang: the program holds the response
  // back until the prompt, and the prompt is passed on only after warming.
  const open = startSession(turn)
  input.push(buildStreamUserMessage('good morning'))
  await open()
  // A hit shows that the process started ahead took the prompt, and not a second one from the
  // fallback query.
  expect(turn.runtime30).toMatchObject({ warmupHit: true, warmupResult: { reason: 'ready' } })
  expect(replies).toMatchObject([{ type: 'result', result: 'heard good morning' }])
  await env.end()
})
