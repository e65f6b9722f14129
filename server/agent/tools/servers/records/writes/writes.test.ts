/*
 * Runs the writing tools against the real datasets, ledger and permissions of startRecordsServers,
 * mostly on the dataset "roster". The tests follow one pattern: call a tool and get a preview,
 * have the input approved, call again and look at the answer and the revision. They pin down that
 * an approval holds for one call, one input and one state of the target, that proposals stay
 * outside the data until adopted, and which codes refusals carry.
 */
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { applyTurnRefUpdate } from '../../../../runs/request/sessionTurnRef.ts'
import { startRecordsServers } from '../testRecordsServers.ts'

let given: Awaited<ReturnType<typeof startRecordsServers>>
// Each test gets its own installation, which is why the revisions below can be counted from 0.
beforeEach(async () => {
  given = await startRecordsServers()
})
afterEach(() => given.end())

type Input = Record<string, unknown>

/**
 * The input is spread last, so a test can name another dataset than "roster".
 */
const call = (tool: string, input: Input) => given.records.call(tool, { datasetId: 'roster', ...input })
/**
 * Gives back the input to call the tool with once a person has said yes; it does not write by
 * itself.
 */
const approve = (tool: string, input: Input) =>
  given.records.approve(given.permissions, tool, { datasetId: 'roster', ...input })
/**
 * The whole way of a write: approval first, then the call that uses it up.
 */
const execute = async (tool: string, input: Input) => call(tool, await approve(tool, input))

const person = (id: string, name = '甲') => ({ employee_id: id, name })
const revision = () => given.datasets.getDataset('roster')!.revision
/**
 * What an answer looks like when nothing was written and a person still has to decide.
 */
const preview = { ok: true, executed: false, stage: 'preview', requiresConfirmation: true }

describe('saving', () => {
  it('previews, and writes once what was approved', async () => {
    const payload = person('E-1')
    const seen = await call('save_record', { payload })
    expect(seen).toMatchObject({
      ...preview,
      confirmationPlanId: expect.any(String),
      data: {
        action: 'save_record',
        datasetId: 'roster',
        businessKey: 'E-1',
        revision: 0,
        counts: { insert: 1, update: 0 },
        droppedFields: [],
        summaryLine: '确认后这条记录会存进「花名册」，员工以后可以直接引用它。',
      },
    })
    // An agent can set these flags itself and make up a token. That gets it another preview and
    // leaves the revision at 0.
    const claimed = { payload, dryRun: false, confirmed: true, confirmationToken: `pc_${'0'.repeat(36)}` }
    expect(await call('save_record', claimed)).toMatchObject(preview)
    expect(revision()).toBe(0)

    const approved = await approve('save_record', { payload })
    // Approved for one name and sent with another, the call falls back to a preview. The approval
    // isn't spent by this, since the next call still executes with it.
    expect(await call('save_record', { ...approved, payload: person('E-1', '乙') })).toMatchObject(preview)
    expect(await call('save_record', approved)).toMatchObject({
      ok: true,
      executed: true,
      execution: { outcome: 'executed' },
      data: {
        businessKey: 'E-1',
        changed: true,
        datasetRevision: 1,
        cite: '[E-1](record:roster/E-1)',
        fingerprint: expect.stringMatching(/^[0-9a-f]{12}$/),
        state: 'saved',
        responsible: expect.objectContaining({ name: '小林' }),
      },
    })
    // The same approval a second time is only a preview again, so one yes can't write twice.
    expect(await call('save_record', approved)).toMatchObject(preview)
    expect(revision()).toBe(1)
    // The record now exists, so the line depends on the comparison: another name counts as an
    // update, the same name as neither insert nor update.
    const lineOf = async (name: string) =>
      (await call('save_record', { payload: person('E-1', name) })).data.summaryLine
    expect(await lineOf('乙')).toContain('会更新为新内容')
    expect(await lineOf('甲')).toContain('完全一致')
  })

  it('writes nothing when the dataset has changed while the card was open', async () => {
    const approved = await approve('save_record', { payload: person('E-1') })
    // Somebody else's save raises the revision after the card was made. The approved call then
    // fails as stale and must not overwrite that save.
    given.save('乙', 'E-1')
    expect(await call('save_record', approved)).toMatchObject({
      isError: true,
      error: { code: 'PLAN_STALE' },
    })
    expect(given.find('E-1').payload.name).toBe('乙-E-1')
  })

  it('leaves nothing of the records in the log', async () => {
    await execute('save_record', { payload: person('E-1', 'Zhang San') })
    // Changes the conversation while the server is running. The last log line below has to name
    // "talk-2", so the id can't be fixed when the tools are made.
    applyTurnRefUpdate(given.records.turnRef, { conversationId: 'talk-2' })
    // Lacks the business key and is refused, which shows that a rejection doesn't carry the
    // payload into the log either.
    await call('propose_record', { payload: { name: 'Li Si' } })
    const lines = given.env.logged.filter((line) => line.includes('[SystemMcpTool]'))
    expect(lines.join()).not.toMatch(/payload|Zhang|Li Si/)
    // One save gives two lines, the preview for the approval and the write; the refused proposal
    // gives the third.
    expect(lines).toEqual([
      expect.stringMatching(/conversationId: 'talk'.*outcome: 'preview'.*'read_write'/),
      expect.stringMatching(/dryRun: false.*outcome: 'ok'/),
      expect.stringMatching(/'talk-2'.*'rejected'.*error: 'RECORDS_VALIDATION_FAILED'/),
    ])
  })
})

describe('an import', () => {
  // A string is written as it stands, which allows broken JSON and a byte order mark; anything
  // else is turned into JSON.
  const file = (name: string, contents: unknown) => {
    const path = join(given.workspacePath, name)
    writeFileSync(path, typeof contents === 'string' ? contents : JSON.stringify(contents))
    return path
  }

  it('says how many records it would touch, and takes all or none', async () => {
    given.save('甲', 'E-1')
    const lineOf = async (input: Input) => (await call('import_records', input)).data.summaryLine
    // E-1 is stored and E-2 is new. With replace, giving E-2 alone inserts one and retires E-1,
    // hence 1, 0 and 1.
    expect(await lineOf({ rows: [person('E-2')], mode: 'replace' })).toBe(
      '确认后会向「花名册」写入 1 条、更新 0 条、退掉 1 条，每条都保留修改历史。',
    )
    // Without a mode E-1 stays and is updated, because the fixture saved it under a name other
    // than the one given here.
    expect(await lineOf({ rows: [person('E-1'), person('E-2')] })).toBe(
      '确认后会向「花名册」写入 1 条、更新 1 条，每条都保留修改历史。',
    )
    // The first row is valid and the second has no name. Rows are counted from 1 in the errors, so
    // the faulty one is row 2.
    const rows = [person('E-3'), { employee_id: 'E-4' }]
    expect(await call('import_records', { rows })).toMatchObject({
      isError: true,
      ok: false,
      error: { code: 'RECORDS_VALIDATION_FAILED', errors: [{ row: 2, field: 'name' }] },
    })
    // All 150 rows fail, but the answer lists only the first 100 errors and gives the full number
    // beside them.
    const nameless = Array.from({ length: 150 }, (_, index) => ({ employee_id: `N-${index}` }))
    const { error } = await call('import_records', { rows: nameless })
    expect([error.errors.length, error.errorCount]).toEqual([100, 150])
    // Still the 1 from the save at the start: the valid E-3 was not written along with its faulty
    // neighbour.
    expect(revision()).toBe(1)
  })

  it('takes as many records as there are in a file, if they are those that were approved', async () => {
    // 100 more than a call may carry in rows, so the same records are refused there and accepted
    // from a file.
    const rows = Array.from({ length: 2100 }, (_, index) => person(`E-${index}`))
    expect(await call('import_records', { rows })).toMatchObject({
      error: { code: 'RECORDS_ROWS_TOO_MANY', message: expect.stringContaining('2000') },
    })
    // Tests two things at once: the byte order mark is dropped, and the array is found under
    // "records".
    const filePath = file('rows.json', `\uFEFF${JSON.stringify({ records: rows })}`)
    expect((await call('import_records', { filePath })).data.counts.insert).toBe(2100)

    const approved = await approve('import_records', { filePath })
    // Path and number of rows stay the same and only E-0 gets another name, so it takes the hash
    // to notice that this isn't the approved file.
    file('rows.json', rows.toSpliced(0, 1, person('E-0', '别人')))
    expect(await call('import_records', approved)).toMatchObject({ error: { code: 'PLAN_STALE' } })
    expect(revision()).toBe(0)
    // A fresh approval covers the new contents, and all 2100 records together raise the revision
    // by just one.
    expect(await execute('import_records', { filePath })).toMatchObject({
      executed: true,
      data: { changed: true, datasetRevision: 1, counts: { insert: 2100 } },
    })
    expect(given.find('E-0').payload.name).toBe('别人')
  })

  it('reads files of the workspace and of the master data only', async () => {
    const { env, workspacePath } = given
    const masterData = join(env.paths.getUserDataDir('7'), 'master-data')
    mkdirSync(masterData, { recursive: true })
    const rows = [person('E-1')]
    for (const folder of [masterData, env.root])
      writeFileSync(join(folder, 'rows.json'), JSON.stringify(rows))
    // The link lies in the workspace, but its target lies in the folder above and is therefore out
    // of scope.
    symlinkSync(join(env.root, 'rows.json'), join(workspacePath, 'link.json'))
    expect(await call('import_records', { filePath: join(masterData, 'rows.json') })).toMatchObject(preview)
    // The tools raise these codes without the prefix RECORDS_, which the answer adds. The link
    // given together with rows is reported as ambiguous and not as out of scope, because the
    // sources are compared before the file is touched.
    const refused: [string, Input][] = [
      ['RECORDS_FILE_OUT_OF_SCOPE', { filePath: join(env.root, 'rows.json') }],
      ['RECORDS_FILE_OUT_OF_SCOPE', { filePath: join(workspacePath, 'link.json') }],
      ['RECORDS_FILE_OUT_OF_SCOPE', { filePath: workspacePath }],
      ['RECORDS_FILE_PATH_INVALID', { filePath: 'rows.json' }],
      ['RECORDS_FILE_NOT_FOUND', { filePath: join(workspacePath, 'none.json') }],
      ['RECORDS_FILE_UNREADABLE', { filePath: file('bad.json', '[{') }],
      ['RECORDS_FILE_SHAPE_INVALID', { filePath: file('shape.json', { rows }) }],
      ['RECORDS_ROWS_SOURCE_AMBIGUOUS', { filePath: join(workspacePath, 'link.json'), rows }],
      ['RECORDS_ROWS_SOURCE_AMBIGUOUS', {}],
      ['RECORDS_ROWS_EMPTY', { rows: [] }],
    ]
    for (const [code, input] of refused) {
      expect(await call('import_records', input)).toMatchObject({ isError: true, error: { code } })
    }
  })
})

describe('a proposal', () => {
  it('is kept at once and counts once a person has taken it over', async () => {
    // The name is missing, which a save would refuse. As a proposal it is kept, and the dataset
    // stays at revision 0.
    const first = await call('propose_record', { payload: { employee_id: 'E-1' }, reason: '缺姓名' })
    expect(first).toMatchObject({
      executed: true,
      message: expect.stringContaining('等人来确认'),
      data: { duplicate: false, datasetRevision: 0, state: 'candidate', businessKey: 'E-1' },
    })
    expect(first).not.toHaveProperty('stage')
    expect(given.datasets.listCandidatesByConversation('talk')).toMatchObject([{ reason: '缺姓名' }])
    // The second proposal is complete, yet it doesn't fill in the first: the adoption without a
    // payload below still fails for lack of the name.
    expect((await call('propose_record', { payload: person('E-1') })).data).toMatchObject({ duplicate: true })
    // A key that is held by a proposal can't be saved past it; the proposal has to be decided
    // first.
    expect(await call('save_record', { payload: person('E-1') })).toMatchObject({
      error: { code: 'RECORDS_CANDIDATE_CONFLICT' },
    })

    const adopt = (payload?: Input) => ({ businessKey: 'E-1', ...(payload && { payload }) })
    expect(await call('adopt_record', adopt())).toMatchObject({
      error: { code: 'RECORDS_VALIDATION_FAILED' },
    })
    // A completed record may add fields but not move the proposal to another key.
    expect(await call('adopt_record', adopt(person('E-2')))).toMatchObject({
      error: { code: 'RECORDS_BUSINESS_KEY_MISMATCH' },
    })
    expect(await execute('adopt_record', adopt(person('E-1')))).toMatchObject({
      executed: true,
      message: '已采纳为正式记录，数据集修订号现在是 1。',
      data: { counts: { adopt: 1 }, datasetRevision: 1, state: 'saved' },
    })
    // Once adopted, the key belongs to a saved record and can't be proposed again.
    expect(await call('propose_record', { payload: person('E-1') })).toMatchObject({
      error: { code: 'RECORDS_BUSINESS_KEY_TAKEN' },
    })
  })

  it('is dropped only by a person, and not in the place of another one', async () => {
    const propose = (name: string) => call('propose_record', { payload: person('E-1', name) })
    const discard = { businessKey: 'E-1', reason: '重复' }
    await propose('甲')
    expect(await call('discard_record', { ...discard, dryRun: false, confirmed: true })).toMatchObject(
      preview,
    )
    // This approval is for the first proposal and is kept back until a second one has taken its
    // place.
    const early = await approve('adopt_record', { businessKey: 'E-1' })
    // Discarding is a change, but not one of the data, so changed is true while the revision
    // remains 0.
    expect(await execute('discard_record', discard)).toMatchObject({
      executed: true,
      data: { changed: true, datasetRevision: 0 },
      message: expect.stringContaining('修订号仍是 0'),
    })
    expect(await call('discard_record', discard)).toMatchObject({
      error: { code: 'RECORDS_CANDIDATE_NOT_FOUND' },
    })
    await propose('乙')
    // The revision is 0 as it was at the approval, so only the fingerprint of the proposal can
    // show that the card is out of date.
    expect(await call('adopt_record', early)).toMatchObject({ error: { code: 'PLAN_STALE' } })
    expect(given.find('E-1').status).toBe('candidate')
  })
})

it('writes only into datasets that are in use by the organisation here', async () => {
  // Uses a proposal, which needs no approval, so the refusal comes straight from the check of the
  // dataset.
  const codeOf = async (datasetId: string) => {
    const { error } = await call('propose_record', { datasetId, payload: person('E-1') })
    expect(error.message).toContain('本次未写入')
    return error.code
  }
  expect(await codeOf('foreign')).toBe('RECORDS_DATASET_FOREIGN')
  expect(await codeOf('nowhere')).toBe('RECORDS_DATASET_NOT_FOUND')
  expect(await codeOf('ledger.file_sent')).toBe('RECORDS_RESERVED_DATASET_ID')
  given.datasets.setDatasetStatus('roster', 'deprecated')
  expect(await codeOf('roster')).toBe('RECORDS_DATASET_NOT_ACTIVE')
  // The dataset is still deprecated at this point. The answer is nevertheless about the
  // organisation, because its binding is checked first.
  given.known.binding = null
  expect(await codeOf('roster')).toBe('RECORDS_ORG_UNBOUND')
})

it('says by which field records are still known after a skill has named another', async () => {
  await execute('save_record', { payload: person('E-1') })
  // Registers the dataset again with "code" as its key. The stored record keeps the old key in
  // force, and the note has to say so.
  given.datasets.registerDataset({ ...given.datasets.getDataset('roster')!, businessKey: 'code' })
  const note = expect.stringContaining('每条记录仍要带上「employee_id」')
  // Carries both fields; E-1 is found by employee_id, so this is one update and no insert.
  const payload = { ...person('E-1', '乙'), code: 'X' }
  expect(await call('save_record', { payload })).toMatchObject({
    data: { summaryLine: note, counts: { insert: 0, update: 1 } },
  })
  // With only the new field there is no valid key. The refusal has to name the old one, or the
  // agent couldn't know what to send.
  for (const tool of ['save_record', 'propose_record']) {
    expect(await call(tool, { payload: { name: '丙', code: 'Y' } })).toMatchObject({
      error: { message: note },
    })
  }
})

it('refreshes the file that scripts read after a record was saved', async () => {
  // Unlike in the other tests, the dataset names a file to be materialized, so a save has
  // something to refresh.
  given.datasets.registerDataset({
    id: 'rates',
    declaredBy: 'hr-skill',
    ownerOrgId: 'org-1',
    businessKey: 'id',
    materialize: { file: 'rates.json' },
  })
  const described = () => given.records.call('describe_dataset', { datasetId: 'rates' })
  const path = (await described()).data.materializedPath
  await execute('save_record', { datasetId: 'rates', payload: { id: 'A' } })
  // The save answers without waiting for the file, so the test has to poll for it; a single check
  // right after the call could come too early.
  await expect.poll(() => existsSync(path)).toBe(true)
})
