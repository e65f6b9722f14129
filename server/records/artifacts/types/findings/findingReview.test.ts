/*
 * Exercises finding review boards through the artifacts service, from creation over verdicts to
 * archiving, and the normalizing of their payload directly. Most tests create a board, decide on
 * some findings by id and read the state back, using the three helpers at the top. These work on
 * one shared set of test artifacts that is replaced before every test, so boards don't carry over.
 * The ledger, the files of an earlier release and the departure of conversations are reached
 * through the same set.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, test } from 'vitest'
import { encodeProjectKey } from '../../../../workspaces/catalogue/projectKey.ts'
import { createTestArtifacts, type TestArtifacts } from '../../testArtifacts.ts'
import { FINDING_REVIEW, normalizeFindingReviewPayload } from './payload.ts'
import { BOARDS_FOLDER, createReviewBoards } from './reviewBoards.ts'

/**
 * Assigned anew before each test, so the helpers have to read it when they are called, not when
 * the module loads.
 */
let held: TestArtifacts
beforeEach(() => {
  held = createTestArtifacts()
})
afterEach(() => held.end())

const finding = (id: string, more = {}) => ({ id, label: `疑点 ${id}`, code: `C-${id}`, ...more })
// biome-ignore lint/suspicious/noExplicitAny: answers have many shapes
type Answer = any

const create = (data: object): Promise<Answer> =>
  held.create({ artifactType: FINDING_REVIEW, source: { kind: 'data', data } })
/**
 * Takes verdicts as an object from finding id to verdict and makes one row of each entry. What is
 * in source is spread last and goes along with the call, such as who confirmed it.
 */
const decide = (artifactId: string, verdicts: object, source = {}): Promise<Answer> =>
  held.artifacts.recordReviewVerdicts({
    ...held.workspace,
    artifactId,
    verdicts: Object.entries(verdicts).map(([findingId, verdict]) => ({ findingId, verdict })),
    ...source,
  })
const stateOf = async (artifactId: string): Promise<Answer> =>
  ((await held.artifacts.getReviewState({ ...held.workspace, artifactId })) as Answer).state

// Neither of the first two boards has a key, so equal titles and findings must still give two ids;
// otherwise the second batch would start with the verdict on a.
test('batches of the same title keep their own verdicts, and one key makes one board', async () => {
  const findings = [finding('a'), finding('b')]
  const first = await create({ findings })
  await decide(first.artifactId, { a: 'confirmed' })
  const second = await create({ findings })
  expect(second.artifact.title).toBe(first.artifact.title)
  expect(await stateOf(second.artifactId)).toMatchObject({ decided: 0 })
  expect(await stateOf(first.artifactId)).toMatchObject({ decided: 1 })

  // The numeric key comes back as the text '7'. The three calls start together: if looking up the
  // key and saving the board were not one turn, each could find nothing and make a board of its
  // own.
  const data = { findings, dedupeKey: 7 }
  const boards = await Promise.all([create(data), create(data), create(data)])
  expect(new Set(boards.map(({ artifact }) => artifact.id)).size).toBe(1)
  expect(boards.filter(({ reused }) => reused)).toHaveLength(2)
  expect(boards[1]).toMatchObject({
    dedupe: { key: '7', matched: true },
    artifact: { type: 'ui', data: { findings: [{ id: 'a' }, { id: 'b' }] } },
    notice: expect.stringMatching(/没有新建.*已判 0 \/ 共 2.*还没有任何判定/s),
  })
})

test('newer data keeps what was decided, and an archived batch begins anew', async () => {
  const dedupeKey = 'audit/2026-08'
  // Sixty details of 2000 characters make 120,000, the bulk that the reuse below depends on.
  const long = 'x'.repeat(2000)
  const many = Array.from({ length: 60 }, (_, index) => finding(`n${index}`, { detail: long }))
  const { artifactId } = await create({ dedupeKey, findings: [finding('a'), finding('gone'), ...many] })
  // Two rounds on purpose: the second verdict on a becomes revision 2 and supersedes revision 1,
  // and the board stands at round 2.
  await decide(artifactId, { a: 'dismissed', gone: 'confirmed' })
  await decide(artifactId, { a: 'confirmed' })
  // Too large to be kept with the state: the card is made from the payload at hand.
  expect(await create({ dedupeKey, findings: many })).toMatchObject({
    reused: true,
    artifact: { id: artifactId, data: { findings: { length: 60 } } },
  })

  // The reuse before this changed nothing on the board, which still holds 62 findings. Only a
  // comes back, so gone and the 60 others make 61 stale ones, c is added, and progress counts 1 of
  // 2. The new label of a doesn't cost it its verdict.
  const renewed = await create({
    dedupeKey,
    refresh: true,
    findings: [finding('a', { label: '新说法' }), finding('c')],
  })
  expect(renewed).toMatchObject({
    artifactId,
    refreshed: { keptVerdicts: 1, addedFindings: 1, staleFindings: 61 },
    notice: expect.stringContaining('已判 1 / 共 2'),
  })
  // A stale finding takes no verdict any more, and a call without an accepted row doesn't start a
  // round: it stays at 2.
  expect(await decide(artifactId, { gone: 'dismissed' })).toMatchObject({ accepted: 0, round: 2 })
  expect(await stateOf(artifactId)).toMatchObject({
    verdicts: [{ findingId: 'a', label: '新说法', verdict: 'confirmed', revision: 2, supersedes: 1 }],
    pending: [{ findingId: 'c' }],
  })

  // Archiving frees the key, so the second attempt by key finds no board. The archived one can
  // still be read by its id, but takes no more verdicts.
  const archive = (named: object) => held.artifacts.archiveReview({ ...held.workspace, ...named })
  expect(await archive({ dedupeKey })).toMatchObject({ ok: true, state: { archived: true, decided: 1 } })
  expect(await archive({ dedupeKey })).toMatchObject({ ok: false, reason: 'unknown_artifact' })
  expect(await decide(artifactId, { c: 'confirmed' })).toMatchObject({ ok: false })
  // The same key now leads to a new board of generation 2 with an id of its own and nothing
  // decided.
  const next = await create({ dedupeKey, findings: [finding('a')] })
  expect(next).toMatchObject({ dedupe: { generation: 2 }, reviewState: { decided: 0 } })
  expect(next.artifactId).not.toBe(artifactId)
  expect(await stateOf(artifactId)).toMatchObject({ archived: true, decided: 1 })
  // Without an id or a key the state is a list of boards, and the archived one is not in it.
  const open = (await held.artifacts.getReviewState(held.workspace)) as Answer
  expect(open.items.map((item: Answer) => item.artifactId)).toEqual([next.artifactId])
})

// All three boards are shown in both conversations. One has neither key nor verdict, one has a
// verdict, and one has only a key. The key alone is enough to keep a board, since the batch may
// come again.
test('a board on which nobody has decided anything goes with the last conversation that shows it', async () => {
  const { artifacts, env } = held
  const { workspacePath } = held.workspace
  const projectName = encodeProjectKey(workspacePath)
  const findings = [finding('a')]
  const boards = [
    await create({ findings }),
    await create({ findings }),
    await create({ findings, dedupeKey: 'b' }),
  ]
  for (const sessionId of ['s', 't']) {
    for (const { artifact } of boards)
      await artifacts.keepArtifact(artifact, { projectName, sessionId, sourceTool: '' })
  }
  const [left, decided, batch] = boards.map(({ artifactId }) => artifactId)
  await decide(decided, { a: 'confirmed' })
  const open = async () => {
    const { items } = (await artifacts.getReviewState({ workspacePath })) as Answer
    return items.map((item: Answer) => item.artifactId).sort()
  }
  const remove = (sessionId: string) =>
    env.departures.conversation.tell({ projectName, sessionIds: [sessionId], userId: null })
  // Conversation t still shows all three boards, so nothing may go yet.
  await remove('s')
  expect(await open()).toEqual([left, decided, batch].sort())
  // With the last conversation gone, only the board without key and verdict disappears.
  await remove('t')
  expect(await open()).toEqual([decided, batch].sort())
})

// The old records carry just a few fields, and boardOf fills in the rest. No call asks for the
// adoption: creating with the key march has to trigger it, or the board would not be reused.
test('boards of an earlier release are taken over once, from a file that stays as it is', async () => {
  const { paths } = held.env
  const folder = join(paths.getProjectStateDir(encodeProjectKey(held.workspace.workspacePath)), BOARDS_FOLDER)
  const old = (artifactId: string, more = {}) => ({ artifactId, findings: [finding('a')], ...more })
  const instances = [old('artifact_1', { dedupeKey: 'march' }), old('artifact_2', { archived: true })]
  const file = join(folder, 'boards.json')
  const text = JSON.stringify({ version: 1, instances })
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, text)
  expect(await create({ dedupeKey: 'march', findings: [finding('a')] })).toMatchObject({ reused: true })
  expect(await decide('artifact_1', { a: 'confirmed' })).toMatchObject({ accepted: 1 })
  expect(await decide('artifact_2', { a: 'confirmed' })).toMatchObject({ ok: false })
  // Compared as text, so even writing the same data back in another format would fail.
  expect(readFileSync(file, 'utf8')).toBe(text)

  // As after a kill before the note that all of them have files of their own.
  rmSync(join(folder, 'boards-adopted.json'))
  // Boards are created a second time because createBoardFiles remembers which folders it has
  // adopted. With the note removed, the old file is gone through again, and the verdict given
  // since must not be overwritten by the old record of artifact_1.
  await createReviewBoards(held.env).list(held.workspace.workspacePath)
  expect(await stateOf('artifact_1')).toMatchObject({ decided: 1 })
})

/**
 * With the inline prompt a confirmed finding needs one of these option ids: a forged or missing
 * one drops the row. A dismissed finding is taken regardless, and its note is trimmed.
 */
const RESOLUTIONS = { resolutionPrompt: 'inline', resolutionOptions: [{ id: 'reject' }, { id: 'pass' }] }
// Null in the third column means that the row is dropped, so the answer has an empty list of rows.
// It is not an error.
test.each([
  [RESOLUTIONS, { verdict: 'confirmed', resolutionId: 'reject' }, { resolutionId: 'reject' }],
  [RESOLUTIONS, { verdict: 'confirmed', resolutionId: 'forged' }, null],
  [RESOLUTIONS, { verdict: 'confirmed' }, null],
  [RESOLUTIONS, { verdict: 'dismissed', resolutionId: 'reject', note: ' 是误报 ' }, { note: '是误报' }],
  [{}, { verdict: 'confirmed', resolutionId: 'reject' }, null],
  [{}, { verdict: '有误' }, null],
])('a board with %j takes of %j: %j', async (board, row, taken) => {
  const { artifactId } = await create({ ...board, findings: [finding('a')] })
  const verdicts = [{ findingId: 'a', ...row }]
  const answer = await held.artifacts.recordReviewVerdicts({ ...held.workspace, artifactId, verdicts })
  expect(answer).toMatchObject({ rows: taken ? [{ findingId: 'a', verdict: row.verdict, ...taken }] : [] })
})

// Broken references and odd values are mended or dropped, while the payloads in the second half
// are refused as a whole.
test('a payload is taken as far as it holds together', () => {
  const source = { id: 'e', path: 'a.PNG', width: 10, height: 20 }
  const box = { x: 0, y: 0, w: 1, h: 1 }
  // Region r lies on the source other, but the link names e, so regionId becomes null and the
  // quote stays. The view of e has only the row 金额, so the label 税额 goes. The number 0 in the
  // comparison is a value and becomes '0', not a gap.
  const built = normalizeFindingReviewPayload({
    evidenceSources: [source, { ...source, id: 'other' }],
    regions: [{ id: 'r', evidenceId: 'other', bbox: box }],
    structuredViews: [
      { evidenceId: 'e', rows: [{ label: '金额', value: 0 }] },
      { evidenceId: 'none', rows: [] },
    ],
    subjects: [{ id: 's', externalUrl: 'javascript:alert(1)' }],
    findings: [
      {
        ...finding('a', { severity: 'block', subjectId: 'nobody' }),
        evidenceLinks: [{ evidenceId: 'e', regionId: 'r', quote: 'q', rowLabels: ['金额', '税额'] }],
        comparison: [{ label: 'l', actual: 0, expected: '=1+1' }],
      },
    ],
    verdictLabels: { confirmed: '有误', dismissed: '  ', other: 'x' },
  })
  expect(built).toMatchObject({
    verdictLabels: { confirmed: '有误' },
    subjects: [{ label: 's', externalUrl: null }],
    findings: [
      {
        severity: 'warning',
        subjectId: null,
        evidenceLinks: [{ regionId: null, quote: 'q', rowLabels: ['金额'] }],
        comparison: [{ actual: '0', expected: '=1+1' }],
      },
    ],
  })
  // Compared with toEqual, so the order counts too, and neither the unknown severity nor the
  // missing row label may add a warning.
  expect(built.warnings.map(({ code }) => code)).toEqual([
    'dangling_structured_view',
    'dangling_subject_ref',
    'dangling_region_ref',
  ])
  const refused: [payload: object, words: string][] = [
    [{ evidenceSources: [{ ...source, path: 'a.ofd' }] }, 'Rasterize other formats'],
    [{ evidenceSources: [{ ...source, path: undefined }] }, 'needs either path'],
    [{ findings: [] }, 'findings must contain at least one finding'],
    [{ findings: [finding('a'), finding('a')] }, 'findings[].id must be unique'],
    [{ findings: [finding('a', { comparison: [{ label: ' ' }] })] }, 'comparison[0].label is required'],
    [{ dedupeKey: { a: 1 } }, 'dedupeKey must be an opaque string'],
    [{ refresh: true }, 'refresh:true needs a dedupeKey'],
  ]
  // Each payload is laid over one that is valid by itself, so only the field it names can cause
  // the refusal. The words also serve as the message, to tell which case failed.
  for (const [payload, words] of refused) {
    expect(() => normalizeFindingReviewPayload({ findings: [finding('a')], ...payload }), words).toThrow(
      words,
    )
  }
})

/**
 * Spaces and capitals in factType are there to be normalized to audit.finding, and the version in
 * skillRef is cut off for originRef. The source claim.total can't be used and leads to the warning
 * about a dropped field.
 */
const SINK = {
  factType: ' Audit.Finding ',
  subjectKeyFrom: 'finding.document',
  payloadFields: { label: 'finding.label', verdict: 'verdict.verdict', nothing: 'claim.total' },
  verdicts: ['confirmed', 'dismissed'],
  skillRef: '@team/audit@1.2.0',
}

// Finding c has no document and therefore no subject key, so its verdict counts on the board but
// is skipped in the ledger.
it('writes verdicts into the ledger, once each, and leaves the facts of others alone', async () => {
  const { ledger } = held
  const findings = [finding('a', { document: 'D-1' }), finding('b', { document: 'D-2' }), finding('c')]
  const { artifactId, artifact } = await create({ findings, ledgerSink: SINK })
  expect(artifact.data.checks.warnings).toMatchObject([{ code: 'ledger_sink_field_dropped' }])
  const person = { confirmedBy: '周宁', interactionId: 'click-1', projectName: 'sales' }
  const active = () =>
    (ledger.queryFacts() as Answer).facts.map((fact: Answer) => [fact.subjectKey, fact.payload.verdict])

  const first = await decide(artifactId, { a: 'confirmed', c: 'confirmed' }, person)
  expect(first.ledger).toMatchObject({ factType: 'audit.finding', recorded: 1, skipped: 1 })
  expect(first.ledger.facts).toMatchObject([
    { findingId: 'a', cite: expect.stringMatching(/^\[D-1\]\(ledger:/) },
  ])
  expect(ledger.getFactType('audit.finding')).toMatchObject({ origin: 'skill', originRef: '@team/audit' })
  // The same verdict again adds no fact; a changed one corrects the fact, and the subject still
  // has a single active one.
  expect((await decide(artifactId, { a: 'confirmed' }, person)).ledger).toMatchObject({ duplicate: 1 })
  expect((await decide(artifactId, { a: 'dismissed' }, person)).ledger).toMatchObject({ corrected: 1 })
  expect(active()).toEqual([['D-1', 'dismissed']])
  // The state counts facts as they stand now, not the sum of the rounds: the one of a is corrected
  // and no longer counts as recorded.
  expect((await stateOf(artifactId)).ledger).toMatchObject({
    corrected: 1,
    recorded: 0,
    facts: { length: 1 },
  })

  const stamp = {
    factType: 'audit.finding',
    actorKind: 'human',
    confirmedBy: '李',
    confirmationRef: 'by hand',
  }
  // This fact on D-2 doesn't come from the board, so the verdict on b must neither replace nor
  // correct it.
  ledger.recordFact({ ...stamp, subjectKey: 'D-2', payload: { verdict: 'mine' } })
  expect((await decide(artifactId, { b: 'confirmed' }, person)).ledger).toMatchObject({ skipped: 1 })
  // This verdict is not in the sink's list, so the fact of a is voided. For b there is no fact of
  // the board's own to void, and the one recorded by hand stays active.
  const undecided = { a: 'needs_more_evidence', b: 'needs_more_evidence' }
  expect((await decide(artifactId, undecided, person)).ledger).toMatchObject({ voided: 1, skipped: 1 })
  expect(active()).toEqual([['D-2', 'mine']])
})
