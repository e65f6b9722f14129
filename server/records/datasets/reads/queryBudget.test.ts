/*
 * Pins down how a page of records is cut to a byte budget and how a single oversized record is
 * shrunk. The tests build records of known size, then compare what comes back and measure it with
 * jsonBytes. They go from whole pages to the first record of a page, to single fields and at last
 * to a record of which hardly anything can stay.
 */
import { expect, test } from 'vitest'
import { fitRecordsToBudget, jsonBytes, shrinkRecordToFit } from './queryBudget.ts'

const KiB = 1024
const page = { envelope: { total: 30 }, mapRecord: (record: Shown) => record, hardCapBytes: 160 * KiB }
interface Shown {
  businessKey: string
  payload: object
  cite?: string
  citeHref?: string
}
/**
 * The character takes three bytes in UTF-8, so sizes counted in characters would come out at a
 * third.
 */
const record = (businessKey: string, length: number): Shown => ({
  businessKey,
  payload: { text: '记'.repeat(length) },
})

test('a page ends before the record that no longer fits', () => {
  const rawRecords = Array.from({ length: 30 }, (_, index) => record(`E-${index}`, 3333))
  const fitted = fitRecordsToBudget({ ...page, rawRecords, budgetBytes: 48 * KiB })
  // A record is 9,999 bytes of text and 43 of JSON around it. Four make 40,168 bytes; a fifth
  // would bring 50,210, over the 49,152 allowed.
  expect(fitted).toMatchObject({ stoppedByBudget: true, shrunk: 0, records: rawRecords.slice(0, 4) })
  expect(jsonBytes({ ...page.envelope, records: fitted.records })).toBeLessThanOrEqual(48 * KiB)
})

test('the first record always comes, shrunk only where the cap is hard', () => {
  const rawRecords = [record('E-1', 100 * KiB), record('E-2', 1)]
  const inline = fitRecordsToBudget({ ...page, rawRecords, budgetBytes: 48 * KiB })
  // 100 KiB characters of three bytes each, and two for the quotes.
  const omittedFields = [{ field: 'text', bytes: 300 * KiB + 2 }]
  // The empty object matches any record: what counts is that shrinking the first made room for a
  // second.
  expect(inline).toMatchObject({
    shrunk: 1,
    records: [{ businessKey: 'E-1', payload: {}, omittedFields }, {}],
  })
  // Without shrinking, the first record comes whole although it alone exceeds the budget, and the
  // page ends there.
  const whole = fitRecordsToBudget({ ...page, rawRecords, budgetBytes: 48 * KiB, shrinkOversize: false })
  expect(whole).toEqual({ records: [rawRecords[0]], stoppedByBudget: true, shrunk: 0 })
})

test('whole fields go, the largest first, and what is left is exact', () => {
  const payload = { small: 'ok', large: 'x'.repeat(300_000), middle: 'y'.repeat(20_000) }
  const shrunk = shrinkRecordToFit({ businessKey: 'E-1', payload }, 50_000)
  expect(shrunk).toEqual({
    businessKey: 'E-1',
    payload: { small: payload.small, middle: payload.middle },
    omittedFields: [{ field: 'large', bytes: 300_002 }],
  })
  // The limit is inclusive: a budget of exactly the shrunk size changes nothing, one byte less
  // costs another field.
  expect(shrinkRecordToFit({ businessKey: 'E-1', payload }, jsonBytes(shrunk))).toEqual(shrunk)
  expect(shrinkRecordToFit({ businessKey: 'E-1', payload }, jsonBytes(shrunk) - 1)).toMatchObject({
    payload: { small: 'ok' },
  })
})

test('a record that can’t be made to fit leaves its key and its citation', () => {
  // Naming 20,000 omitted fields would itself take far more than 4 KiB, so the list of them can't
  // be kept either.
  const payload = Object.fromEntries(Array.from({ length: 20_000 }, (_, index) => [`field-${index}`, 'xx']))
  const cited = { businessKey: 'E-1', payload, cite: '[E-1](record:r/E-1)', citeHref: 'record:r/E-1' }
  const shrunk = shrinkRecordToFit(cited, 4 * KiB)
  expect(shrunk).toMatchObject({
    businessKey: 'E-1',
    cite: cited.cite,
    citeHref: cited.citeHref,
    oversize: true,
  })
  expect(shrunk).not.toHaveProperty('payload')
  expect(jsonBytes(shrunk)).toBeLessThanOrEqual(4 * KiB)
})
