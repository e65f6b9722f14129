/*
 * Checks two kinds of preview: the first rows of workbooks, read from files saved in the test
 * environment, and HTML documents served by a small Fastify application. Each test gets a fresh
 * environment whose settings keep the HTML limits low enough to reach. The workbook tests compare
 * what is read and how failures are reported. The HTML test is one long sequence in which later
 * steps depend on which documents were registered before, and in what order.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { utils, write } from '@e965/xlsx'
import Fastify from 'fastify'
import { zipSync } from 'fflate'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { createHtmlPreviews } from './htmlPreviews.ts'
import { createBuildWorkbookPreview } from './workbookPreview.ts'

let env: TestEnvironment
beforeEach(() => {
  // At most three documents at a time and nine million bytes for each, so that a fourth document
  // pushes one out.
  env = createTestEnvironment({
    ARTIFACT_HTML_PREVIEW_MAX_ENTRIES: '3',
    ARTIFACT_HTML_PREVIEW_MAX_BYTES: '9000000',
  })
})
afterEach(async () => {
  vi.useRealTimers()
  await env.end()
})

function save(name: string, contents: Uint8Array): string {
  const path = join(env.root, name)
  writeFileSync(path, contents)
  return path
}

test('the first rows of a workbook are read beside the server', async () => {
  // An empty first row, a heading that occurs twice and one that is blank: the headings have to be
  // found in the second row and made distinct.
  const rows = [
    [],
    ['名称', '数量', '数量', ''],
    ['苹果', 3, new Date(Date.UTC(2026, 1, 3)), true],
    ['梨', 4],
  ]
  const book = utils.book_new()
  utils.book_append_sheet(book, utils.aoa_to_sheet(rows, { cellDates: true, dateNF: 'yyyy-mm-dd' }), '数据')
  // 500 rows below the heading against a limit of two, so this sheet has to come back as truncated
  // with its full count.
  utils.book_append_sheet(book, utils.aoa_to_sheet([['a'], ...Array(500).fill(['x'])]), 'long')
  utils.book_append_sheet(book, utils.aoa_to_sheet([[1]]), 'third')
  const preview = createBuildWorkbookPreview(env)
  // The same book in two file formats must give the same preview.
  for (const bookType of ['xlsx', 'biff8'] as const) {
    const path = save(`book.${bookType}`, write(book, { type: 'buffer', bookType }))
    const { sheetNames, previewedSheetNames, previewSheets } = await preview(path, {
      maxRows: 2,
      maxSheets: 2,
    })
    expect([sheetNames, previewedSheetNames]).toEqual([
      ['数据', 'long', 'third'],
      ['数据', 'long'],
    ])
    // A repeated or blank heading gets its column number into the key: the second 数量 stands in
    // column 3 and becomes `数量_3`, the blank one becomes `column_4`. The label keeps the original
    // text. Neither the empty row nor the headings count as rows.
    expect(previewSheets.数据, bookType).toMatchObject({
      columns: [{ key: '名称' }, { key: '数量' }, { key: '数量_3', label: '数量' }, { key: 'column_4' }],
      rowsPreview: [
        { 名称: '苹果', 数量: '3' },
        { 名称: '梨', 数量: '4' },
      ],
      rowCount: 2,
      truncated: false,
    })
    expect(previewSheets.long).toMatchObject({ rowsPreview: { length: 2 }, rowCount: 500, truncated: true })
  }
})

test('a workbook that can’t be read costs nothing but its preview', async () => {
  const preview = createBuildWorkbookPreview(env)
  // A tiny archive with nine bytes in it; only the size noted in its directory is changed
  // afterwards, so a refusal must come from that number.
  const bomb = Buffer.from(zipSync({ '[Content_Types].xml': new Uint8Array(9) }))
  // As its directory says, it holds 400 MB.
  bomb.writeUInt32LE(400_000_000, bomb.indexOf('PK\x01\x02', 0, 'latin1') + 24)
  const failed = (message: string) =>
    expect.objectContaining({ code: 'WORKBOOK_PREVIEW_FAILED', message: expect.stringContaining(message) })
  await expect(preview(save('bomb.xlsx', bomb))).rejects.toEqual(failed('解压后过大'))
  await expect(preview(join(env.root, 'none.xlsx'))).rejects.toEqual(failed('no such file'))
  // With one millisecond the time runs out first, so the error has to be the timeout and not the
  // unreadable file.
  await expect(preview(save('a.xlsx', Buffer.from('PK')), { timeoutMs: 1 })).rejects.toMatchObject({
    code: 'WORKBOOK_PREVIEW_TIMEOUT',
  })
})

test('HTML is shown under an address of its own, as long as it is wanted', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const previews = createHtmlPreviews(env)
  // Larger than the preview limit, so that a document of 9,000,001 bytes reaches the route and
  // gets its own answer instead of being turned away by Fastify.
  const app = Fastify({ bodyLimit: 10_000_000 })
  // Gives every reply a policy that forbids scripts. The preview route has to replace it, or the
  // document's own scripts would not run.
  app.addHook(
    'onRequest',
    async (_request, reply) => void reply.header('content-security-policy', "script-src 'none'"),
  )
  await app.register(previews.previewRoutes)
  await app.register(previews.registerRoutes)
  const url = '/api/artifact-html-preview'
  const register = async (html: unknown) =>
    (await app.inject({ method: 'POST', url, payload: { html } })).json()
  const show = async (address: string) => app.inject(address)

  const long = `<p>合同</p>${'x'.repeat(3_000_000)}`
  const first = await register(long)
  expect(first).toMatchObject({ ok: true, url: `${url}/${first.previewId}` })
  const shown = await show(first.url)
  expect([shown.body === long, shown.headers['content-type']]).toEqual([true, 'text/html; charset=utf-8'])
  const policy = String(shown.headers['content-security-policy'])
  // Its forms are heard by its scripts, and lead nowhere.
  expect(first.sandbox).toMatch(/^allow-scripts allow-forms\b/)
  expect(policy).toMatch(new RegExp(`; form-action 'none'; .*; sandbox ${first.sandbox}$`))
  expect(policy).not.toContain('allow-same-origin')
  expect(await register(' ')).toMatchObject({ code: 'HTML_REQUIRED' })
  expect(await register('x'.repeat(9_000_001))).toMatchObject({ code: 'HTML_TOO_LARGE' })

  const second = await register('b')
  await register('c')
  // Registering the same text again keeps its address and moves it to the end, so the order is now
  // `b`, `c`, long. With `d` there are four, and `b` as the oldest goes.
  expect((await register(long)).previewId).toBe(first.previewId)
  await register('d')
  expect([(await show(first.url)).statusCode, (await show(second.url)).statusCode]).toEqual([200, 404])

  // One that lies in two workspaces goes with the last of them.
  for (const workspace of ['sales', 'orders']) previews.describeHtmlFilePreview('d', workspace)
  // Equal text leads to the same address, and registering through the route adds no workspace. The
  // document still belongs to `sales` and `orders`, so it outlives the first removal and goes with
  // the second.
  const { url: ofBoth } = await register('d')
  const statuses: number[] = []
  for (const workspace of ['sales', 'orders']) {
    previews.forgetPreviews(workspace)
    statuses.push((await show(ofBoth)).statusCode)
  }
  expect(statuses).toEqual([200, 404])
  // An hour is past the default lifetime of thirty minutes.
  vi.setSystemTime(Date.now() + 3600_000)
  const gone = await show(first.url)
  expect([gone.statusCode, gone.body]).toEqual([404, expect.stringContaining('预览链接已过期')])
  await app.close()
})
