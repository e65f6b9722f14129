/*
 * Writes small transcripts to a temporary file and reads them back, mostly in chunks of many
 * sizes, to show that chunk borders never change the result. The helper `read` collects the lines
 * and what the two listeners are told. The tests share one file and overwrite it, so they have to
 * run one after another.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ReadJsonlOptions, readJsonlLines } from './readJsonlLines.ts'
import { CLAMPED_STRING_MARKER_RE } from './stringClamper.ts'

let file: string
beforeAll(() => {
  file = join(mkdtempSync(join(tmpdir(), 'transcript-')), 'session.jsonl')
})
afterAll(() => rmSync(join(file, '..'), { recursive: true }))

/** What a reader and its listeners get of a file with these contents. */
async function read(contents: string, options: ReadJsonlOptions = {}) {
  writeFileSync(file, contents)
  const skipped: unknown[] = []
  const clamped: unknown[] = []
  const lines = await Array.fromAsync(
    readJsonlLines(file, {
      // The options are spread after the listeners, so a test can put its own in their place.
      onOversizedLine: (line) => skipped.push(line),
      onClampedLine: (line) => clamped.push(line),
      ...options,
    }),
  )
  // The reader yields lists of lines, which are joined into one here.
  return { lines: lines.flat(), skipped, clamped }
}

/** Chunks of every size, so that each border falls between any two bytes once. */
const CHUNK_SIZES = Array.from({ length: 70 }, (_, index) => index + 1)

test('lines come out whole, wherever a chunk ends', async () => {
  for (const highWaterMark of CHUNK_SIZES) {
    // The letters take three and four bytes, so small chunks cut through them. Empty lines count
    // as lines, a `\r` before the line end is dropped, and the last line needs no end.
    const whole = await read('{"a":"甲😀"}\n\n{"b":1}\r\n\r\nlast 乙', { highWaterMark })
    expect(whole.lines).toEqual(['{"a":"甲😀"}', '', '{"b":1}', '', 'last 乙'])
  }
  // A final line end doesn't begin another, empty line.
  expect((await read('a\n')).lines).toEqual(['a'])
  expect((await read('')).lines).toEqual([])
})

test('lines that begin as nobody wants them are left out, wherever a chunk ends', async () => {
  for (const highWaterMark of CHUNK_SIZES) {
    // `{"b` is shorter than the ignored start and therefore comes out, while the last line is left
    // out even without a line end.
    const { lines } = await read('{"a":1}\n{"b":2}\n{"b\n{"a":3}\n{"b":4}', {
      highWaterMark,
      ignoredStart: '{"b"',
    })
    expect(lines).toEqual(['{"a":1}', '{"b', '{"a":3}'])
  }
})

test('a line over the limit is left out and reported once with its size', async () => {
  for (const highWaterMark of CHUNK_SIZES) {
    // Ten bytes pass and eleven don't. The reported size includes the `\r`: 40 letters of three
    // bytes and one more make 121. The empty third line keeps its number, so the long one is the
    // fourth.
    const limited = await read(`1234567890\n12345678901\n\n${'甲'.repeat(40)}\r\nnext\n12345678901`, {
      highWaterMark,
      maxLineBytes: 10,
    })
    expect(limited.lines).toEqual(['1234567890', '', 'next'])
    expect(limited.skipped).toEqual([
      { lineNumber: 2, bytes: 11 },
      { lineNumber: 4, bytes: 121 },
      { lineNumber: 6, bytes: 11 },
    ])
  }
})

test('long strings are shortened to valid JSON, wherever a chunk ends or a cut falls', async () => {
  // As it stands in the file: escapes of two and of six characters, and letters of several bytes.
  const text = 'ab\\"\\\\c\\u00e9\\n甲😀\\\\\\"\\\\'
  const textBytes = Buffer.byteLength(text)
  const line = `{"short":"x\\"y","long":"${text}","list":["${text}",{"n":[1,true]}]}`
  // The last escape is never cut, so the longest limit that still shortens ends before it.
  for (let maxStringBytes = 5; maxStringBytes <= textBytes - 2; maxStringBytes++) {
    for (const highWaterMark of [1, 2, 3, 7, 4096]) {
      const { lines, clamped, skipped } = await read(`${line}\r\nnext`, {
        highWaterMark,
        maxLineBytes: 40,
        clampOversizedLines: { maxStringBytes, maxOutputBytes: 1000 },
      })
      const entry = JSON.parse(lines[0]!)
      expect(entry).toEqual({ short: 'x"y', long: entry.long, list: [entry.long, { n: [1, true] }] })
      const left = Number(CLAMPED_STRING_MARKER_RE.exec(entry.long)?.[1])
      // Taken from the raw line, before parsing, so that escapes are compared as they stand in the
      // file.
      const kept = lines[0]!.slice(lines[0]!.indexOf('"long":"') + 8, lines[0]!.indexOf('…'))
      expect(text.startsWith(kept)).toBe(true)
      expect(Buffer.byteLength(kept) + left).toBe(textBytes)
      expect(Buffer.byteLength(kept) - maxStringBytes).toBeOneOf([0, 1, 2, 3, 4, 5])
      // The short string takes four bytes and stays below even the smallest limit, so two strings
      // are shortened. The first size counts the `\r`, the second doesn't.
      expect(clamped).toEqual([
        {
          lineNumber: 1,
          bytes: Buffer.byteLength(line) + 1,
          clampedBytes: Buffer.byteLength(lines[0]!),
          clampedStrings: 2,
        },
      ])
      expect([lines[1], lines.length, skipped.length]).toEqual(['next', 2, 0])
    }
  }
})

test('a line that stays too long is skipped, and one that breaks off is left to its reader', async () => {
  // Each entry is below 20 bytes, so there is nothing to shorten and the whole stays above the 200
  // allowed.
  const many = JSON.stringify(Array.from({ length: 100 }, (_, index) => `entry ${index}`))
  const broken = `{"data":"${'x'.repeat(300)}`
  const { lines, skipped, clamped } = await read(`${many}\n${broken}\n{}\n`, {
    maxLineBytes: 100,
    clampOversizedLines: { maxStringBytes: 20, maxOutputBytes: 200 },
  })
  // The string never ends, so it is cut without a marker and not counted as shortened: 9 bytes
  // before it and 20 of it make 29.
  expect(lines).toEqual([`{"data":"${'x'.repeat(20)}`, '{}'])
  expect(skipped).toEqual([{ lineNumber: 1, bytes: many.length }])
  expect(clamped).toEqual([{ lineNumber: 2, bytes: broken.length, clampedBytes: 29, clampedStrings: 0 }])
})

test('listeners that fail, callers that stop early and files that are missing', async () => {
  const onOversizedLine = () => {
    throw new Error('listener')
  }
  // What a listener throws doesn't keep the next line from coming out.
  expect((await read('too long\nok\n', { maxLineBytes: 3, onOversizedLine })).lines).toEqual(['ok'])

  writeFileSync(file, 'a\n'.repeat(100_000))
  for await (const lines of readJsonlLines(file)) {
    expect(lines[0]).toBe('a')
    break
  }
  // The missing file shows as a rejection of the first `next`, not as a throw from the call
  // itself.
  await expect(readJsonlLines(`${file}.missing`).next()).rejects.toMatchObject({ code: 'ENOENT' })
})
