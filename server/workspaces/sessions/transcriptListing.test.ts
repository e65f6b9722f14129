/*
 * Takes one folder from missing to replaced through both ways of listing: below 100 names each
 * call describes every file anew, while with 2 the three transcripts start a watch.
 */
import { appendFileSync, mkdirSync, renameSync, rmSync, unlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { createListTranscripts } from './transcriptListing.ts'

test.each([100, 2])(
  'changes in a folder are seen, whether it has less than %i transcripts or more',
  async (many) => {
    const env = createTestEnvironment()
    // Stands still, so that no repeated look falls due and the changes below reach a followed
    // folder only through its watch.
    let time = 0
    const listTranscripts = createListTranscripts(env, { many, now: () => time })
    const folder = join(env.root, 'transcripts')
    const at = (name: string) => join(folder, `${name}.jsonl`)
    const sizes = async () =>
      Object.fromEntries((await listTranscripts(folder)).map(({ sessionId, size }) => [sessionId, size]))
    expect(await sizes()).toEqual({})
    mkdirSync(folder)
    for (const name of ['a', 'b', 'c', 'agent-1']) writeFileSync(at(name), '1')
    expect(await sizes()).toEqual({ a: 1, b: 1, c: 1 })

    appendFileSync(at('a'), '2')
    unlinkSync(at('b'))
    renameSync(at('c'), at('d'))
    writeFileSync(at('e'), '123')
    // The system tells of changes in a moment.
    await expect.poll(sizes).toEqual({ a: 2, d: 1, e: 3 })

    // The new folder has another identity, so the old watch is dropped and a full look needs no
    // polling.
    rmSync(folder, { recursive: true })
    mkdirSync(folder)
    for (const name of ['x', 'y', 'z']) writeFileSync(at(name), '1')
    expect(await sizes()).toEqual({ x: 1, y: 1, z: 1 })
    // A day exceeds the ten minutes between full looks; the two calls share one reading.
    time += 24 * 60 * 60_000
    expect(await Promise.all([sizes(), sizes()])).toEqual([
      { x: 1, y: 1, z: 1 },
      { x: 1, y: 1, z: 1 },
    ])
    await env.end()
  },
)
