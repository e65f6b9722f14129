/*
 * Exercises reading through a real submit: one folder with a long text, a table and two unreadable
 * files is delivered, then read back from revision 1. The deliveries are set up anew before each
 * test and ended after it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestDeliveries, type TestDeliveries } from '../testDeliveries.ts'

let it: TestDeliveries
beforeEach(() => {
  it = createTestDeliveries()
})
afterEach(() => it.end())

test('a delivered file is read page by page, as what it is', async () => {
  // That is 75000 bytes at 3 per character, so a page of 32768 bytes ends inside a character. The
  // pages start at 0, 32766 and 65532.
  const text = '一二三四五'.repeat(5000)
  // Counts 102 rows: the header, the quoted row and 100 short ones.
  const cells = `name,note\n"a ""quoted"" one","x,\ny"\n${'more,\n'.repeat(100)}`
  it.write({
    'w/index.html': text,
    'w/t.csv': cells,
    'w/p.pdf': Buffer.from([0x25, 0, 0xff]),
    'w/b.xlsx': 'PK',
  })
  const { deliveryId } = await it.submit('w/')
  const read = (path?: string, offset?: number) =>
    it.deliveries.readDeliveryRevision({
      projectName: it.name,
      deliveryId: deliveryId!,
      revision: 1,
      path,
      offset,
    })
  let whole = ''
  let offset: number | null = 0
  while (offset !== null) {
    const page = await read(undefined, offset)
    if (page.kind !== 'text') throw new Error(page.kind)
    whole += page.text
    offset = page.nextOffset
  }
  expect(whole === text).toBe(true)
  expect(await read('t.csv')).toMatchObject({
    kind: 'table',
    rowCount: 102,
    withdrawn: false,
    rows: expect.arrayContaining([['a "quoted" one', 'x,\ny']]),
  })
  expect(await read('p.pdf')).toMatchObject({ kind: 'unreadable', path: 'p.pdf' })
  expect(await read('b.xlsx')).toMatchObject({ kind: 'unreadable' })
  await expect(read('gone')).rejects.toMatchObject({ code: 'DELIVERY_NOT_FOUND' })
})
