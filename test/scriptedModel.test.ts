/*
 * Runs the real agent program and a plain HTTP client against the scripted model. Without a script
 * the model repeats the prompt or calls for the file it is asked to write; answers lined up with
 * `say` go first. Each test gets a new model and a new folder, so neither leftover answers nor
 * recorded requests reach the next one.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { query } from '@anthropic-ai/claude-agent-sdk'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'

let model: ScriptedModel
let folder: string

beforeEach(async () => {
  model = await startScriptedModel()
  folder = mkdtempSync(join(tmpdir(), 'scripted-model-'))
})

afterEach(async () => {
  await model.close()
  rmSync(folder, { recursive: true, force: true })
})

/** One turn of the real agent program, with nothing of this process's environment but its PATH. */
async function runTurn(prompt: string) {
  // The working folder is where `notes.txt` will land. Nobody is there to agree to a write, so
  // edits are accepted beforehand. The home lies in the same folder, which keeps the settings of
  // whoever runs the tests out of the turn.
  const turn = query({
    prompt,
    options: {
      cwd: folder,
      permissionMode: 'acceptEdits',
      env: {
        PATH: process.env.PATH,
        HOME: join(folder, 'home'),
        ANTHROPIC_BASE_URL: model.url,
        ANTHROPIC_API_KEY: 'any',
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      },
    },
  })
  for await (const message of turn) if (message.type === 'result') return message
  throw new Error('The turn ended without a result')
}

test('the agent program holds a turn with it', async () => {
  expect(await runTurn('Good morning')).toMatchObject({
    subtype: 'success',
    result: 'You said: Good morning',
  })

  // The prompt is the same as before, so the different result can only come from the script. The
  // thinking must not show up in it.
  model.say({ thinking: 'What do they want?', text: 'Good evening' })
  expect(await runTurn('Good morning')).toMatchObject({ subtype: 'success', result: 'Good evening' })
})

test('the agent program writes the file that it is told to write', async () => {
  const result = await runTurn('Please write "buy milk 🥛" into notes.txt')

  expect(readFileSync(join(folder, 'notes.txt'), 'utf8')).toBe('buy milk 🥛')
  expect(result).toMatchObject({ subtype: 'success', result: expect.stringContaining('notes.txt') })
  // Once the tool has run, the program asks the model again and sends along how it went. The last
  // request therefore holds the one tool result.
  expect(model.requests.at(-1)!.toolResults).toMatchObject([{ failed: false }])
})

test('a client without streaming gets the same reply as one message', async () => {
  const ask = (path: string, body?: object) =>
    fetch(model.url + path, {
      method: body ? 'POST' : 'GET',
      headers: { 'x-api-key': 'any' },
      ...(body && { body: JSON.stringify(body) }),
    })
  const question = { model: 'm', max_tokens: 10, messages: [{ role: 'user', content: 'Hello' }] }

  expect(await (await ask('/v1/messages', question)).json()).toMatchObject({
    model: 'm',
    content: [{ type: 'text', text: 'You said: Hello' }],
    stop_reason: 'end_turn',
  })
  expect(await (await ask('/v1/messages/count_tokens', question)).json()).toEqual({
    input_tokens: expect.any(Number),
  })
  // The empty object stands for a second model of which nothing more is asked; the list must have
  // exactly two entries.
  expect(await (await ask('/v1/models')).json()).toMatchObject({ data: [{ type: 'model' }, {}] })

  // Two answers are lined up for the next two requests, in this order.
  model.say({ error: { status: 529 } }, { text: 'never read to its end', breakOff: true })
  expect((await ask('/v1/messages', question)).status).toBe(529)
  // The broken answer may fail in `fetch` or only while its text is read; the chain covers both.
  await expect(ask('/v1/messages', question).then((answer) => answer.text())).rejects.toThrow()
})
