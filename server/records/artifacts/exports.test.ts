/*
 * Checks the export of cards as pictures, CSV and Markdown. The exporter is built once with
 * in-memory replacements for the query results, the media store and the network, so each case is
 * settled by the card and the order alone. The pure text functions are called directly.
 */
import { expect, test } from 'vitest'
import { AppError } from '../../base/errors.ts'
import {
  artifactToCsv,
  artifactToMarkdown,
  createExportArtifact,
  getImageExtensionFromSrc,
} from './exports.ts'

const PIXEL = Buffer.from('89504e470d0a1a0a', 'hex')
const order = { projectName: 'sales', actor: { workspacePath: '/sales' } }
/**
 * The only address that answers; others get a 404 from the fake fetch below.
 */
const web = new Map([['https://x.example/a.JPEG?size=2', PIXEL]])
const exportArtifact = createExportArtifact(
  {
    connectors: {
      async requireQueryResult(queryId, { workspacePath }) {
        // The rows depend on the query and on the workspace, which lets a test show that the actor
        // is passed through.
        if (queryId === 'q.1' && workspacePath === '/sales') return { rows: [{ a: 1 }, { a: 2 }] } as never
        throw new AppError('NOT_FOUND', 'Query result not found', { statusCode: 404 })
      },
    },
  },
  { readMedia: async (_, id) => (id === 'kept' ? { name: 'kept.webp', bytes: PIXEL } : null) },
  async (address) => {
    // A miss is an answer with `ok: false` and not an exception, so the exporter itself must turn
    // it into its 502.
    const body = web.get(address)
    return { ok: Boolean(body), status: body ? 200 : 404, headers: {}, body: body ?? Buffer.alloc(0) }
  },
)

test.each<[image: object | string, expected: object]>([
  [
    { src: '/api/…?mediaToken=…', mediaRefId: 'kept' },
    { extension: 'webp', mimeType: 'image/webp' },
  ],
  [
    { data: `data:image/png;base64,${PIXEL.toString('base64')}` },
    { extension: 'png', mimeType: 'image/png' },
  ],
  ['https://x.example/a.JPEG?size=2', { extension: 'jpg', mimeType: 'application/octet-stream' }],
  ['https://x.example/gone.gif', { statusCode: 502, message: 'Failed to download image: 404' }],
  ['data:image/png;charset=x;base64,AA', { statusCode: 400 }],
  ['file:///etc/passwd', { statusCode: 400 }],
  [{ alt: 'none' }, { statusCode: 400, message: 'No image source found in artifact' }],
])('the picture of %j: %j', async (image, expected) => {
  // The empty first image checks that entries without a source are skipped and don't end the
  // search.
  const artifact = { type: 'image', data: { images: [{}, image] } }
  // A rejection is turned into a value, so one table can hold files and refusals alike.
  const file = await exportArtifact(artifact, order).catch((error) => error)
  // A `statusCode` in the expectation marks a refusal. Otherwise the bytes must match too,
  // whichever way they came.
  expect(file).toMatchObject('statusCode' in expected ? expected : { ...expected, content: PIXEL })
})

test('a drawing that says "100%" is taken as it is', async () => {
  // `%3C` has to be decoded while the bare percent sign after 100 stays. A plain
  // `decodeURIComponent` over the whole text would throw on it.
  const artifact = { type: 'image', spec: { src: 'data:image/svg+xml,%3Csvg width="100%"/>' } }
  const drawing = { extension: 'svg', content: Buffer.from('<svg width="100%"/>') }
  expect(await exportArtifact(artifact, order)).toMatchObject(drawing)
})

test('a table of a database brings its rows, for whoever may see them', async () => {
  // The card holds columns but no rows, so its rows have to come from the query; having them then
  // makes CSV the default format.
  const card = { dataRef: 'mivo-data://query/q.1', spec: { columns: [{ key: 'a' }] }, data: {} }
  expect(await exportArtifact(card, order)).toMatchObject({ extension: 'csv', content: 'a\n1\n2' })
  // The same card from another workspace: the connector's 404 must arrive as it is, not as an
  // empty table.
  const elsewhere = { ...order, actor: { workspacePath: '/other' } }
  await expect(exportArtifact(card, elsewhere)).rejects.toMatchObject({ statusCode: 404 })
})

test('tables and everything else as text', () => {
  // Columns come from the keys of the first row. The second row has null for `b` and no `a`, so
  // both cells are empty and only the comma is left.
  expect(artifactToCsv({ data: { rows: [{ a: 'x,y', b: { c: 1 } }, { b: null }] } })).toBe(
    'a,b\n"x,y","{""c"":1}"\n,',
  )
  // The declared column selects: `a` is left out although the row has it, and a line break forces
  // quotes.
  expect(artifactToCsv({ spec: { columns: [{ key: 'b' }] }, rows: [{ a: 1, b: 'l\n' }] })).toBe('b\n"l\n"')
  const columns = ['a', 'b'].map((key) => ({ key, label: key }))
  expect(artifactToCsv({ data: { columns, rows: [{ a: 1 }, { a: 2, b: 3 }] } })).toBe('a,b\n1,\n2,3')
  expect(artifactToCsv({})).toBe('')
  expect(artifactToMarkdown({})).toBe('# Artifact\n\n```json\n{}\n```\n')
  expect(artifactToMarkdown({ title: 'T', summary: 'S' })).toMatch(/^# T\n\nS\n\n```json\n\{\n {2}"title"/)
  expect(getImageExtensionFromSrc('data:image/svg+xml,<svg/>')).toBe('svg')
})
