/*
 * Lets an agent make cards through a running server and checks what is told, stored, shown and
 * removed. A test hands converse's say a list of steps; the scripted model takes one step from the
 * shared plan per request and turns it into a tool call or into speech, until the plan is empty.
 * say then picks its own requests out of the model's record and returns what the agent was told
 * and what its calls gave back. Since the plan and the server are shared, turns must run one after
 * the other. One test restarts the server and puts the new one in the shared variable, so helpers
 * read it at each call.
 */
import { spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { markdown, writeFiles } from '../server/office/skills/testSkills.ts'
import { openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'
import { startToolHub } from './kit/toolHub.ts'

const CREATE = 'mcp__artifact__create_artifact'
const SCAN = 'mcp__scanner__read'

/** What the agent does next, one step after the other: makes an artifact, uses a skill or a shell, scans, or speaks. */
let plan: (Record<string, unknown> | string)[] = []
let model: ScriptedModel
let server: RunningServer

beforeAll(async () => {
  model = await startScriptedModel((request) => {
    // Requests carrying this tag are not steps of the conversation. Answering them elsewhere keeps
    // them from using up a step of the plan.
    if (request.said.includes('<conversation_data>')) return obedientModel(request)
    // An empty plan yields plain speech, which makes no further call and so lets the turn end.
    const step = plan.shift() ?? 'That is all'
    if (typeof step === 'string' && step !== SCAN) return step
    if (typeof step === 'string') return { toolCalls: [{ name: SCAN, input: {} }] }
    // The keys of a step choose its tool: { skill: 'audit' } calls Skill, { command: 'echo x' }
    // calls Bash, and anything else goes to the artifact tool as its input.
    const name = 'skill' in step ? 'Skill' : 'command' in step ? 'Bash' : CREATE
    return { toolCalls: [{ name, input: step }] }
  })
  server = await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  await server.signIn()
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

const at = (key: string, path: string) => `/api/projects/${encodeURIComponent(key)}${path}`

const artifactsOf = async (key: string, sessionId: unknown) =>
  (await server.json('GET', at(key, `/sessions/${sessionId}/artifacts`))).artifacts

async function converse(key: string) {
  const conversation = openConversation(await server.openSocket(), key)
  return {
    /** Lets the agent work through the plan, and answers what it was told and what its calls gave back. */
    async say(words: string, ...steps: typeof plan) {
      // The model's record spans all tests, so the slice from here on holds just what came in
      // during this turn.
      const before = model.requests.length
      plan = [...steps]
      await conversation.say(words).ended
      const own = model.requests
        .slice(before)
        .filter(({ path, said }) => path === '/v1/messages' && !said.includes('<conversation_data>'))
      // The results of a call arrive with the next request: four calls followed by closing words
      // make five requests, of which the last four bring one answer each.
      const results = own.flatMap(({ toolResults }) => toolResults.map(({ text }) => text))
      // Successful calls answer in JSON, while refusals may be plain text and stay strings, so a
      // test can match either.
      const answers = results.map((text) => (text.startsWith('{') ? JSON.parse(text) : text))
      return { told: own.map(({ said }) => said), answers }
    },
    // A getter, because converse returns before anything has been said; the id is read when a test
    // asks for it.
    get sessionId() {
      return conversation.sessionId
    },
    get artifacts() {
      return artifactsOf(key, conversation.sessionId)
    },
  }
}

const REVIEW = 'evidence.finding-review'
const findings = [
  { id: 'f1', label: '金额不符' },
  { id: 'f2', label: '重复报销' },
]
/**
 * Whatever is passed in lands inside the data beside the findings, which is where dedupeKey and
 * refresh are expected.
 */
const board = (more: object = {}) => ({
  source: { kind: 'data', data: { findings, ...more } },
  artifactType: REVIEW,
})

test('a board comes only when somebody has asked for it, and then it must', async () => {
  const { key, folder } = await server.addWorkspace('核实')
  const { say } = await converse(key)
  writeFileSync(join(folder, 'payload.json'), JSON.stringify({ findings }))
  const envelope = { protocol: 'mivo-artifact', artifactType: REVIEW, data: { findings } }
  writeFileSync(join(folder, 'envelope.json'), JSON.stringify(envelope))
  // The same board by four roads: inline data, a file with the bare data, an inline envelope and a
  // file with the envelope. The words about the weather ask for no board, so each must be turned
  // down, and the agent hears them without any addition.
  const small = await say(
    '今天天气不错',
    board(),
    { source: { kind: 'file', path: 'payload.json' }, artifactType: REVIEW },
    { source: { kind: 'artifact_json', data: envelope } },
    { source: { kind: 'file', path: 'envelope.json' } },
  )
  expect(small.answers).toHaveLength(4)
  for (const answer of small.answers) expect(answer).toContain('trigger-gated')
  expect(small.told[0]).toBe('今天天气不错')

  // The first step only speaks. The turn must not end there: the model is asked again with a
  // reminder of the duty, and the board that follows fulfils it.
  const asked = await say('帮我核实一下这些疑点', 'I would rather not', board())
  expect(asked.told[0]).toMatch(/verify one by one.*artifact-specs\/evidence.finding-review.md.*疑点$/s)
  expect(asked.told[1]).toMatch(/本次运行携带尚未履行的硬性产出义务.*必须同时传 artifactType/s)
  expect(asked.answers).toMatchObject([{ ok: true, artifact: { type: 'ui', artifactType: REVIEW } }])
  const manual = readFileSync(join(folder, '.kavro/artifact-specs/evidence.finding-review.md'), 'utf8')
  expect(manual).toContain('dedupeKey')

  // Two refusals make two requests, so the reminder comes once and does not loop. The thanks
  // afterwards arrive bare, which shows that the unmet duty does not carry over into the next
  // turn.
  const declined = await say('再核实一下这些疑点', 'No', 'Still no')
  expect(declined.told).toHaveLength(2)
  expect((await say('谢谢')).told).toEqual(['谢谢'])
})

test('verdicts and cards outlive a power cut, and damaged files', async () => {
  const { key, folder } = await server.addWorkspace('断电')
  const conversation = await converse(key)
  // 100,000 random bytes make 200,000 hex digits, enough for the tool's answer to leave the
  // content out. The card itself must still hold all of it, which is compared after the restart.
  const markdown = `# 报告\n${randomBytes(100_000).toString('hex')}`
  const { answers } = await conversation.say(
    '核实这些疑点',
    { source: { kind: 'data', data: markdown }, preferredPrimitive: 'report', title: '长报告' },
    board({ dedupeKey: 'batch-1' }),
  )
  expect(answers[0]).toMatchObject({
    notice: expect.stringContaining('较长'),
    artifact: { contentOmitted: true },
  })
  const { artifactId } = answers[1]
  // Called without verdicts it sends a body without that field, which must give 400 and not count
  // as an empty list.
  const submit = (verdicts?: object[], id = artifactId) =>
    server.request('POST', at(key, `/artifacts/${id}/review-verdicts`), { verdicts })
  // The board has no finding "gone", so one of the two verdicts is accepted, and the progress
  // stands at 1 decided of 2.
  const taken = await submit([
    { findingId: 'f1', verdict: 'confirmed', note: '属实' },
    { findingId: 'gone', verdict: 'confirmed' },
  ])
  expect(await taken.json()).toMatchObject({
    ok: true,
    artifactType: REVIEW,
    round: 1,
    accepted: 1,
    ledger: null,
    rows: [{ findingId: 'f1', revision: 1, note: '属实' }],
    progress: { decided: 1, total: 2 },
  })
  // Killed and not stopped, so nothing can be written on the way out: what is found after the
  // restart was on disk when the verdicts were answered.
  await server.kill()
  server = await server.restart()
  await server.signIn()

  const state = async (id = artifactId) =>
    (await server.json('GET', at(key, `/artifacts/${id}/review-state`))).state
  expect(await state()).toMatchObject({ rounds: 1, verdicts: [{ findingId: 'f1', verdict: 'confirmed' }] })
  // A verdict on an unknown finding is no error, it just counts for nothing; an unknown card,
  // below, is a 404 with a reason.
  expect(await (await submit([{ findingId: 'gone', verdict: 'confirmed' }])).json()).toMatchObject({
    accepted: 0,
  })
  expect((await submit()).status).toBe(400)
  const unknown = await submit([{ findingId: 'f1', verdict: 'confirmed' }], 'artifact_x')
  expect([unknown.status, await unknown.json()]).toEqual([
    404,
    { ok: false, reason: 'unknown_artifact', artifactId: 'artifact_x' },
  ])
  expect(await conversation.artifacts).toMatchObject([{ data: { markdown } }, { id: artifactId }])

  // Newer data shows in every conversation that has the board.
  const later = await converse(key)
  // The same dedupeKey makes this the same board, and refresh replaces its data: the card in the
  // first conversation grows from 2 findings to 3.
  const newer = {
    findings: [...findings, { id: 'f3', label: '新疑点' }],
    dedupeKey: 'batch-1',
    refresh: true,
  }
  await later.say('核实这些疑点', board(newer))
  const [, card] = await conversation.artifacts
  expect(card.data.findings).toHaveLength(3)

  const states = join(server.workspaceRoot, '.system', 'projects')
  const files = readdirSync(states, { recursive: true }).map((path) => join(states, String(path)))
  // The name alone could fit other boards, so the file must also mention this card's id.
  const isOurs = (path: string) =>
    /board-\w+\.json$/.test(path) && readFileSync(path, 'utf8').includes(artifactId)
  const file = files.find(isOurs)!
  // JSON that breaks off in the middle, as a write cut short would leave it.
  writeFileSync(file, '{"findings": [')
  const again = await converse(key)
  const next = await again.say('核实这些疑点', board({ dedupeKey: 'batch-1' }))
  // The board can be made again under its old key and starts with nothing decided. The damaged
  // file keeps its content, so the new state must have gone somewhere else.
  expect(next.answers[0]).toMatchObject({ ok: true, reviewState: { decided: 0 } })
  expect(await state(next.answers[0].artifactId)).toMatchObject({ dedupeKey: 'batch-1' })
  expect(readFileSync(file, 'utf8')).toBe('{"findings": [')
  // Neither cards nor states may litter the user's folder; the one entry allowed there is .kavro.
  expect(readdirSync(folder)).toEqual(['.kavro'])

  // The server has to be down before its database is overwritten, so that it meets the damage when
  // it opens the file.
  await server.stop()
  const cards = join(dirname(file), '../artifacts.sqlite')
  writeFileSync(cards, 'no database')
  server = await server.restart()
  await server.signIn()
  // With the database unreadable the list is empty instead of failing, and sessions can still be
  // deleted. The damaged file is kept under another name until the project itself goes.
  expect(await conversation.artifacts).toEqual([])
  await server.json('DELETE', at(key, `/sessions/${conversation.sessionId}`))
  const kept = readdirSync(dirname(cards)).find((name) => name.includes('.sqlite.damaged-'))!
  expect(readFileSync(join(dirname(cards), kept), 'utf8')).toBe('no database')
  await server.json('DELETE', at(key, ''), { deleteWorkspace: true, force: true })
  expect(existsSync(dirname(cards))).toBe(false)
})

test('a skill that is strict about its cards keeps nobody else from making theirs', async () => {
  const { key, folder } = await server.addWorkspace('审计')
  // The front matter declares a strict contract whose final card is audit.book, a type that the
  // notes below do not have.
  const declared = 'metadata: { artifacts: { strict: true, final: { artifactType: audit.book } } }'
  writeFiles(join(server.workspaceRoot, '.system', 'skills'), {
    'audit/SKILL.md': markdown(`description: Audits.\n${declared}`, 'Audit.'),
  })
  await server.json('POST', '/api/workspace-skills/mount', { workspace: folder, skillName: 'audit' })
  const { say } = await converse(key)
  const note = { source: { kind: 'data', data: '# 笔记' }, artifactType: 'any.note' }
  // The very same note is sent before and after the skill is used. The first passes and the second
  // is refused, so the contract binds from the use of the skill on, not from its being mounted.
  const { answers } = await say('先记笔记，再审计', note, { skill: 'audit' }, note)
  expect(answers).toEqual([
    expect.objectContaining({ ok: true }),
    expect.stringContaining('audit'),
    expect.stringContaining('enforced by skill contract: audit.'),
  ])
})

test('cards of one title stand side by side, go along with a branch, and leave as files', async () => {
  const { key } = await server.addWorkspace('月报')
  const conversation = await converse(key)
  const report = (data: unknown) => ({ source: { kind: 'data', data }, title: '月报' })
  await conversation.say('January', report([{ 客户: '甲,乙', 金额: 3 }]))
  // Fetched between the two turns, so the last message here belongs to January and the branch made
  // from it ends before February.
  const { messages } = await server.json('GET', at(key, `/sessions/${conversation.sessionId}/messages`))
  await conversation.say('February', report('# 二月'))
  const cards = await conversation.artifacts
  // Both cards carry the same title and no dedupeKey, and the second must not replace the first.
  // Rows become a table with a rowCount, text becomes markdown.
  expect(cards).toMatchObject([{ data: { rowCount: 1 } }, { data: { markdown: '# 二月' } }])

  const branch = { upToMessageId: messages.at(-1).uuid, title: '分支' }
  const { sessionId } = await server.json('POST', at(key, `/sessions/${conversation.sessionId}/fork`), branch)
  await server.json('DELETE', at(key, `/sessions/${conversation.sessionId}`))
  // The original conversation is already deleted at this point, so the branch must own its January
  // card and not merely point to it.
  expect(await artifactsOf(key, sessionId)).toEqual([cards[0]])
  // grep -rl prints the names of files that contain the text. No output means that February's card
  // left no readable trace on disk once its conversation was gone.
  expect(spawnSync('grep', ['-rl', '# 二月', server.workspaceRoot]).stdout.toString()).toBe('')

  const file = `/sessions/${sessionId}/artifacts/${cards[0].id}/file`
  const table = await server.request('GET', at(key, file))
  // A value with a comma is quoted, so 甲,乙 stays one column, while the number 3 stays bare. The
  // title in the file name is percent-encoded, since a header cannot carry it as it is.
  expect([table.headers.get('content-disposition'), await table.text()]).toEqual([
    expect.stringContaining(`${encodeURIComponent('月报')}.csv`),
    '客户,金额\n"甲,乙",3',
  ])
  // A page may also send the card itself.
  const own = await server.request('POST', at(key, '/artifact-file'), { artifact: cards[0] })
  expect(await own.text()).toBe('客户,金额\n"甲,乙",3')
  expect((await server.request('GET', at(key, `${file}?format=image`))).status).toBe(400)
  expect((await server.request('GET', at(key, file.replace(cards[0].id, 'x')))).status).toBe(404)
})

test('pictures are stored, and shown to whoever has their address', async () => {
  const { key } = await server.addWorkspace('图片')
  const other = await server.addWorkspace('别处')
  // The eight bytes of the PNG signature followed by random ones: enough to be taken for a
  // picture, and unique enough to compare byte by byte.
  const png = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), randomBytes(9000)])
  const image = (src: string, title: string) => ({
    source: { kind: 'data', data: { src } },
    preferredPrimitive: 'image',
    title,
  })
  const film = image(`data:video/webm;base64,${randomBytes(9000).toString('base64')}`, 'd')
  const { say } = await converse(key)
  const { answers } = await say(
    'show them',
    { ...film, preferredPrimitive: 'video' },
    image(`data:image/png;base64,${png.toString('base64')}`, 'a'),
    image('data:text/html,<script>alert(1)</script>', 'b'),
    image(`${server.url}/api/health`, 'c'),
  )
  // The answers come in the order of the steps: the film, the picture, then the two that must be
  // refused, namely HTML posing as a picture and an address on the server itself.
  const [played, { artifact }, ...refused] = answers
  // In a sandbox it could not load itself when somebody opens it in a tab of its own.
  const { headers } = await fetch(server.url + played.artifact.data.src)
  expect([headers.get('content-type'), headers.get('content-security-policy')]).toEqual(['video/webm', null])
  const { src, mediaRefId } = artifact.data
  // A bare fetch without the signed-in session: the token in the address is all that lets the
  // picture load.
  const shown = await fetch(server.url + src)
  expect([shown.status, shown.headers.get('content-type')]).toEqual([200, 'image/png'])
  expect(shown.headers.get('content-security-policy')).toContain('sandbox')
  expect(shown.headers.get('cross-origin-resource-policy')).toBe('cross-origin')
  expect(Buffer.from(await shown.arrayBuffer())).toEqual(png)
  // Ranges count from 0 and include both ends, so bytes 1 to 3 of the signature 89 50 4e 47 are
  // the letters PNG.
  const part = await fetch(server.url + src, { headers: { range: 'bytes=1-3' } })
  expect([part.status, await part.text()]).toEqual([206, 'PNG'])
  // A refused source still yields a card, marked as missing and without any src, so a page has
  // nothing to load.
  for (const answer of refused) {
    expect(answer.artifact).toMatchObject({ data: { status: 'missing' }, mediaRefs: [{ status: 'missing' }] })
    expect(answer.artifact.data.src).toBeUndefined()
  }

  const statusOf = async (url: string, headers = {}) => (await fetch(server.url + url, { headers })).status
  // The token holds neither with its first digit changed nor for the same picture under another
  // workspace's key.
  const altered = src.replace(/mediaToken=\d/, 'mediaToken=9')
  const elsewhere = src.replace(encodeURIComponent(key), encodeURIComponent(other.key))
  expect([await statusOf(altered), await statusOf(elsewhere)]).toEqual([401, 401])
  // The signed-in user needs no token. An id that has not the right form is a 400, before any
  // question of whether it exists.
  expect((await server.request('GET', at(key, `/artifact-media/${mediaRefId}`))).status).toBe(200)
  expect((await server.request('GET', at(key, '/artifact-media/abc'))).status).toBe(400)
})

test('the agent is told which version of a file its card shows, and the file counts as a result', async () => {
  const { key } = await server.addWorkspace('版本')
  // The title claims a fourth version although the file has just been written for the first time;
  // the note to the agent must name the mismatch.
  const card = { source: { kind: 'file', path: 'a.csv' }, purpose: 'review', title: '第 4 版' }
  const write = { command: 'echo x > a.csv; echo x > b.csv' }
  const { answers } = await (await converse(key)).say('show it', write, card)
  expect(answers.at(-1).fileNote).toMatch(/「a\.csv」第 1 版.*粘贴 \[a\.csv\]\(file:.*写的是第 4 版/)
  // The shell writes a.csv and b.csv alike, but the list must hold one entry: the card is what
  // makes a file count. It is polled because the list need not be ready when the turn ends.
  await expect
    .poll(async () => (await server.json('GET', at(key, '/deliverables'))).deliverables)
    .toMatchObject([{ path: 'a.csv', matchedBy: 'artifact' }])
})

test('an HTML file is shown under an address of its own, where it is no page of ours', async () => {
  const { key, folder } = await server.addWorkspace('网页')
  const html = '<!doctype html><script>document.title = 1</script>'
  writeFileSync(join(folder, 'a.html'), html)
  // The file's text is left out of the answer, and a preview address comes in its place.
  const { content, htmlPreview } = await server.json('GET', at(key, '/file?filePath=a.html'))
  const shown = await fetch(server.url + htmlPreview.url)
  expect([content, await shown.text()]).toEqual([undefined, html])
  const policy = shown.headers.get('content-security-policy')
  // Sandboxed with scripts but without allow-same-origin, the page gets an opaque origin: its
  // script runs but cannot reach the cookies or storage of the server's own pages.
  expect(policy).toMatch(/script-src 'unsafe-inline'.*sandbox allow-scripts/)
  expect(policy).not.toContain('allow-same-origin')
  const body = { method: 'POST', headers: { 'content-type': 'application/json' }, body: '{"html":"x"}' }
  expect((await fetch(`${server.url}/api/artifact-html-preview`, body)).status).toBe(401)
})

test('a large picture of a tool from outside becomes a card that stays', async () => {
  const { key } = await server.addWorkspace('扫描')
  // 300,000 bytes grow to about 400,000 characters in base64, far more than the small pictures
  // above.
  const png = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), randomBytes(300_000)])
  const scan = {
    id: 'scan-1',
    type: 'image',
    spec: { src: `data:image/png;base64,${png.toString('base64')}` },
  }
  const hub = await startToolHub(({ method }) => {
    if (method !== 'tools/call') return undefined
    return { content: [{ type: 'text', text: 'scanned' }], structuredContent: { ok: true, artifact: scan } }
  })
  await server.json('POST', '/api/mcp/cli/add', { name: 'scanner', url: hub.url })
  const conversation = await converse(key)
  const { answers } = await conversation.say('scan it', SCAN)
  // What the agent gets back holds an address with a token where the tool had sent the whole
  // picture inline.
  expect(answers).toMatchObject([{ artifact: { spec: { src: expect.stringContaining('mediaToken=') } } }])
  const [kept] = await conversation.artifacts
  expect(kept).toMatchObject({ id: 'scan-1', mediaRefs: [{ status: 'ready', sourceTool: SCAN }] })
  const shown = await fetch(server.url + kept.spec.src)
  // Storing must not change the picture: what the address serves equals what the tool sent, byte
  // for byte.
  expect(Buffer.from(await shown.arrayBuffer())).toEqual(png)
  await hub.close()
})
