/*
 * Runs the creation, delivery and listing of artifacts against a workspace on disk that is made
 * anew for each test. The cases follow a source from its kind (data, file, folder or envelope) to
 * the answer, and then read the error log and the listing to see what was left behind. Contracts
 * are made with the real normalizer, so its rules are tested along with the gateway.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { normalizeSkillArtifactContract } from '../contracts/skillContract.ts'
import { createTestArtifacts, type TestArtifacts } from '../testArtifacts.ts'
import { countTextRows, parseDelimitedPreview } from './fileContents.ts'

let held: TestArtifacts
beforeEach(() => {
  held = createTestArtifacts()
})
afterEach(() => held.end())

// biome-ignore lint/suspicious/noExplicitAny: answers have many shapes
type Answer = any
const create = (source: object, more: object = {}): Promise<Answer> => held.create({ source, ...more })
/**
 * Reads the log of the same workspace, so a test sees only the errors that it caused itself.
 */
const errors = async (more = {}): Promise<Answer> =>
  held.artifacts.getRecentArtifactErrors({ ...held.workspace, userId: 1, ...more })

const HTML = '<!doctype html><p>hi</p>'
// An object in the third column is a partial match of the artifact, and a string is part of the
// message of a refusal. The fourth is set where wrapped data was accepted after unwrapping: the
// notice must then name the place, such as `source.data.markdown`. An unknown primitive isn't
// refused but becomes a 'file'.
test.each<[primitive: string | undefined, data: unknown, artifact: object | string, notice?: string]>([
  [undefined, '# hi', { type: 'report', data: { markdown: '# hi' }, preview: { fallbackMarkdown: '# hi' } }],
  ['report', { markdown: '# hi' }, { type: 'report', data: { markdown: '# hi' } }, 'source.data.markdown'],
  [
    'report',
    { steps: [], total: 9 },
    "'report' needs source.data to be a Markdown string, but received object with keys [steps, total]",
  ],
  [undefined, HTML, { type: 'html', spec: { html: HTML } }],
  ['html', { html: HTML }, { type: 'html', spec: { html: HTML } }, 'source.data.html'],
  ['html', { title: 'a', body: 'b' }, 'needs source.data to be a complete self-contained HTML string'],
  [
    'table',
    { columns: ['a'], rows: [{ a: 1 }] },
    { data: { columns: [{ key: 'a', label: 'a' }], rowCount: 1 } },
  ],
  [undefined, [{ a: 1 }, { b: 2 }], { type: 'table', data: { columns: [{ key: 'a' }], rowCount: 2 } }],
  ['table', '| a |', 'needs source.data to be {columns, rows} or an array'],
  ['hologram', { a: 1 }, { type: 'file', data: { a: 1 } }],
])('data for %s: %j', async (preferredPrimitive, data, expected, notice) => {
  const making = create({ kind: 'data', data }, { artifactType: 'plain.thing', preferredPrimitive })
  if (typeof expected === 'string') {
    await expect(making).rejects.toMatchObject({
      code: 'INVALID_DATA_SHAPE',
      message: expect.stringContaining(expected),
    })
    // A refusal must also leave exactly one entry in the log, with the artifact type that was
    // asked for.
    const entry = { source: 'gateway_log', kind: 'INVALID_DATA_SHAPE', artifactType: 'plain.thing' }
    expect(await errors()).toMatchObject({ errors: [entry], counts: { gatewayErrors: 1, returned: 1 } })
    return
  }
  const answer = await making
  expect(answer.artifact).toMatchObject({ artifactType: 'plain.thing', ...expected })
  expect(answer.notice ?? '').toContain(notice ?? '')
  // Data that was accepted with a notice is logged as well, while data in the right shape leaves
  // no entry.
  expect((await errors()).errors).toHaveLength(notice ? 1 : 0)
})

test('a file that is only shown gets an identity; one that is finished is delivered', async () => {
  // The second cell contains a comma and doubled quotes, so splitting at commas alone would break
  // it. With 300 rows the file exceeds the preview.
  const rows = Array.from({ length: 300 }, (_, index) => `${index},"x, ""y"""`)
  // The header of the table is `a,`: its second column has no name and must get one, which shows
  // up as `column_2`.
  held.write({ 'out/表.csv': `a,\n${rows.join('\n')}`, 'out/page/index.html': HTML, 'out/note.md': '# n' })
  const file = { kind: 'file', path: 'out/表.csv' }
  // The purpose 'review' makes this a file that is only shown. All 300 rows are counted, but the
  // artifact carries just 200 of them.
  const shown = (await create(file, { purpose: 'review' })).artifact
  expect(shown).toMatchObject({
    type: 'table',
    title: '表.csv',
    displayTier: 'gallery',
    data: { rowCount: 300, rows: { length: 200 }, file: { path: 'out/表.csv', mimeType: 'text/csv' } },
    fileRefs: [{ path: 'out/表.csv', version: 1, cite: expect.stringContaining('[表.csv](file:') }],
  })
  expect(shown.data.rows[0]).toEqual({ a: '0', column_2: 'x, "y"' })

  // An absolute path is accepted when it lies in the workspace. No purpose is given, and the file
  // is delivered with a first revision.
  const delivered = await create({ kind: 'file', path: join(held.workspace.workspacePath, 'out/note.md') })
  expect(delivered).toMatchObject({
    ok: true,
    delivery: { status: 'published', revision: 1 },
    artifact: { id: `delivery:${delivered.delivery.deliveryId}`, fileRefs: [{ revision: 1 }] },
  })
  // A delivered file is referred to by its revision; its content isn't copied into the artifact.
  expect(delivered.artifact).not.toHaveProperty('data')
  const folder = { kind: 'directory', root: 'out/page' }
  expect(await create(folder)).toMatchObject({ artifact: { type: 'html', bundle: { root: 'out/page' } } })
  // The folder exists but its entry page doesn't. That is reported as a failed delivery in the
  // answer, not as an exception.
  expect(await create({ ...folder, root: 'out', entry: 'none.html' })).toMatchObject({
    ok: false,
    artifact: null,
    delivery: { status: 'failed' },
  })
  // A folder can't be merely shown, so the same source that was delivered above is refused for a
  // review.
  await expect(create(folder, { purpose: 'review' })).rejects.toThrow('只能用于正式交付')
})

test('nothing outside of the workspace is reached, by whichever way', async () => {
  const { workspacePath } = held.workspace
  // A sibling of the workspace, so `../secret` leads to it and its path shares the parent folder.
  const outside = join(dirname(workspacePath), 'secret')
  mkdirSync(outside)
  // This path looks as if it were inside, so comparing path texts alone would let it through.
  symlinkSync(outside, join(workspacePath, 'link'))
  const review = { purpose: 'review' }
  // Three ways out: climbing up, following the link, and an absolute path. None of the files
  // exists, so the refusal must come from the path check and not from a failed read.
  for (const path of ['../secret/a.json', 'link/a.json', join(outside, 'a.json')]) {
    for (const kind of ['file', 'artifact_json']) {
      await expect(create({ kind, path }, review), path).rejects.toThrow('Artifact path escapes workspace')
    }
  }
  await expect(create({ kind: 'magic' })).rejects.toThrow('Unsupported artifact source kind: magic')
  // Valid JSON data isn't enough for this kind: it must be an envelope.
  await expect(create({ kind: 'artifact_json', data: { a: 1 } })).rejects.toThrow(
    'not a valid ArtifactEnvelope',
  )
})

test('what skills have promised is what they hand over', async () => {
  // One contract with two promises, built strict or loose, so the same breach can be compared
  // under both.
  const contractOf = (strict: boolean, skillName: string) =>
    normalizeSkillArtifactContract(
      {
        metadata: {
          artifacts: {
            strict,
            final: { artifactType: 'audit.book', preferredPrimitive: 'workbook' },
            review: [{ type: 'audit.board', purpose: 'review' }],
          },
        },
      },
      { skillName },
    )
  // The ending decides the primitive here: the HTML file conflicts with the promised workbook, and
  // the other one fits although its content is just 'x'.
  held.write({ 'a.html': HTML, 'a.xlsx': 'x' })
  const deliver = (path: string, artifactType: string, strict: boolean) =>
    create(
      { kind: 'file', path },
      { artifactType, contractContext: { contracts: [contractOf(strict, 'audit')] } },
    )
  await expect(deliver('a.html', 'audit.book', true)).rejects.toThrow(
    /preferred_primitive_mismatch .*primitive="html"; allowed primitives: workbook.*skill contract: audit\./,
  )
  // The message lists `audit.board` first although `final` is written first above, because the
  // normalizer reads `review` before `final`.
  await expect(deliver('a.xlsx', 'other', true)).rejects.toThrow(
    'artifact_type_not_declared (artifactType="other"; declared types: audit.board, audit.book)',
  )
  // Only an artifact that keeps the promise is marked as bound to the contract.
  expect((await deliver('a.xlsx', 'audit.book', true)).artifact).toMatchObject({
    artifactType: 'audit.book',
    contract: { status: 'bound', skillNames: ['audit'] },
  })
  // The same kind of breach without strictness: the artifact is made, the answer warns, and no
  // binding is recorded.
  const loose = await deliver('a.html', 'other', false)
  expect(loose).toMatchObject({ ok: true, warning: expect.stringContaining('other') })
  expect(loose.artifact).not.toHaveProperty('contract')
})

test('a run keeps what it has made, and is listed with the files that lie about', async () => {
  const { artifacts, routines, workspace } = held
  expect(await artifacts.listArtifacts({ ...workspace, userId: 1 })).toMatchObject({ items: [] })
  // Must come before the first `getRunStore`: it shows that listing alone doesn't create a store.
  expect(routines.hasRunStore(workspace.workspacePath)).toBe(false)
  const store = routines.getRunStore(workspace.workspacePath)
  const { id: runId } = store.createRun({ workspaceId: 'w', triggerType: 'manual' })
  await create({ kind: 'data', data: '# one' }, { runId, title: 'One' })
  // Stored text that is no envelope must still be listed; having no title, it is recognized by its
  // summary.
  store.addArtifact(runId, 'log', null, 'plain text')
  // A minimal envelope whose media reference is missing, which is what the error query at the end
  // has to find.
  const broken = {
    protocol: 'mivo-artifact',
    id: 'x',
    title: 'Two',
    mediaRefs: [{ id: 'm', status: 'missing' }],
  }
  held.write({ 'artifacts/two.json': JSON.stringify(broken), 'artifacts/p.png': 'x', 'p.png': 'x' })
  // Two artifacts of the run and two workspace files make four, so a limit of 3 has to cut the
  // list and say so. The counts still cover all four.
  const listed = (await artifacts.listArtifacts({ ...workspace, userId: 1, limit: 3 })) as Answer
  expect(listed).toMatchObject({
    counts: { returned: 3, taskRunArtifacts: 2, workspaceFiles: 2 },
    truncated: true,
  })
  const all = ((await artifacts.listArtifacts({ ...workspace, userId: 1 })) as Answer).items
  // `p.png` was written in two folders but is listed once.
  expect(all.map(({ title, summary }: Answer) => title ?? summary).sort()).toEqual([
    ...['One', 'Two', 'p.png', 'plain text'],
  ])
  // The run's log and the envelope lying in the workspace both feed this answer, though it is
  // asked for one run.
  expect((await errors({ runId })).errors).toMatchObject([
    { source: 'task_event', kind: 'artifact_created' },
    { source: 'artifact_media_ref', message: 'Artifact media reference is missing' },
  ])
})

test('tables in text form', async () => {
  // The same table with and without a final line break, and an empty file: a last line counts
  // either way, and an empty file has no rows.
  held.write({ 'a.csv': 'x\n1', 'b.csv': '', 'c.csv': 'x\n1\n' })
  const rows = ['a.csv', 'b.csv', 'c.csv'].map((name) =>
    countTextRows(join(held.workspace.workspacePath, name)),
  )
  expect(await Promise.all(rows)).toEqual([2, 0, 2])
  // Covers four oddities at once. Of two columns named `a` the later one wins, so the row `1,2,3`
  // gives '2' and its surplus cell is dropped. The blank line is skipped, and the short row `4`
  // has no second cell, hence ''.
  expect(parseDelimitedPreview('a,a\r\n\r\n1,2,3\n4', ',', 5).rows).toEqual([{ a: '2' }, { a: '' }])
})
