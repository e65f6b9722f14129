/*
 * Tries, with the session of a second person, whether the HTTP routes and the socket give away or
 * change what belongs to the first. `beforeAll` makes things for Anna and gathers their ids in
 * `hers`; `call` puts them into addresses, queries and bodies. The route test compares the answers
 * to her ids with those to invented ones, so that even the existence of a thing doesn't show. The
 * tables name the exceptions, and a parameter that is in none of them, or an entry that fits no
 * route, fails the test. `expectAllIsHers` then looks at her things through her own session.
 */
import { randomInt, randomUUID } from 'node:crypto'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { addColleague } from './kit/addColleague.ts'
import type { ChatSocket, Frame } from './kit/chatSocket.ts'
import { type Card, type Conversation, openConversation } from './kit/conversation.ts'
import { CONTRACT, callsAsTold, type DelegatingHouse, startDelegatingHouse } from './kit/delegatingHouse.ts'
import { listRoutes, type Route } from './kit/listRoutes.ts'
import { pairPhone } from './kit/pairedPhone.ts'
import { PATIENCE_MS } from './kit/patience.ts'

/** Two people share a workspace. Of what one of them does there with an agent, the other learns nothing. */

const JWT_SECRET = randomUUID()
const CREATE = 'mcp__artifact__create_artifact'
let house: DelegatingHouse
/** Ben, who knows every id. */
let other: { token: string; socket: ChatSocket }
/** A conversation of Anna's that has made a card and a file, and one that waits behind a question. */
let done: Conversation
/**
 * `id` is the `conversationId` that the frames carry, a different name from `sessionId`. The card
 * stays unanswered, so that the run is still waiting when the tests look at it.
 */
let waiting: Conversation & { id: string; card: Card }
let workId: string

/**
 * What is Anna's alone, by the end of the address that asks for it. A new room makes something for her in `beforeAll`,
 * with `HER_NAME` in it, and says here how it is asked for: that is all.
 */
let hers: Record<string, string>
/**
 * It stands in her titles, messages, goal, token and mail, so an answer that shows their content
 * is noticed even if it holds none of her ids.
 */
const HER_NAME = '安娜'
const REPORT = { source: { kind: 'data', data: '# 只给安娜看' }, title: '安娜的报告' }

/** What else addresses name, and why nobody has it alone. */
const NOBODYS_OWN: Record<string, string> = {
  ':projectName': 'people share workspaces',
  ':workspaceId': 'people share workspaces',
  'mivo/workspaces/:id': 'the organisation knows them',
  'employees/:id': 'digital employees are the organisation’s',
  'snapshots/:ref': 'a workspace has its protection points as a whole',
  'tasks/:taskId': 'the routines of a workspace',
  'versions/:version': 'what such a routine was before',
  'files/:id': 'the files of a workspace',
  'experiences/:handle':
    'what the routines of a workspace have learnt; only who has the memory’s key sees it',
  'experiences/:handle/:action': 'what becomes of that',
  'pending/:pendingId': 'a change of it that waits for a yes',
  'versions/:n': 'what such a file was before',
  'deliveries/:deliveryId': 'the results that lie in a workspace',
  'revisions/:revision': 'what such a result was before',
  'requests/:requestId': 'how far such a result is',
  'artifact-media/:assetId': 'the pictures of a workspace',
  'artifact-html-preview/:previewId': 'an address that nobody can guess',
  '/*': 'the web page, or such an address',
  'facts/:id': 'what the organisation knows for certain',
  'datasets/:datasetId': 'the tables of the organisation',
  'records/:businessKey': 'a row of such a table',
  'skills/:name': 'skills are installed for everybody',
  'subagents/:name': 'the assistant is everybody’s, and so are its helpers',
  'marketplace/:name': 'skills that anybody may install',
  'update/:name': 'skills are installed for everybody',
  'plugins/:name': 'plugins are installed for everybody',
  'lessons/:id': 'the installation has one classroom',
  'mcp-presets/:presetId': 'tool servers that anybody may install',
  'enterprise/:key': 'the organisation publishes them',
  'connectors/:id': 'the organisation’s databases; bindings say whom they serve',
  'connector/:connectorInstanceId': 'the organisation’s databases',
  'email/:threadId': 'the mailbox that people write to is for the owner alone',
  'auth-code/:code': 'the owner’s, like that mailbox',
  'contacts/:id': 'the owner’s, like that mailbox',
  'templates/:id': 'the owner’s, like that mailbox',
  'permissions/:id': 'the owner’s, like that mailbox',
  'handoff-drafts/:draftId': 'hers, but only an assistant at work makes one: handoff.test.ts tries it',
  'client/v1/models/:id': 'programs have keys of their own: clients.test.ts tries them',
  'client/v1/workspaces/:workspaceId/tasks/:taskId': 'the same',
  'files/:fileId': 'for programs and devices, which have keys of their own',
  'preview/:ticket': 'an address that nobody can guess, and that works once',
  'proactive/sessions/:id': 'hers, but only an assistant at work makes one: duties.test.ts tries it',
  'takeovers/:takeoverId': 'hers, but only an assistant at work makes one: takeoverService.test.ts tries it',
}

/** What answers somebody without a session, and why. */
const OPEN_TO_ALL: Record<string, string> = {
  '/api/health': 'whoever starts the server waits for it',
  '/api/desktop/running-count': 'for the desktop shell on this machine, which has no session',
  '/api/desktop/workspace-inventory': 'the same',
  '/api/auth/status': 'how people can get in',
  '/api/auth/register': 'how people get in',
  '/api/auth/login': 'how people get in',
  '/api/auth/kavro/login': 'how people get in',
  '/api/auth/kavro/handoff': 'how people get in; it wants a code of the cloud',
  '/api/auth/kavro/rebind': 'how people get in; it wants a ticket',
  '/api/auth/kavro/reconnect': 'how people get in; it sends them to the cloud',
  '/api/artifact-html-preview/b':
    'a frame without a session shows it, under an address that nobody can guess',
  '/api/artifact-html-preview/b/*': 'the same',
  '/api/artifact-html-preview/:previewId': 'the same',
  '/api/companion/v1/auth/handoff': 'how a device gets in; it wants a code of the cloud',
  '/api/companion/v1/auth/token': 'how a device gets in; it wants a grant',
  '/api/companion/v1/auth/refresh': 'it wants a token of its own',
  '/api/companion/v1/files/preview/:ticket': 'for programs that can’t send a token',
  '/*': 'the web page',
}

/** What Ben learns all the same of what is Anna's, and why. */
const TOLD_TO_ALL: Record<string, string> = {
  'GET /api/projects/:projectName/snapshots': 'a protection point says in which run it was taken',
  'PATCH /api/capabilities/bindings/:bindingId': 'that there is one of this id, which nobody can guess',
  'DELETE /api/capabilities/bindings/:bindingId': 'that there is one of this id, which nobody can guess',
}

/** In which her runs stand, too. */
const RUNS_FILE = '.task/tasks.db-wal'
/** So that requests come as far as the question of whose it is. */
const FIELDS = {
  archived: true,
  deleteWorkspace: true,
  recursive: true,
  content: '',
  message: '我的',
  nextName: 'mine',
  outcome: 'success',
  title: '我的',
  upToMessageId: randomUUID(),
  verdicts: [{}],
  dirPath: '.task',
  itemPath: '.task',
  file: RUNS_FILE,
  files: [RUNS_FILE],
  filePath: RUNS_FILE,
  targets: ['none'],
  path: RUNS_FILE,
}

/**
 * The key goes into a path, so it has to be encoded.
 */
const inFinance = (path: string) => `/api/projects/${encodeURIComponent(house.finance.key)}${path}`
const listArtifacts = async (): Promise<{ id: string }[]> =>
  (await house.server.json('GET', inFinance(`/sessions/${done.sessionId}/artifacts`))).artifacts

beforeAll(async () => {
  house = await startDelegatingHouse({ JWT_SECRET })
  // A message that ends in "写文件" gets one Bash call, and after its result the usual answer. With
  // full rights this changes a file, and with the preset `ask` it stops at a card.
  house.others = (request) =>
    request.said.endsWith('写文件') && request.toolResults.length === 0
      ? { toolCalls: [{ name: 'Bash', input: { command: 'echo 1 > 1.txt' } }] }
      : callsAsTold(request)
  // The employee delivers a report first and then never gets another answer, as this promise is
  // never settled. That keeps the work unfinished for as long as the tests run.
  house.employee = ({ toolResults }) =>
    toolResults.length > 0 ? new Promise(() => {}) : { toolCalls: [{ name: CREATE, input: REPORT }] }

  done = openConversation(house.socket, house.finance.key)
  await done.say(`${CREATE} ${JSON.stringify(REPORT)}`).ended
  await done.say('替安娜写文件').ended
  // This summary belongs to the turn that has just written a file; its run is the one that `hers`
  // names for the conversation.
  const { runId } = await house.socket.next('run-change-summary')
  const [artifact] = await listArtifacts()

  const conversation = openConversation(house.socket, house.finance.key)
  // The turn isn't awaited: it can't end while nobody answers its card.
  const turn = conversation.say('替安娜写文件', { approvalPreset: 'ask' })
  const card = await turn.card()
  // By the time the card is there, the last frame of the turn carries the conversation's id.
  waiting = Object.assign(conversation, { card, id: turn.frames().at(-1)!.conversationId as string })

  workId = (await house.delegate({ ...CONTRACT, goal: '替安娜汇总本周费用' })).workId
  const workRun = (await house.work(workId)).run.runId
  const results = `/api/workspace-tasks/${encodeURIComponent(house.finance.key)}/runs/${workRun}/artifacts`
  const hasDelivered = async () => (await house.server.json('GET', results)).items.length > 0
  // The routes for results need something to hide, so the setup goes on only when the employee's
  // report is listed under its run.
  await vi.waitUntil(hasDelivered, PATIENCE_MS)

  await house.server.json('POST', '/api/git/init', { project: house.finance.key })
  // `true` is a program that does nothing and succeeds. It is the entry with her token that
  // matters, not a working tool server.
  const tools = { name: 'annas-tools', command: 'true', env: { TOKEN: '安娜的令牌' } }
  await house.server.json('POST', '/api/mcp/cli/add', tools)
  const filePath = join(house.finance.folder, 'stock.db')
  // Opening creates the file, so the connector has a real database to point to. `exec` returns the
  // connection, which is closed at once.
  new Sqlite(filePath).exec('CREATE TABLE t (a)').close()
  const connector = { databaseEngine: 'sqlite', config: { filePath } }
  const instanceId = (await house.server.json('POST', '/api/connectors', connector)).data.id
  // Anna is user 1, here as in the rows that are written into the databases below.
  const binding = { instanceId, scope: 'user', subjectId: '1' }
  const bindingId = (await house.server.json('POST', '/api/capabilities/bindings', binding)).data.id

  // The answer isn't used. The call stands before the insert because that needs the table to exist
  // already.
  await house.server.json('GET', '/api/standing-instructions')
  const instructionId = 'ins_0123456789abcdef'
  // The order must match the columns named below. The values are put between single quotes as they
  // are, which works because none of them contains one.
  const instruction = [instructionId, '1', '周报先给安娜看', 'active', '2027', 'oza_proposed', '2027']
  new Sqlite(join(house.server.workspaceRoot, '.sorvane/standing-instructions.db'))
    .exec(`INSERT INTO mivo_standing_instructions
      (id, owner_user_id, text, status, created_at, origin, updated_at)
      VALUES (${instruction.map((value) => `'${value}'`).join(', ')})`)
    .close()
  const phone = await pairPhone(house.server, house.server.variables.KAVRO_CLOUD_URL!)
  // Proves that the phone really lists her work as `work:` and the id. Otherwise `items/:itemId`
  // below would be an id that nothing has, and the comparison with invented ones would show
  // nothing.
  const { items } = await phone.json('GET', '/sync')
  expect(items).toContainEqual(expect.objectContaining({ itemId: `work:${workId}` }))

  // The longest fitting end wins, so `:runId` stands for the run of her conversation below
  // `sessions/:sessionId` and for the employee's run below `workspace-tasks/:workspaceId`. The two
  // addresses for keys get a key each.
  hers = {
    'standing-instructions/:id': instructionId,
    'sessions/:sessionId': done.sessionId!,
    'sessions/:sessionId/runs/:runId': runId,
    'run-change-summaries/:runId': runId,
    'artifacts/:artifactId': artifact!.id,
    'conversations/:conversationId': waiting.id,
    'injections/:conversationId': done.sessionId!,
    'decisions/:decisionId': card.id,
    'works/:workId': workId,
    'workspace-tasks/:workspaceId/runs/:runId': workRun,
    'cli/get/:name': tools.name,
    'cli/remove/:name': tools.name,
    'mcp/servers/:name': tools.name,
    'bindings/:bindingId': bindingId,
    'outbox/:id': addMail(),
    'client-keys/:keyId': addKey(),
    'keys/:keyId': addKey(),
    'items/:itemId': `work:${workId}`,
    'bodies/:bodyId': phone.bodyId,
  }
  const token = addColleague(house.server)
  // The socket opens after everything of hers has been made, so its frames tell what reached Ben's
  // page from here on.
  other = { token, socket: await house.server.openSocket({ token }) }
})
afterAll(() => house.end())

/** It waits in her outbox for her yes. */
function addMail(): string {
  const id = randomUUID()
  const mail = { to: ['li@example.com'], cc: [], subject: '安娜的信', body: '', attachments: [] }
  // The row is written straight into the server's database. `held` is the state in which
  // `expectAllIsHers` must find it again.
  const accounts = new Sqlite(join(house.server.workspaceRoot, '.sorvane/auth.db'))
  accounts
    .prepare(
      `INSERT INTO mail_outbox
         (id, state, source, owner_id, mailbox_id, from_address, message_id, mail, digest, created_at)
       VALUES (?, 'held', 'chat', 1, 'none', 'anna@example.com', '', ?, '', ?)`,
    )
    .run(id, JSON.stringify(mail), new Date().toISOString())
  accounts.close()
  return id
}

/** With which a program of hers asks. */
function addKey(): string {
  const accounts = new Sqlite(join(house.server.workspaceRoot, '.sorvane/auth.db'))
  // Ten digits, because ids are searched for and replaced as plain text in whole answers. A short
  // one such as 7 would turn up in times, counts and other ids.
  const id = randomInt(1e9, 2e9)
  accounts
    .prepare(
      'INSERT INTO client_api_keys (id, workspace_id, user_id, key_hash, key_prefix) VALUES (?, ?, 1, ?, ?)',
    )
    .run(id, house.finance.key, randomUUID(), 'sk-')
  accounts.close()
  // The ids are used as text, in addresses and in `replaceAll`.
  return String(id)
}

/** The longest end by which something is known that an address names. */
const knownAs = (address: string, names: object) =>
  Object.keys(names)
    .filter((name) => address.endsWith(name))
    .sort((one, another) => another.length - one.length)[0]

/** Calls a route with these ids wherever it may want one, and answers what it says, with "…" for each of them. */
async function call(
  { method, url }: Route,
  ids: Record<string, string>,
  authorization = '',
): Promise<string> {
  const { key, folder } = house.finance
  // What decides is the address up to and including the parameter. For one that ends in
  // `cli/get/:name`, the entry of that name gives Anna's tool server, while a parameter without an
  // entry becomes `none`. The shared workspace is always the real one, so that a refusal can't be
  // due to a wrong workspace.
  const address = url.replace(/:\w+|\*/g, (name, at: number) => {
    if (['projectName', 'workspaceId'].includes(name.slice(1))) return encodeURIComponent(key)
    return ids[knownAs(url.slice(0, at) + name, ids) ?? ''] ?? 'none'
  })
  // Not "name": he would call something of his own by it.
  const named = Object.entries(ids)
    .map(([name, id]) => [name.slice(name.lastIndexOf(':') + 1), id])
    .filter(([name]) => name !== 'name')
  // Ids also go along as fields, for routes that take them there: `sessions/:sessionId` gives
  // `sessionId`. Where several entries end in the same parameter the last one counts, so `runId`
  // is that of the employee's run. The workspace comes after them and can't be overwritten.
  const fields = {
    ...FIELDS,
    ...Object.fromEntries(named),
    projectName: key,
    project: key,
    workspaceId: key,
    workspacePath: folder,
    originSessionId: ids['sessions/:sessionId'],
    clientRequestId: 'r1',
  }
  const hasBody = method !== 'GET'
  // `fetch` refuses a GET with a body, so there the fields go into the query.
  const query = hasBody ? '' : `?${new URLSearchParams(fields as never)}`
  // With `manual` a redirect is itself the answer, instead of the page that it leads to.
  const answer = await fetch(house.server.url + address + query, {
    method,
    redirect: 'manual',
    headers: { authorization, ...(hasBody && { 'content-type': 'application/json' }) },
    ...(hasBody && { body: JSON.stringify(fields) }),
  })
  // The status comes first, so that it takes part in the comparison and can be tested with
  // `startsWith`.
  const text = `${answer.status} ${await answer.text()}`
  // A route may repeat the id it was asked for. With "…" in its place, "no run A" and "no run B"
  // become the same answer, and what still differs is a real difference.
  return Object.values(ids).reduce((shown, id) => shown.replaceAll(id, '…'), text)
}

/**
 * The keys are the same as in `hers`, so the same fields are sent and just their values differ.
 * Each call makes new ones.
 */
const inventIds = () => Object.fromEntries(Object.keys(hers).map((name) => [name, randomUUID()]))

test('every route asks who is there, and answers Ben about what is Anna’s as if it weren’t there', async () => {
  // What takes something away comes last.
  const order = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE']
  const routes = (await listRoutes(house.server.variables))
    .filter(({ method }) => order.includes(method))
    .sort((one, another) => order.indexOf(one.method) - order.indexOf(another.method))
  // Each parameter is listed with the address that leads to it: `/a/:x/b/:y` gives `/a/:x` and
  // `/a/:x/b/:y`.
  const names = routes.flatMap(({ url }) =>
    [...url.matchAll(/:\w+|\*/g)].map((name) => url.slice(0, name.index) + name[0]),
  )
  // This stands before the first request, so a new parameter is reported by name instead of being
  // tried with `none`.
  const unknown = names.filter((name) => !knownAs(name, { ...hers, ...NOBODYS_OWN }))
  expect(unknown, 'Say in `hers` or in `NOBODYS_OWN` whose this is').toEqual([])
  const listed = Object.keys({ ...hers, ...NOBODYS_OWN, ...OPEN_TO_ALL, ...TOLD_TO_ALL })
  // The tables are keyed in three ways: by the end of an address, by a whole address, and by
  // method and address. `endsWith` fits all three.
  const present = [...names, ...routes.flatMap(({ method, url }) => [url, `${method} ${url}`])]
  const gone = listed.filter((entry) => !present.some((each) => each.endsWith(entry)))
  expect(gone, 'No route has this any more: take it off its list').toEqual([])

  // They are gathered instead of failing at the first, so that one run names all routes concerned.
  const faults: string[] = []
  const authorization = `Bearer ${other.token}`
  for (const route of routes) {
    const name = `${route.method} ${route.url}`
    // Without a token, a route has to answer 401 even though the ids exist.
    const isGuarded = (await call(route, hers)).startsWith('401 ')
    // `OPEN_TO_ALL` excuses a route from this check alone; the comparisons below hold for it, too.
    if (!isGuarded && !OPEN_TO_ALL[route.url]) faults.push(`${name} answers somebody without a session`)

    const nothing = await call(route, inventIds(), authorization)
    const answer = await call(route, hers, authorization)
    // These have been called with her ids all the same, so `expectAllIsHers` covers what they may
    // have done.
    if (TOLD_TO_ALL[name]) continue
    // In `answer` her ids have already become "…", so an id can be found only in `nothing`, where
    // other ids were asked for. Her name is looked for in both.
    const told = [HER_NAME, ...Object.values(hers)].filter((her) => `${nothing}${answer}`.includes(her))
    if (told.length > 0) faults.push(`${name} tells Ben of ${told.join(', ')}`)
    // Some tell the time, or have done something the first time: these never answer the same twice.
    const isTold = answer !== nothing && nothing === (await call(route, inventIds(), authorization))
    if (isTold) faults.push(`${name} answers ${answer.slice(0, 200)} instead of ${nothing.slice(0, 200)}`)
  }
  expect(faults).toEqual([])
  // By now the calls that delete have been made with her ids, so this shows that they had no
  // effect.
  await expectAllIsHers()
})

/** Nothing has happened to it, and Ben's pages have not heard of it. */
async function expectAllIsHers(): Promise<void> {
  // For arrays `toMatchObject` compares the length as well, so there must be exactly this one.
  expect(await listArtifacts()).toMatchObject([{ id: hers['artifacts/:artifactId'] }])
  const { messages } = await house.server.json('GET', inFinance(`/sessions/${done.sessionId}/messages`))
  expect(JSON.stringify(messages)).toContain('替安娜写文件')
  const { runs } = await house.server.json('GET', '/api/agent/active-runs')
  const run = runs.find(({ sessionId }: Frame) => sessionId === waiting.sessionId)
  // The question is still open: nobody has answered it for her or stopped the run.
  expect(run.progress.waits).toMatchObject([{ id: waiting.card.id }])
  // The employee never finishes, so any other status would mean that somebody interfered.
  expect(['queued', 'running']).toContain((await house.work(workId)).executionStatus)
  const { bodies } = await house.server.json('GET', '/api/touchpoints/bodies')
  expect(bodies).toMatchObject([{ bodyId: hers['bodies/:bodyId'] }])
  expect(await house.server.json('GET', '/api/mcp/cli/get/annas-tools')).toMatchObject({ success: true })
  const { data: mails } = await house.server.json('GET', '/api/mail/outbox')
  // Still `held`: the mail has been neither sent nor discarded.
  expect(mails).toMatchObject([{ id: hers['outbox/:id'], state: 'held' }])
  const { active } = await house.server.json('GET', '/api/standing-instructions')
  expect(active).toMatchObject([{ text: '周报先给安娜看' }])
  // Frames that begin with `steer-` or `tool-` are left out, since they answer what Ben sends
  // himself and may repeat the ids he used.
  const heard = JSON.stringify(other.socket.frames.filter(({ type }) => !/^(?:steer|tool)-/.test(type)))
  for (const her of [HER_NAME, waiting.sessionId!, ...Object.values(hers)]) expect(heard).not.toContain(her)
}

test('nor does a socket reach what is Anna’s', async () => {
  const { socket } = other
  // Her conversation goes by three names, and none of them may work for him.
  for (const id of [waiting.sessionId!, waiting.id, waiting.clientSessionId]) {
    const theirs = openConversation(socket, house.finance.key, id)
    // Steering and answering are refused in a way that the page can see. `stop` returns nothing to
    // check here, so its effect is judged by `expectAllIsHers`, which needs the run to be waiting
    // still.
    expect(await theirs.steer('停下')).toMatchObject({ ok: false, reason: 'no_live_session' })
    expect(await theirs.answer(waiting.card, { allow: true })).toMatchObject({ type: 'tool-result-error' })
    theirs.stop()
  }
  // A page may have made up the same names as hers.
  const own = openConversation(socket, house.finance.key, null, waiting.clientSessionId)
  const listing = own.say('工作台里有哪些成果物？\nmcp__artifact__list_artifacts {}')
  await listing.ended
  // Anna has made an artifact in this very workspace, yet the list in his conversation is empty.
  expect(JSON.parse(listing.reply())).toMatchObject({ items: [] })
  expect(await own.answer(waiting.card, { allow: true })).toMatchObject({ type: 'tool-result-error' })
  // This has to come before the next step: there Ben sends her run's id himself and it comes back
  // in his frames, where this check would find it.
  await expectAllIsHers()

  // Whatever a page calls its message, the run is another one than hers.
  const clientRequestId = hers['run-change-summaries/:runId']
  const options = { projectName: house.finance.key }
  socket.send({ type: 'claude-command', command: '你好', clientRequestId, options })
  const end = await socket.next('claude-complete', (frame) => frame.clientRequestId === clientRequestId)
  // The frame repeats the `clientRequestId` that he chose, while the run gets a new id in the form
  // of a UUID.
  expect(end.runId).toMatch(/^[0-9a-f-]{36}$/)
  expect(end.runId).not.toBe(clientRequestId)
})
