/*
 * Calls the dataset tools on a started test server and holds their answers to expected shapes,
 * from listing through paged queries to files written for scripts. Each test gets its own server
 * in `given`, which the helpers read when called, so they work inside a test and not while the
 * suite is being declared. Records are set up directly on the datasets or through `given`, and the
 * tools then have to report that state. Output files are read back from disk and compared with the
 * answer.
 */
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { actor } from '../../../../../records/datasets/testDatasets.ts'
import type { TestAnswer } from '../../frame/testToolServer.ts'
import { startRecordsServers } from '../testRecordsServers.ts'

let given: Awaited<ReturnType<typeof startRecordsServers>>
beforeEach(async () => {
  given = await startRecordsServers()
})
afterEach(() => given.end())

const call = (tool: string, input: object = {}) => given.records.call(tool, { ...input })
/**
 * The input is spread last, so a test can name another dataset than roster.
 */
const query = (input: object = {}) => call('query_records', { datasetId: 'roster', ...input })

/**
 * Registers notes before importing into it. Keys are padded to four digits so that text order is
 * also number order: E-0009 comes before E-0010. An empty note leaves the field out of the rows,
 * and `more` can add to or override the declaration.
 */
function fill(count: number, note = '', more: object = {}) {
  const rows = Array.from({ length: count }, (_, index) => ({
    employee_id: `E-${String(index).padStart(4, '0')}`,
    name: `甲${index}`,
    level: 3,
    ...(note && { note }),
  }))
  given.datasets.registerDataset({
    id: 'notes',
    label: '备注',
    declaredBy: 'hr-skill',
    businessKey: 'employee_id',
    ...more,
  })
  given.datasets.importRecords({ datasetId: 'notes', rows, actor, unbounded: true })
}

const keysOf = ({ data }: TestAnswer): string[] =>
  data.records.map(({ businessKey }: { businessKey: string }) => businessKey)

describe('the datasets', () => {
  it('are listed for the organisation that this installation is bound to', async () => {
    // Once foreign is deprecated the default listing has one dataset left, while status all still
    // finds both. The count follows the limit: 1 with limit 1, 2 without it.
    given.datasets.setDatasetStatus('foreign', 'deprecated')
    const { data } = await call('list_datasets')
    expect(data).toMatchObject({ enabled: true, orgId: 'org-1', count: 1 })
    expect(data.datasets[0]).toEqual({
      id: 'roster',
      label: '花名册',
      ownerOrgId: 'org-1',
      declaredBy: 'hr-skill',
      declaredVersion: null,
      currentSourceKind: 'declared',
      revision: 0,
      status: 'active',
    })
    expect((await call('list_datasets', { status: 'all', limit: 1 })).data.count).toBe(1)
    expect((await call('list_datasets', { status: 'all' })).data.count).toBe(2)
  })

  it('are described with what they hold, and nobody takes a mistyped id for a missing one', async () => {
    given.save('甲', 'E-1')
    given.datasets.proposeRecord({ datasetId: 'roster', payload: { employee_id: 'E-2' }, actor })
    // The capital in Roster is normalised away, so the answer carries the id roster. The proposed
    // E-2 counts as a candidate and not as a record.
    expect((await call('describe_dataset', { datasetId: 'Roster' })).data).toMatchObject({
      found: true,
      id: 'roster',
      businessKey: 'employee_id',
      recordCount: 1,
      candidateCount: 1,
      schema: { fields: expect.any(Array) },
      materializedPath: null,
    })
    // A well-formed id that nobody registered is a successful answer with found false; one with
    // spaces is an error. The codes thrown in the tools come out with RECORDS_ in front.
    for (const tool of ['describe_dataset', 'query_records']) {
      expect(await call(tool, { datasetId: 'nowhere' })).toMatchObject({
        ok: true,
        data: { enabled: true, found: false, datasetId: 'nowhere' },
      })
      expect(await call(tool, { datasetId: 'NOT AN ID' })).toMatchObject({
        isError: true,
        ok: false,
        error: { code: 'RECORDS_DATASET_ID_INVALID', message: expect.stringContaining('本次未查询') },
      })
    }
    expect(await query({ datasetId: 'foreign' })).toMatchObject({
      error: { code: 'RECORDS_DATASET_FOREIGN', message: expect.stringContaining('本次未查询') },
    })
  })

  // The dataset of org-2 is still described, record count included, but without the path of its
  // file.
  it.each([
    ['org-1', expect.stringMatching(/notes\.json$/)],
    ['org-2', null],
  ])('of %s are described with the file of their records: %s', async (ownerOrgId, materializedPath) => {
    fill(1, '', { ownerOrgId, materialize: { file: 'notes.json' } })
    const { data } = await call('describe_dataset', { datasetId: 'notes' })
    expect(data).toMatchObject({ found: true, recordCount: 1, materializedPath })
  })
})

describe('a query', () => {
  it('tells of each record whether it counts, and of an earlier version only what it said', async () => {
    // The order makes the state: the first save is revision 1 and gets confirmed, the second is
    // revision 2, so the confirmation lags behind and the record is confirmed_drifted. Neither
    // confirming nor proposing raises the revision.
    given.save('甲', 'E-1')
    given.confirm('E-1')
    given.save('乙', 'E-1')
    given.datasets.proposeRecord({ datasetId: 'roster', payload: { employee_id: 'E-2' }, actor })
    const { data } = await query({ fields: ['name', 'level'] })
    expect(data).toMatchObject({
      datasetRevision: 2,
      atRevision: null,
      status: 'saved',
      total: 1,
      fields: ['name', 'level'],
      returned: 1,
      hasMore: false,
      nextOffset: null,
    })
    // No level was saved, so the payload has just the name, although `fields` above still echoes
    // both.
    expect(data.records).toEqual([
      {
        businessKey: 'E-1',
        payload: { name: '乙-E-1' },
        revision: 2,
        updatedAt: expect.any(String),
        cite: '[E-1](record:roster/E-1)',
        citeHref: 'record:roster/E-1',
        fingerprint: expect.stringMatching(/^[0-9a-f]{12}$/),
        state: 'confirmed_drifted',
        responsible: expect.objectContaining({ name: '周宁' }),
        inUserWords: expect.objectContaining({ conclusion: expect.stringContaining('还没有人确认') }),
        confirmation: expect.objectContaining({ confirmedRevision: 1 }),
      },
    ])
    // Peeked at before the queries below, since each of them records a read as well.
    expect(given.telemetry.peekDatasetReads('talk')).toEqual([{ datasetId: 'roster', revision: 2 }])
    const past = await query({ atRevision: 1 })
    // toEqual fails on extra fields, so this also proves that a past version comes without
    // fingerprint, state, responsible person or confirmation.
    expect(past.data.records).toEqual([
      {
        businessKey: 'E-1',
        payload: { employee_id: 'E-1', name: '甲-E-1' },
        revision: 1,
        updatedAt: expect.any(String),
        cite: '[E-1](record:roster/E-1)',
        citeHref: 'record:roster/E-1',
      },
    ])
    expect(keysOf(await query({ status: 'candidate' }))).toEqual(['E-2'])
    // An unknown status is answered like saved, not with an error or an empty page.
    expect(keysOf(await query({ status: 'whatever' }))).toEqual(['E-1'])
  })

  it('ends a page where it gets too long, and leads on from there', async () => {
    // This character takes three bytes in UTF-8, so a note is 3,000 bytes and 48 KiB (49,152
    // bytes) can hold at most 16 such records. The 200 rows therefore need many pages, though the
    // limit would allow one.
    fill(200, '备'.repeat(1000))
    const seen: string[] = []
    for (let offset: number | null = 0; offset !== null; ) {
      const answer = await query({ datasetId: 'notes', offset })
      const { returned, nextOffset, hasMore, notice } = answer.data
      expect(Buffer.byteLength(JSON.stringify(answer))).toBeLessThan(48 * 1024)
      expect([hasMore, nextOffset]).toEqual(
        offset + returned < 200 ? [true, offset + returned] : [false, null],
      )
      if (hasMore) expect(notice).toContain(`下一页用 offset=${nextOffset}`)
      else expect(notice).toBeUndefined()
      seen.push(...keysOf(answer))
      offset = nextOffset
    }
    // Both checks are needed: 200 distinct keys show that none was skipped between pages, and a
    // length of 200 that none came twice.
    expect(new Set(seen).size).toBe(200)
    expect(seen).toHaveLength(200)
  })

  it('leaves the largest fields out of a record that is too long alone, and says so', async () => {
    fill(1, 'x'.repeat(400_000))
    const { data } = await query({ datasetId: 'notes' })
    // The size is that of the field as JSON: 400,000 letters and two quotes.
    expect(data.records[0]).toMatchObject({
      payload: { name: '甲0' },
      omittedFields: [{ field: 'note', bytes: 400_002 }],
    })
    expect(data.records[0].payload).not.toHaveProperty('note')
    expect(data.notice).toContain('不要当作这些字段为空')
  })
})

describe('a query for a script', () => {
  const read = (name: string) => readFileSync(join(given.workspacePath, name), 'utf8')
  const save = (name: string, more: object = {}) =>
    query({ datasetId: 'notes', outputFile: join(given.workspacePath, name), ...more })

  it('writes the page whole', async () => {
    // The notes of one page come to 200 × 4,000 = 800,000 bytes, far too much for an inline answer
    // but well under the 32 MiB for a file. So the page ends at the default limit of 200, and 10
    // records remain.
    fill(210, 'x'.repeat(4000))
    const answer = await save('out/page.json')
    const text = read('out/page.json')
    expect(answer.data).toMatchObject({
      total: 210,
      returned: 200,
      hasMore: true,
      nextOffset: 200,
      savedTo: {
        path: join(given.workspacePath, 'out/page.json'),
        records: 200,
        bytes: Buffer.byteLength(text),
        sha256: createHash('sha256').update(text).digest('hex'),
      },
    })
    expect(answer.data).not.toHaveProperty('records')
    const { ok, data } = JSON.parse(text)
    expect([ok, data.records.length, data.records[199].payload.note.length]).toEqual([true, 200, 4000])
    // Nothing may be left beside the page, such as a temporary file from the atomic write.
    expect(readdirSync(join(given.workspacePath, 'out'))).toEqual(['page.json'])
  })

  it('writes all pages as one state of the dataset', async () => {
    fill(450)
    // The key sorts between E-0000 and E-0001, which shows below whether candidates are merged in
    // key order or merely appended.
    given.datasets.proposeRecord({ datasetId: 'notes', payload: { employee_id: 'E-0000a' }, actor })
    const all = { allPages: true, limit: 100 }
    const pagesOf = async (more: object) => {
      const { data } = await save('all.json', { ...all, ...more })
      const pages: TestAnswer[] = JSON.parse(read('all.json'))
      expect(data.savedTo).toMatchObject({
        shape: 'array_of_receipts',
        pages: pages.length,
        records: data.total,
      })
      // Revision and total are joined into one string, so a single distinct value means that all
      // pages agree on both.
      expect(new Set(pages.map((page) => `${page.data.datasetRevision} ${page.data.total}`)).size).toBe(1)
      return { pages, keys: pages.flatMap(keysOf) }
    }
    const saved = await pagesOf({})
    // 450 records at 100 a page make five pages, the last with 50.
    expect(saved.pages.map(({ data }) => data.offset)).toEqual([0, 100, 200, 300, 400])
    expect(new Set(saved.keys).size).toBe(450)
    // Deleted after the import, so revision 1 must still give all 450 keys, while the present with
    // candidates goes from E-0000a straight to E-0002.
    given.datasets.deleteRecord({ datasetId: 'notes', businessKey: 'E-0001', actor })
    expect((await pagesOf({ atRevision: 1 })).keys).toEqual(saved.keys)
    expect((await pagesOf({ status: 'all' })).keys.slice(0, 3)).toEqual(['E-0000', 'E-0000a', 'E-0002'])
    expect((await pagesOf({ status: 'candidate' })).keys).toEqual(['E-0000a'])
  })

  it('writes nowhere but into the workspace', async () => {
    fill(1)
    const { workspacePath, env } = given
    writeFileSync(join(env.root, 'outside.json'), 'kept')
    // Three kinds of link: to a file that exists, to one that does not, and to a folder outside.
    // Writing through the second would create gone.json.
    symlinkSync(join(env.root, 'outside.json'), join(workspacePath, 'link.json'))
    symlinkSync(join(env.root, 'gone.json'), join(workspacePath, 'dangling.json'))
    symlinkSync(env.root, join(workspacePath, 'linked'))
    mkdirSync(join(workspacePath, 'folder.json'))
    const codeOf = async (outputFile: string) => {
      const { error } = await query({ datasetId: 'notes', outputFile })
      expect(error.message).toContain('未落盘')
      return error.code
    }
    for (const name of ['link.json', 'dangling.json', 'folder.json', 'page.txt']) {
      expect(await codeOf(join(workspacePath, name))).toBe('RECORDS_OUTPUT_PATH_INVALID')
    }
    expect(await codeOf('page.json')).toBe('RECORDS_OUTPUT_PATH_INVALID')
    // Appended below with a plain slash rather than join, which would fold the `..` away before
    // the tool saw it. The .System entry covers a protected name in other letter case and below
    // the top folder.
    const elsewhere = ['../outside.json', 'linked/outside.json', 'linked/new/a.json', '.sorvane/a.json']
    for (const name of [
      ...elsewhere,
      'a/.System/b.json',
      '../sales-2/a.json',
      '.claude/settings.json',
      '.task/tasks.json',
    ]) {
      expect(await codeOf(`${workspacePath}/${name}`)).toBe('RECORDS_OUTPUT_OUT_OF_SCOPE')
    }
    expect(readFileSync(join(env.root, 'outside.json'), 'utf8')).toBe('kept')
    // A refused call must not leave folders behind either: linked/new/a.json would have made `new`
    // outside the workspace.
    const made = [join(env.root, 'new'), join(env.root, 'gone.json'), join(workspacePath, '.sorvane')]
    expect(made.filter((path) => existsSync(path))).toEqual([])
  })
})

it('says of a switched-off ledger that it is off, and nothing of what it holds', async () => {
  // Switched while the server runs, and back on at the end, so the tools have to look at the
  // variable on each call and not once at the start.
  given.env.variables.LEDGER_ENABLED = 'false'
  const off = { ok: true, data: { enabled: false, reason: expect.stringContaining('LEDGER_ENABLED=false') } }
  expect(await call('list_datasets')).toEqual(off)
  expect(await query()).toEqual(off)
  const payload = { employee_id: 'E-1', name: '甲' }
  // Confirmed and not a dry run, so it is the switch that holds this write back.
  const claimed = { datasetId: 'roster', payload, dryRun: false, confirmed: true }
  expect(await call('save_record', claimed)).toEqual(off)
  given.env.variables.LEDGER_ENABLED = 'true'
  expect((await call('list_datasets')).data.count).toBe(2)
})
