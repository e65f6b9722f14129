import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../../base/testEnvironment.ts'
import { startTestToolServer } from '../frame/testToolServer.ts'
import { createDocumentServer } from './documentServer.ts'
import { createPdfDocuments } from './pdf/pdfDocuments.ts'
import { draw, makePdf, SCANNED_PAGE } from './testPdf.ts'

let env: TestEnvironment
let folder: string
let server: Awaited<ReturnType<typeof startTestToolServer>>
beforeEach(async () => {
  env = createTestEnvironment()
  folder = join(env.root, 'sales')
  mkdirSync(folder)
  server = await startTestToolServer('document', createDocumentServer(env), { workspacePath: folder })
})
afterEach(async () => {
  await server.end()
  await env.end()
})

const save = (name: string, contents: Buffer) => writeFileSync(join(folder, name), contents)
const cells = [
  ['Item', 'Count'],
  ['Apples', '3'],
  ['Pears', '12'],
  ['Plums', '7'],
]
const table = cells.flatMap((row, line) =>
  row.map((text, column) => draw(text, { x: 72 + column * 120, y: 600 - line * 18 })),
)
/** "采购合同" three times as GBK, in a font that only the reader's own tables can tell. */
const CHINESE = draw(`<${'b2c9b9babacfcdac'.repeat(3)}>`, { font: 'F2' })

test('texts and tables are read page by page, and the whole stays at hand', async () => {
  const words = 'Every page of this contract has some words. '
  save('a.bin', makePdf(draw('Invoice 7', { size: 20 }) + table.join(''), draw(words.repeat(40))))
  save('合同.pdf', makePdf(CHINESE))
  const markdown = await server.call('extract_pdf_markdown', { filePath: 'a.bin', maxChars: 1000 })
  expect(markdown).toMatchObject({
    ok: true,
    pdf: { pageCount: 2, pagesWithTables: [1] },
    extraction: { truncated: true, pages: null, pageNumberBase: 1 },
  })
  const { text, cachePath, fullLength, omittedChars } = markdown.extraction
  expect(text).toMatch(/^<!-- page 1 -->\n# Invoice 7.*\|Apples\|3\|/s)
  expect([text.length, readFileSync(join(folder, cachePath), 'utf8').length]).toEqual([
    ...[fullLength - omittedChars, fullLength],
  ])
  const one = await server.call('extract_pdf_text', { filePath: join(folder, 'a.bin'), pages: [2, 2] })
  expect(one.extraction).toMatchObject({ pages: [2], text: expect.stringMatching(/^Every page/) })
  for (const tool of ['extract_pdf_text', 'extract_pdf_markdown']) {
    const { extraction } = await server.call(tool, { filePath: '合同.pdf' })
    expect(extraction.text).toContain('采购合同')
  }
  expect(env.logged.at(-1)).toMatch(/resultSize: \d+/)
})

test('whoever can’t be helped here is told what to do', async () => {
  save('scan.pdf', makePdf(SCANNED_PAGE, draw('A receipt with few words'), SCANNED_PAGE))
  save('picture.pdf', Buffer.from('89504e470d0a1a0a0000', 'hex'))
  save('broken.pdf', Buffer.from('%PDF-1.7\nnothing'))
  const text = (filePath: string, pages?: number[]) => server.call('extract_pdf_text', { filePath, pages })
  expect(await server.call('inspect_pdf', { filePath: 'scan.pdf' })).toMatchObject({
    ok: true,
    support: { nativeTextExtraction: true, ocrRequired: true },
  })
  expect(await text('scan.pdf', [2])).toMatchObject({ ok: true })
  expect(await text('scan.pdf', [3, 2])).toMatchObject({
    reason: 'ocr_required',
    ocr: { pagesNeedingOcr: [3] },
  })
  expect(await text('picture.pdf')).toMatchObject({ reason: 'file_is_image', actualMimeType: 'image/png' })
  const broken = await text('broken.pdf')
  expect(broken).toMatchObject({
    reason: 'invalid_pdf',
    message: expect.stringContaining(`（${broken.detail}）`),
  })

  save('hostile.pdf', makePdf(draw('a', { size: 1 }).repeat(1_500_000)))
  const patient = createPdfDocuments(env, { limitMs: 1500 })
  expect(await patient.extractPdfText({ workspacePath: folder, filePath: 'hostile.pdf' })).toMatchObject({
    reason: 'invalid_pdf',
    detail: expect.stringContaining('已中止'),
  })
})

test('only files of the workspace are read, and nothing is written elsewhere', async () => {
  const outside = join(env.root, 'outside')
  mkdirSync(outside)
  writeFileSync(join(outside, 'a.pdf'), makePdf(draw('secret')))
  symlinkSync(join(outside, 'a.pdf'), join(folder, 'link.pdf'))
  for (const filePath of ['link.pdf', '../outside/a.pdf', join(outside, 'a.pdf'), 'none.pdf']) {
    const answer = await server.call('extract_pdf_text', { filePath, workspacePath: outside })
    expect(answer, filePath).toMatchObject({
      isError: true,
      text: expect.stringContaining('outside the current workspace'),
    })
  }
  save('a.txt', Buffer.from('text'))
  expect((await server.call('inspect_pdf', { filePath: 'a.txt' })).text).toContain('Only PDF files')
  save('b.pdf', makePdf(draw('A receipt with few words')))
  rmSync(join(folder, '.cache'), { recursive: true, force: true })
  symlinkSync(outside, join(folder, '.cache'))
  expect(await server.call('extract_pdf_text', { filePath: 'b.pdf' })).toMatchObject({ isError: true })
})
