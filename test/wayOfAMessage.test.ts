/*
 * Compares the numbered list in the architecture document with the files that really handle a
 * message. The server is started with a tracing module loaded through NODE_OPTIONS, two messages
 * are sent, and the traces are read from its output after it has stopped.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { startScriptedModel } from './kit/scriptedModel.ts'
import { startServer } from './kit/startServer.ts'

/** Whoever follows a message has to read all of them. */
const MOST_STATIONS = 20

test('a message goes the way that the map describes, and no longer one', async () => {
  const map = readFileSync(new URL('../docs/architecture.md', import.meta.url), 'utf8')
  const [, way = ''] = map.split('## The way of a message')
  // Cuts the section at the next heading and takes the name in backticks from each numbered line:
  // "3. `a/b.ts`" gives a/b.ts.
  const stations = [...way.split('\n## ')[0]!.matchAll(/^\d+\. `([^`]+)`/gm)].map(([, file]) => file!)

  const model = await startScriptedModel(obedientModel)
  const server = await startServer({
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any key',
    NODE_OPTIONS: `--import=${new URL('./kit/traceMessage.ts', import.meta.url).href}`,
  })
  try {
    await server.signIn()
    const { key } = await server.addWorkspace('sales')
    const talk = openConversation(await server.openSocket(), key)
    expect(await talk.say('hello').ended).toMatchObject({ exitCode: 0 })
    // In the process of the first.
    expect(await talk.say('hello again').ended).toMatchObject({ exitCode: 0 })
  } finally {
    await server.stop()
    await model.close()
  }
  // A line '[trace] prompt: a.ts b.ts' becomes ['a.ts', 'b.ts'], one list per line.
  const traced = (what: string) =>
    [...server.output().matchAll(new RegExp(`^\\[trace\\] ${what}: (.*)$`, 'gm'))].map(([, files]) =>
      files!.split(' '),
    )
  const [prompts, replies, ran] = [traced('prompt'), traced('reply'), traced('ran')]
  expect([prompts.length, replies.length]).toEqual([2, 2])

  const hands = [...new Set([...prompts, ...replies].flat())]
  // Checked both ways: a file that handles a message must be on the map, and a station on the map
  // must have run.
  expect(hands.filter((file) => !stations.includes(file))).toEqual([])
  expect(stations.filter((file) => !ran.flat().includes(file))).toEqual([])
  expect(stations.length).toBeLessThanOrEqual(MOST_STATIONS)
})
