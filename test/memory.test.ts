/*
 * Starts a server between a scripted memory service and a scripted model, talks to it over sockets
 * and HTTP, and judges it mostly by what the two have received. The tests share one memory
 * service, one model, one server and one workspace, and run in order: memories, suppressions and
 * recorded requests carry over from one to the next. Words said to the model must therefore be
 * unique in the file, since prompts are looked up by them. Whoever changes the mood of the shared
 * service puts it back, except the test that stops the shared server at its end; the last test
 * brings its own memory service and server.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openBrowser } from './kit/browser.ts'
import { type Conversation, openConversation } from './kit/conversation.ts'
import { startScriptedCloud } from './kit/scriptedCloud.ts'
import { type ScriptedMemory, startScriptedMemory } from './kit/scriptedMemory.ts'
import { type Script, type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

/** What the memory service knows helps a conversation, and its owner governs it. Without an answer of it all goes on. */

const KEY = 'memory-key-of-anna'
/**
 * Its presence in a prompt is the proof that memories were put in, its absence that none were. It
 * goes unescaped into a regular expression below, so it must stay free of special characters.
 */
const HEADER = '## 与当前工作相关的历史记忆'
const RECALL = 'mcp__employee-memory__recall_memories'
const M = '/api/openviking'

let memory: ScriptedMemory
let model: ScriptedModel
/**
 * Reassigned after the kill, so helpers read it at the time of the call and must not keep a copy.
 */
let server: RunningServer
let key: string

/**
 * The order counts. A tool result is handed back word for word before the question is looked at,
 * so a reply to a recall is the raw result of the tool, and the model does not ask for the same
 * tool again.
 */
const script: Script = ({ said, toolResults, body }) => {
  if (said.endsWith('会失败')) return { error: { status: 400, message: 'no' } }
  if (toolResults.length > 0) return toolResults[0]!.text
  // The tool is called only if the request offers it; otherwise the reply is the plain one, and a
  // test that waits for recalled text fails.
  const canRecall = body.tools?.some(({ name }) => name === RECALL)
  return canRecall && said.includes('你记了我什么') ? { toolCalls: [{ name: RECALL, input: {} }] } : '好的'
}

beforeAll(async () => {
  // Both services start first because their addresses go into the variables of the server.
  memory = await startScriptedMemory()
  model = await startScriptedModel(script)
  server = await startServer({
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any',
    ...memory.variablesFor(KEY),
    OPENVIKING_MEMORY_INCREMENTAL_WRITE_ENABLED: 'true',
    OPENVIKING_MEMORY_EQUIVALENCE_DISABLED: 'true',
  })
  await server.signIn()
  key = (await server.addWorkspace('letters')).key
})
afterAll(async () => {
  // The server goes before the services it talks to. In a full run it has already been stopped by
  // then, so this is a second stop.
  await server.stop()
  await Promise.all([memory.close(), model.close()])
})

const anna = () => memory.people[KEY]!
const at = (path: string) => `/api/projects/${encodeURIComponent(key)}${path}`
const begin = async () => openConversation(await server.openSocket(), key)
/**
 * Asks the server what it has recorded, not the model what it has received; a test that needs both
 * checks both.
 */
const injectedIn = async ({ sessionId }: Conversation): Promise<string[]> =>
  (await server.json('GET', `${M}/browse/injections/${sessionId}`)).injections.map(
    ({ uri }: { uri: string }) => uri,
  )
/** The prompts that the model has got with these words of the user. */
const promptsWith = (words: string) =>
  model.requests.flatMap(({ body }) =>
    body.messages
      .filter(({ role }) => role === 'user')
      .map(({ content }) =>
        typeof content === 'string' ? content : content.map(({ text }) => text).join('\n'),
      )
      .filter((text) => text.includes(words)),
  )

test('what is remembered stands before the first words of a conversation, and the service hears each turn once', async () => {
  anna().memories = [{ path: 'preferences/茶.md', text: '# 王总只喝乌龙茶' }]
  const page = await server.openSocket()
  const talk = openConversation(page, key)
  await talk.say('以后用中文：给王总准备茶点').ended
  const [prompt] = promptsWith('给王总准备茶点')
  // [^] matches line breaks too, so this demands the order heading, memory, words across a prompt
  // of several lines.
  expect(prompt).toMatch(new RegExp(`${HEADER}[^]*只喝乌龙茶[^]*给王总准备茶点`))
  const { messages } = await server.json('GET', at(`/sessions/${talk.sessionId}/messages`))
  // The memory belongs to the prompt only: the stored conversation shows what the user typed.
  expect(JSON.stringify(messages)).not.toContain('乌龙茶')
  expect(await injectedIn(talk)).toEqual(['viking://user/memories/preferences/茶.md'])

  // The model answers this turn with a 400. The turn fails, yet the memory service must hear of it
  // like the others.
  expect(await talk.say('这一句会失败').ended).not.toMatchObject({ exitCode: 0 })
  await talk.say('再写一封谢信').ended
  expect(await injectedIn(talk)).toHaveLength(1)
  expect(promptsWith('再写一封谢信')[0]).not.toContain(HEADER)

  const sessions = () => [...anna().sessions.values()]
  // Polled, because the service may be told after the turn has ended. Three turns, the failed one
  // included, make one session with three commits.
  await expect.poll(() => sessions().map(({ commits }) => commits.length)).toEqual([3])
  const said = sessions()[0]!.messages.map(({ role, parts }) => `${role}: ${parts[0].text}`)
  // Four entries for three turns: a message marked as a user preference comes ahead of the first
  // words.
  expect(said.filter((words) => words.startsWith('user'))).toEqual([
    expect.stringContaining('[记忆类型: user_preference]'),
    'user: 以后用中文：给王总准备茶点',
    'user: 这一句会失败',
    'user: 再写一封谢信',
  ])
  // Recalled text must not flow back, or the service would take its own memories for something
  // new.
  expect(memory.heard()).not.toContain(HEADER)

  // The service has lost its session.
  anna().sessions.clear()
  await talk.say('写好了，寄出去吧').ended
  // A single new session with a single commit: the turn is written afresh, and the three before it
  // bring no commits of their own.
  await expect.poll(() => sessions().map(({ commits }) => commits)).toEqual([[2]])

  const question = { sessionId: talk.sessionId, projectName: key, text: '王总喝什么？', to: { kind: 'mivo' } }
  page.send({ type: 'room-send', clientRequestId: 'q1', ...question })
  const { usage } = await page.next('room-message-complete')
  expect(usage.memory).toMatchObject({ outcome: 'hit', items: 1 })
  expect(promptsWith('王总喝什么').at(-1)).toContain('乌龙茶')
  const { injections } = await server.json('GET', `${M}/browse/injections/${talk.sessionId}?enrich=true`)
  // One entry, counted twice: once for the first words of the conversation, once for the question
  // sent to the room. A repeated memory raises the count and adds no second entry.
  expect(injections).toMatchObject([{ times: 2, abstract: '# 王总只喝乌龙茶' }])
})

// Sets no memories itself and relies on those left by the test before; with none, the heading
// would not appear below.
test('a command stays one, whatever is remembered', async () => {
  const talk = await begin()
  const turn = talk.say('/context')
  await turn.ended
  expect(model.requests.some(({ said }) => said.includes('/context'))).toBe(false)
  expect(await injectedIn(talk)).toEqual([])

  // What is cleared has forgotten that, too.
  await talk.say('王总几点来？').ended
  await talk.say('/clear').ended
  await talk.say('王总到了').ended
  // Without the clearing, the second of these would get no heading, as the thank-you letter above
  // shows.
  for (const words of ['王总几点来？', '王总到了']) expect(promptsWith(words)[0]).toContain(HEADER)
})

test('asked what it remembers, the employee counts all of it, and begins with what was of use here', async () => {
  anna().memories = Array.from({ length: 56 }, (_, at) => ({
    path: `events/2026/08/16/第${at + 1}件.md`,
    text: `# 第 ${at + 1} 件事`,
  })).reverse()
  const talk = await begin()
  const turn = talk.say('你记了我什么')
  await turn.ended
  // The reply can be parsed because the script returns the tool result unchanged. Of 56 memories
  // 50 come back, while the total still says 56.
  const answer = JSON.parse(turn.reply())
  expect(answer).toMatchObject({ total: 56, returned: 50, truncated: true })
  const used = await injectedIn(talk)
  // With nothing used, all marks would be false and the comparison below would pass without
  // proving anything.
  expect(used.length).toBeGreaterThan(1)
  const marks = answer.memories.map(
    (each: { usedInThisConversation: boolean }) => each.usedInThisConversation,
  )
  // The marked ones must fill the front without a gap: with 3 used, places 0 to 2 are true and 3
  // to 49 false.
  expect(marks).toEqual(marks.map((_: boolean, place: number) => place < used.length))
})

test('a program hears nothing of it, in whatever conversation it has begun', async () => {
  anna().memories = [{ path: 'preferences/茶.md', text: '# 王总只喝乌龙茶' }]
  const service = `/api/client-service/workspace/${encodeURIComponent(key)}`
  await server.json('POST', `${service}/enable`)
  const { key: programsKey } = await server.json('POST', `${service}/keys`, {})
  const ask = async (content: string, session_id?: string) => {
    const messages = [{ role: 'user', content }]
    const headers = { authorization: `Bearer ${programsKey}` }
    const body = { model: 'any', messages, session_id }
    const answer = await server.request('POST', '/api/client/v1/chat/completions', body, headers)
    return (await answer.json()) as { choices: object[]; metadata: { session_id: string } }
  }
  const { choices, metadata } = await ask('你记了我什么')
  // The script makes up no such text, so it comes from the recall tool: the tool was called, and
  // refused.
  expect(JSON.stringify(choices)).toContain('not_the_user')
  // The owner joins the conversation the program began. Her turn could leave a memory in the
  // history that the program's next request carries.
  const talk = openConversation(await server.openSocket(), key, metadata.session_id)
  await talk.say('给王总准备点心').ended
  await ask('他喜欢喝什么', metadata.session_id)
  const heard = model.requests.filter(({ said }) => said === '他喜欢喝什么')
  // Exactly one request, and without the memory: an empty list or a repeated request fails as
  // well.
  expect(heard.map(({ body }) => JSON.stringify(body.messages).includes('乌龙茶'))).toEqual([false])
})

test('a memory that was stopped comes up no more, also after a kill; another of the same title does', async () => {
  // Both have the same title, so a suppression that went by title instead of address would hide
  // the new date too.
  anna().memories = [
    { path: 'preferences/旧.md', text: '# 交付日期\n九月一日' },
    { path: 'preferences/新.md', text: '# 交付日期\n十月一日' },
  ]
  const reason = '已经改期'
  const uri = 'viking://user/memories/preferences/旧.md'
  await server.json('POST', `${M}/governance/suppress`, { uri, reason })
  // A kill, not a stop: the suppression must already be stored when its request has been answered.
  await server.kill()
  server = await server.restart()
  await server.signIn()
  // The answer gets lost once, and then it takes a while.
  const moods = ['break off', { delayMs: 1000 }] as const
  let searches = 0
  memory.mood = ({ what }) => (what.endsWith('/search') ? moods[searches++] : undefined)
  const talk = await begin()
  const turn = talk.say('交付计划写一下')
  await turn.ended
  memory.mood = () => undefined
  expect(JSON.stringify(turn.frames())).toContain('正在查找相关记忆')
  const [prompt] = promptsWith('交付计划写一下')
  expect(prompt).toContain('十月一日')
  expect(prompt).not.toContain('九月一日')
  const { entries } = await server.json('GET', `${M}/browse/list?types=preferences`)
  // A suppressed memory stays in the list with its mark, so that its owner can find it and take
  // the suppression back.
  expect(entries).toMatchObject([
    { name: '旧.md', suppressed: true },
    { name: '新.md', suppressed: false },
  ])
})

test('whoever takes it back hears which memories are gone for good', async () => {
  const names = ['gone', 'broken', 'silent', 'there']
  const uris = names.map((name) => `viking://user/memories/preferences/${name}.md`)
  await server.json('POST', `${M}/governance/suppress`, { uris })
  anna().memories = [{ path: 'preferences/there.md', text: 'x' }]
  // Three ways of not getting a memory: "gone" is simply not there, "broken" gives a 502, "silent"
  // never answers. Only the first proves a loss, so all four are restored but just one is reported
  // as missing.
  memory.mood = ({ query }) => {
    const uri = query.get('uri') ?? ''
    if (uri.endsWith('broken.md')) return 502
    return uri.endsWith('silent.md') ? 'hang' : undefined
  }
  const restored = await server.json('POST', `${M}/governance/restore`, { uris })
  const { audit } = await server.json('GET', `${M}/governance/audit?limit=1`)
  expect(audit).toMatchObject([{ action: 'restore', uri: uris.at(-1) }])
  expect(await server.json('GET', `${M}/governance/equivalence`)).toEqual({ success: true, clusters: [] })
  memory.mood = () => undefined
  expect(restored).toMatchObject({ uris, restored: uris, missing: [uris[0]] })
})

test('a refused key is sent once, and shown to nobody', async () => {
  const alone = await startServer({
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any',
    ...memory.variablesFor('a-wrong-key'),
  })
  await alone.signIn()
  const place = (await alone.addWorkspace('alone')).key
  const talk = openConversation(await alone.openSocket(), place)
  // Two turns in one conversation, both successful: the refusal costs the user nothing, and the
  // second turn must not send the key again.
  for (const words of ['早上好', '再来一次']) {
    expect(await talk.say(words).ended).toMatchObject({ exitCode: 0 })
  }
  expect(memory.requests.filter((request) => request.key === 'a-wrong-key')).toHaveLength(1)
  const health = await alone.json('GET', `${M}/health`)
  expect(health).toMatchObject({ success: false, authRevoked: true, apiKeyConfigured: true })
  // The health answer may say that a key is configured and refused, but neither it nor the
  // server's output may contain the key.
  expect(JSON.stringify(health) + alone.output()).not.toContain('a-wrong-key')
  await alone.stop()
})

test('a service that never answers holds up one or two turns for a moment, and nothing else', async () => {
  memory.mood = () => 'hang'
  const stopped = await begin()
  const turn = stopped.say('这一句不说了')
  const heard = memory.requests.length
  // Waits until the service has been asked, so that the stop hits a turn already held up by it.
  await expect.poll(() => memory.requests.length).toBeGreaterThan(heard)
  const stoppedAt = Date.now()
  stopped.stop()
  await turn.ended
  expect(Date.now() - stoppedAt).toBeLessThan(4000)

  const searches = () => memory.requests.filter(({ what }) => what.endsWith('/search')).length
  const searched: number[] = []
  for (const words of ['第一句', '第二句', '第三句']) {
    const talk = await begin()
    expect(await talk.say(words).ended).toMatchObject({ exitCode: 0 })
    searched.push(searches())
    // The service is still being told of it.
    await server.json('DELETE', at(`/sessions/${talk.sessionId}`))
  }
  // The counts are running totals. 2, 3, 3 would pass and 2, 3, 4 would not: by the third
  // conversation the server has given up searching.
  expect(searched[2]).toBe(searched[1])
  // Open requests to the silent service must not keep the server from ending with code 0.
  expect(await server.stop()).toBe(0)
})

test('when the installation changes hands, nobody gets the memories of another', async () => {
  const shared = await startScriptedMemory(['anna', 'ben', 'operator'])
  const access = (name: string) => ({
    context_plane: {
      base_url: shared.url,
      api_key: `memory-key-of-${name}`,
      account_id: 'a-1',
      user_id: name,
    },
  })
  // Everyone has the same path but a text with their own name, so a prompt tells whose memories
  // were read.
  for (const person of Object.values(shared.people)) {
    person.memories = [{ path: 'profile.md', text: `# 这是 ${person.name} 的画像` }]
  }
  const ai = { api_key: 'sk', base_url: model.url }
  const cloud = await startScriptedCloud({ ai, ...access('anna') })
  const ownKey = shared.variablesFor('memory-key-of-operator')
  let house = await startServer({
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any',
    OPENVIKING_MEMORY_EQUIVALENCE_DISABLED: 'true',
    ...ownKey,
  })
  await house.signIn()
  const place = (await house.addWorkspace('shared')).key
  const rememberedOf = async (words: string) => {
    const talk = openConversation(await house.openSocket(), place)
    await talk.say(words).ended
    // Undefined means that no profile was in the prompt. The first match is taken from all
    // requests so far, so words used twice would give the older answer.
    return /这是 (\w+) 的画像/.exec(promptsWith(words)[0]!)?.[1]
  }
  const profile = { uri: 'viking://user/memories/profile.md' }
  // The cloud changes member and configuration first, so that the login already meets the new one.
  // The page then carries a ticket, and posting it hands the installation over.
  const takeOver = async (name: string) => {
    cloud.member = { sub: `m-${name}`, org_id: 'org-1' }
    cloud.configuration = { ai, ...access(name) }
    const browser = openBrowser()
    const { text } = await browser.open(`${house.url}/api/auth/kavro/login`)
    const ticket = /name="ticket" value="([^"]+)"/.exec(text)![1]!
    await browser.open(`${house.url}/api/auth/kavro/rebind`, { ticket })
    await house.signIn()
  }

  const restart = async (variables: Record<string, string>) => {
    await house.stop()
    house = await house.restart(variables)
    await house.signIn()
  }

  expect(await rememberedOf('还没有云')).toBe('operator')
  await restart(cloud.variables)
  // What it answers lets the house try a refused key again.
  await expect.poll(() => cloud.requests.map(({ what }) => what)).toContain('POST /api/entitlements/refresh')
  // The refresh has to come before the refusals begin; a later one could reopen the key and spoil
  // the second undefined below.
  shared.mood = () => 401
  expect(await rememberedOf('安娜的钥匙还不行')).toBeUndefined()
  shared.mood = () => undefined
  // The service would accept the key by now, but a refused key stays unused until new entitlements
  // arrive.
  expect(await rememberedOf('安娜的钥匙没有再试')).toBeUndefined()
  // It brings new entitlements.
  await house.signIn()
  expect(await rememberedOf('安娜的第一句')).toBe('anna')
  await house.json('POST', `${M}/governance/suppress`, profile)
  expect(await rememberedOf('安娜的第二句')).toBeUndefined()
  await takeOver('ben')
  // The suppressed address is the same for both members, so this also shows that a suppression
  // holds only for the one who made it.
  expect(await rememberedOf('本的第一句')).toBe('ben')

  // What the organisation has provided stays stored.
  await restart({ KAVRO_CLOUD_URL: '', OPENVIKING_API_KEY: '' })
  // The second member's access is still stored, but without the cloud it must not be used.
  expect(await rememberedOf('没有云，也没有钥匙')).toBeUndefined()
  await restart(ownKey)
  expect(await rememberedOf('又没有云了')).toBe('operator')
  // The key of the machine is that of whoever has worked here without the cloud.
  cloud.configuration = { ai }
  await restart(cloud.variables)
  // The entitlements no longer hold access to memories. The answer must be none at all, not those
  // of the operator.
  expect(await rememberedOf('又是本')).toBeUndefined()
  await house.stop()
  await Promise.all([shared.close(), cloud.close()])
})
