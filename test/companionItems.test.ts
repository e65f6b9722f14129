/*
 * Follows works, questions, turns and duties from the server to a paired phone, which reads them
 * as items page by page. The house kit provides the server and a model whose answers each test
 * sets through house.employee and house.others. Some tests stop or kill the server and change its
 * databases while it is down, to see what it makes of them at the next start. House and phone are
 * shared, and items of earlier tests remain, so later counts build on them.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openConversation } from './kit/conversation.ts'
import {
  callsAsTold,
  type DelegatingHouse,
  reports,
  rows,
  startDelegatingHouse,
} from './kit/delegatingHouse.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type PairedPhone, pairPhone, phoneWith } from './kit/pairedPhone.ts'

/** What becomes of somebody's works, questions and duties on their phone. */

let house: DelegatingHouse
/**
 * Belongs to one running server, so it is made anew after each restart from its former self, or
 * paired again where the pairing is gone.
 */
let phone: PairedPhone

const pair = () => pairPhone(house.server, house.server.variables.KAVRO_CLOUD_URL!.replace(/\/$/, ''))

beforeAll(async () => {
  house = await startDelegatingHouse({ JWT_SECRET: 'of this house' })
  phone = await pair()
})
afterAll(() => house.end())

// biome-ignore lint/suspicious/noExplicitAny: as devices get them
type Items = any[]

/** All that a phone gets that has nothing yet, page by page. */
async function syncAll(between: (page: Items) => unknown = () => {}): Promise<Items> {
  // Kept by id, because an item that changes during the reading comes a second time on a later
  // page; the last one wins and it still counts once.
  const known = new Map<string, Items[0]>()
  for (let query = ''; ; ) {
    const { epoch, seq, items } = await phone.json('GET', `/sync${query}`)
    if (items.length === 0) return [...known.values()]
    for (const item of items) known.set(item.itemId, item)
    // Waited for before the next page is asked for, so that whatever it changes falls between two
    // pages.
    await between(items)
    query = `?since=${seq}&epoch=${epoch}`
  }
}
const itemsOf = async (kind: string) => (await syncAll()).filter((item) => item.kind === kind)
/** Not so often that the server takes it for an attack. */
const onPhone = (kind: string) => expect.poll(() => itemsOf(kind), { interval: 300 })

const fileOf = (name: string) => join(house.server.workspaceRoot, '.sorvane', name)
const touchpoints = (sql: string) => rows(fileOf('touchpoints.db'), sql)
/**
 * Each row is something the phone was to be told, so an empty result means that nobody was
 * disturbed.
 */
const notices = () => touchpoints('SELECT item_id, purpose FROM tp_deliveries')
/** While no server runs. */
function write(file: string, work: (database: Sqlite.Database) => void): void {
  const database = new Sqlite(file)
  work(database)
  database.close()
}

/**
 * The files are changed after the old process has ended and before the new one opens them. The
 * phone keeps its pairing and merely gets the new server.
 */
async function restart(between: () => void): Promise<void> {
  await house.server.stop()
  between()
  await house.restart()
  phone = phoneWith(house.server, phone)
}

/**
 * Filling goes on after the start has returned, so tests have to wait for it before they compare
 * anything.
 */
const untilFilled = (count: number) =>
  expect
    .poll(() => touchpoints('SELECT item_id FROM tp_items').length, { interval: 100 })
    .toBeGreaterThanOrEqual(count)

/** From now on the phone can be told something. */
async function listen(): Promise<void> {
  expect(await (await phone.listen()).next()).toMatchObject({ value: { event: 'hello' } })
}

test('a work is on the phone from the moment at which it was given away until its files are there', async () => {
  // The employee's last word hangs on this promise, which keeps the work in its doing phase until
  // the test calls finish.
  let finish = (_: string) => {}
  const lastWord = new Promise<string>((resolve) => {
    finish = resolve
  })
  house.employee = reports({}, { lastWord: () => lastWord })
  const { workId, talk } = await house.delegate()
  const promise = { state: 'open', late: false }
  await onPhone('work').toMatchObject([{ phase: 'doing', brakes: ['pause', 'cancel'], promise }])
  finish('好了')
  await onPhone('work').toMatchObject([{ outcome: 'done', promise: { state: 'kept' }, files: { count: 1 } }])
  const { paper } = await phone.json('GET', `/items/work:${workId}`)
  expect(paper).toMatchObject({
    byline: '费用 · 小王',
    gist: '两个部门都汇总好了',
    blocks: [{ type: 'file', name: '周汇总.md' }],
  })

  const path = `/items/work:${workId}/files/${paper.blocks[0].fileId}`
  const file = await phone.request('GET', path)
  expect(file.headers.get('content-disposition')).toContain(encodeURIComponent('周汇总.md'))
  expect(await file.text()).toBe('一共 42 笔\n')
  // The file is chosen by its id alone; a path in the query is refused, not ignored.
  expect(await phone.json('GET', `${path}?path=/etc/passwd`)).toMatchObject({
    error: { code: 'invalid_request' },
  })
  // A program that shows the file has no token.
  const { url } = await phone.json('POST', `${path}/ticket`)
  // The first fetch is complete before the second one starts, so 200 and then 404 show that a
  // ticket is good for one look.
  const looks = [await fetch(house.server.url + url), await fetch(house.server.url + url)]
  expect(looks.map(({ status }) => status)).toEqual([200, 404])
  expect(looks[0]!.headers.get('content-type')).toBe('text/markdown; charset=utf-8')

  const locate = () => house.server.json('GET', `/api/touchpoints/items/work:${workId}/locate`)
  expect(await locate()).toMatchObject({ ok: true, conversationId: talk.sessionId })
  const place = `/api/projects/${encodeURIComponent(house.mivo.key)}/sessions/${talk.sessionId}`
  await house.server.json('DELETE', place)
  expect(await locate()).toMatchObject({ ok: false, code: 'not_found' })

  // An employee who does not answer keeps the work running, so that there is something to pause
  // and to cancel.
  house.employee = () => new Promise<string>(() => {})
  const { workId: stopped } = await house.delegate()
  await house.until(stopped, 'running')
  // The finished work is still in the list, hence two.
  await onPhone('work').toHaveLength(2)
  const brake = (action: string) => phone.json('POST', `/items/work:${stopped}/brake`, { action })
  expect(await brake('pause')).toMatchObject({ ok: true, line: '已暂停汇总本周费用，回到工作台可以恢复。' })
  // The person has paused it themselves, so it waits without asking for attention and is not
  // counted among what needs them.
  await onPhone('work').toContainEqual(expect.objectContaining({ phase: 'waiting', attention: 'none' }))
  expect(await phone.json('GET', '/now')).toMatchObject({ counts: { needsYou: 0 } })
  expect(await brake('cancel')).toMatchObject({ ok: true, line: '已停下汇总本周费用。' })
  await house.until(stopped, 'canceled')

  // These are mere words without a report, so the work ends as incomplete, which the phone shows
  // as failed.
  house.employee = () => '做不了'
  const { workId: fruitless } = await house.delegate()
  await house.until(fruitless, 'incomplete')
  const itemId = `work:${fruitless}`
  await onPhone('work').toContainEqual(
    expect.objectContaining({ itemId, outcome: 'failed', ozaLine: expect.stringContaining('没做成') }),
  )
})

test('a question waits on the phone as long as on the page, and goes with its conversation', async () => {
  house.others = obedientModel
  const talk = openConversation(house.socket, house.mivo.key)
  const turn = talk.say('问我')
  const card = await turn.card()
  await onPhone('decision').toMatchObject([
    { phase: 'waiting', must: true, decideBy: { ifNot: expect.stringContaining('到时') } },
  ])
  // Answered on the page, not on the phone, and closed in both places.
  await talk.answer(card, { answers: { 'Which colour?': 'Red' } })
  await turn.ended
  await onPhone('decision').toMatchObject([{ phase: 'closed', outcome: 'done' }])

  const other = talk.say('再问我')
  await other.card()
  await onPhone('decision').toHaveLength(2)
  // The first question is closed by now, so the one still waiting is the second.
  const open = (await itemsOf('decision')).find(({ phase }) => phase === 'waiting')
  const brake = `/items/${encodeURIComponent(open.itemId)}/brake`
  // Cancelling on the phone also ends the turn on the page, otherwise the wait for it below would
  // not return.
  expect(await phone.json('POST', brake, { action: 'cancel' })).toMatchObject({ ok: true })
  await other.ended

  const path = `/api/projects/${encodeURIComponent(house.mivo.key)}/sessions/${talk.sessionId}`
  await house.server.json('DELETE', path)
  // The items do not disappear, since a phone that knows them has to learn of the deletion; they
  // lose their title and their gist.
  const deleted = { title: '已删除的事项', gist: null }
  expect(await itemsOf('decision')).toMatchObject([deleted, deleted])
  // The house is shared, so the next test has to find its usual answers again.
  house.others = callsAsTold
})

test('who was promised to be told is told, also when the server was killed meanwhile', async () => {
  house.others = ({ said }) => {
    if (said.endsWith('慢慢核对')) return new Promise<string>(() => {})
    return '核对完了，三处价格对不上。\n\n- 甲\n- 乙'
  }
  await openConversation(house.socket, house.mivo.key).say('核对报价').ended
  // This turn gets no answer and is still running when the server is killed, while the one before
  // it has ended.
  openConversation(house.socket, house.mivo.key).say('慢慢核对')
  await expect.poll(() => house.model.requests.some(({ said }) => said.endsWith('慢慢核对'))).toBe(true)
  // Nobody was promised anything yet, so neither turn is on the phone.
  expect(await itemsOf('turn')).toEqual([])
  await house.server.kill()
  // Adds the promise that is missing to the last two runs, the finished one and the interrupted
  // one. Each new event is a copy of the run's start with another type and other data, so that it
  // keeps the ids.
  write(fileOf('progress.db'), (database) => {
    const starts = database.prepare(`SELECT * FROM progress_events WHERE type = 'run.start'`)
    const add = database.prepare(
      'INSERT INTO progress_events (conversation_id, run_id, type, event_json) VALUES (?, ?, ?, ?)',
    )
    const data = { reach: 'body', copy: '', desktop: false }
    for (const start of (starts.all() as Record<string, string>[]).slice(-2)) {
      const event = { ...JSON.parse(start.event_json!), type: 'run.promise', data }
      add.run(start.conversation_id, start.run_id, event.type, JSON.stringify(event))
    }
  })
  await house.restart()
  phone = phoneWith(house.server, phone)
  await listen()

  // The finished run becomes done and the interrupted one failed; just the latter calls for
  // attention.
  await onPhone('turn').toHaveLength(2)
  const turns = await itemsOf('turn')
  const [done, failed] = ['done', 'failed'].map((outcome) => turns.find((turn) => turn.outcome === outcome))
  expect(done).toMatchObject({ gist: '核对完了，三处价格对不上。', attention: 'none' })
  expect(failed).toMatchObject({ must: true, attention: 'needed' })
  const { paper } = await phone.json('GET', `/items/${encodeURIComponent(done.itemId)}`)
  // The first paragraph has become the gist, so the page itself holds what is left of the answer,
  // the list.
  expect(paper.blocks).toEqual([{ type: 'bullets', items: ['甲', '乙'] }])
  for (const { itemId } of turns) {
    expect(notices()).toContainEqual({ item_id: itemId, purpose: 'primary' })
  }
  house.others = callsAsTold
})

test('a phone misses nothing of what changes while it reads', async () => {
  const before = await syncAll()
  await restart(() =>
    write(join(house.finance.folder, '.task/tasks.db'), (database) => {
      // The workspace is taken from a run that is already there, so an earlier test must have left
      // one.
      const insert = database.prepare(`
        INSERT INTO runs (id, workspace_id, task_id, trigger_type, status, queued_at, finished_at, created_at)
        VALUES (?, (SELECT workspace_id FROM runs), 'look', 'cron', ?, ?, ?, ?)
      `)
      const at = new Date().toISOString()
      // Runs with even numbers succeed and those with odd ones fail, 225 of each, enough to fill
      // several pages.
      for (let run = 0; run < 450; run++) insert.run(`run_${run}`, run % 2 ? 'failed' : 'success', at, at, at)
    }),
  )
  await untilFilled(before.length + 450)
  // Marking the first and the last item of each page as seen changes them between two requests. If
  // the paging lost its place through that, the total would fall short.
  const all = await syncAll((page) =>
    Promise.all(
      [page[0], page.at(-1)].map(({ itemId, revision }) =>
        phone.request('POST', `/items/${encodeURIComponent(itemId)}/seen`, { revision }),
      ),
    ),
  )
  expect(all).toHaveLength(before.length + 450)
})

test('a database that was lost is filled again, and nobody hears of what is long over', async () => {
  const known = () =>
    touchpoints(`
      SELECT item_id, title, phase, outcome, revision FROM tp_items JOIN tp_attention USING (item_id)
      ORDER BY item_id`)
  // The pairing goes with the file, which is why the phone is paired anew here and not just
  // attached again.
  await restart(() => rmSync(fileOf('touchpoints.db')))
  phone = await pair()
  await listen()
  // More than the 450 runs written above, so other items must have come back too.
  await untilFilled(454)
  // Although 225 of the runs have failed, they are over and ask for nothing.
  expect(await phone.json('GET', '/now')).toMatchObject({ tier: 'quiet' })
  const before = known()

  // This time just the items are deleted and the phone stays paired. What it knows has to remain
  // true, so even the revisions must come out the same.
  await restart(() => write(fileOf('touchpoints.db'), (database) => database.exec('DELETE FROM tp_items')))
  await listen()
  await untilFilled(before.length)
  expect(known()).toEqual(before)
  expect(notices()).toEqual([])
})
