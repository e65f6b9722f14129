/*
 * Drives the skills endpoints of a running server, with a scripted model and a test marketplace
 * behind it, and compares its answers with the files on disk. A skill goes from the marketplace or
 * an uploaded archive into a pool under the workspace root, and from there as a copy into the
 * workspaces that mount it. The tests share one server, one pool and one marketplace and build on
 * each other in order: `report` and `ledger` come from earlier tests and are needed by later ones.
 * A restart replaces the shared server object, so the helpers look it up at the moment of each
 * call.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { zipSync } from 'fflate'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createTestMarketplace, type TestMarketplace } from '../server/office/skills/testMarketplace.ts'
import { markdown, writeFiles } from '../server/office/skills/testSkills.ts'
import { cleanVariables } from './kit/cleanVariables.ts'
import { openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

let model: ScriptedModel
let marketplace: TestMarketplace
let server: RunningServer
/**
 * Worked out once from the first server, so it holds only as long as restarts keep the same
 * workspace root.
 */
let pool: string

// The order matters: the model's address goes into the variables, the marketplace is made in the
// home folder they name, and the server needs both.
beforeAll(async () => {
  model = await startScriptedModel(obedientModel)
  const variables = cleanVariables({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  marketplace = createTestMarketplace(variables.HOME!)
  server = await startServer({ ...variables, SKILLS_MARKETPLACE_REPO_URL: marketplace.url })
  await server.signIn()
  pool = join(server.workspaceRoot, '.system', 'skills')
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

// biome-ignore lint/suspicious/noExplicitAny: answers have every shape
type Answer = { status: number } & Record<string, any>
/**
 * The body is spread after the status, so a `status` field in the body would replace the HTTP one.
 * An error status does not throw; a broken connection or a body that is not JSON does.
 */
const post = async (path: string, body: object = {}): Promise<Answer> => {
  const answer = await server.request('POST', `/api/${path}`, body)
  return { status: answer.status, ...((await answer.json()) as object) }
}
const mount = (workspace: string, skillName: string) =>
  post('workspace-skills/mount', { workspace, skillName })
const unmount = (workspace: string, skillName: string) =>
  post('workspace-skills/unmount', { workspace, skillName })
/**
 * Expects a server that was stopped or killed before. The new object has to go into the shared
 * variable, or the helpers would go on talking to the old one.
 */
const restart = async () => {
  server = await server.restart()
  await server.signIn()
}
/** Every file below a folder with its text. */
const filesIn = (folder: string): Record<string, string> =>
  Object.fromEntries(
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter((path) => statSync(join(folder, path)).isFile())
      .map((path) => [path, readFileSync(join(folder, path), 'utf8')]),
  )
/**
 * Names the same folder under both parameters and turns into a query string when put into a
 * template.
 */
const ofWorkspace = (folder: string) => new URLSearchParams({ projectPath: folder, workspace: folder })

test('an update reaches the pool and the workspaces, also after a restart', async () => {
  marketplace.publishSkill('report', '1.0.0', { 'scripts/run.sh': 'echo 1' })
  const refresh = () => post('skills/refresh')
  // Twenty refreshes overlap here, and none may fail because another one is at work.
  const answers = await Promise.all(Array.from({ length: 20 }, refresh))
  expect(answers.map(({ status }) => status)).toEqual(Array(20).fill(200))

  // With the marketplace out of reach a refresh fails, but an install still succeeds from what the
  // earlier refreshes have brought.
  marketplace.setReachable(false)
  expect(await refresh()).toMatchObject({ status: 503, code: 'MARKETPLACE_SYNC_FAILED' })
  const installed = await post('skills/install', { skillName: 'report' })
  expect(installed).toMatchObject({ status: 200, data: { name: 'report', version: '1.0.0' } })
  // A list with one unknown name still answers 200. The overall `success` is false, and the
  // results tell per name, in the order asked, what became of it.
  const several = await post('skills/install', { skillNames: ['nothing', 'report'], force: true })
  const results = [
    { name: 'nothing', success: false },
    { name: 'report', success: true },
  ]
  expect(several).toMatchObject({ status: 200, data: { success: false, results } })
  marketplace.setReachable(true)

  const { folder } = await server.addWorkspace('sales')
  expect(await mount(folder, 'report')).toMatchObject({ success: true, skill: { name: 'report' } })
  // The restart lies between mount and update, so the server has to find the workspace's copy
  // again without anything it held in memory.
  await server.stop()
  await restart()
  // No refresh follows the publishing, so the update itself has to fetch 2.0.0.
  marketplace.publishSkill('report', '2.0.0', { 'scripts/run.sh': 'echo 2' })
  expect(await post('skills/update/report')).toMatchObject({ data: { success: true } })
  // The first query asks about the skill without a workspace, the second about the workspace's
  // copy. Both must give the new version.
  for (const query of ['', ofWorkspace(folder)]) {
    const { data } = await server.json('GET', `/api/skills/report?${query}`)
    expect(data.version).toBe('2.0.0')
  }
  for (const copy of [pool, join(folder, '.claude', 'skills')]) {
    expect(readFileSync(join(copy, 'report', 'scripts', 'run.sh'), 'utf8')).toBe('echo 2')
  }
})

test('an update that a workspace has missed reaches it with the next start, or when it is back', async () => {
  marketplace.publishSkill('minutes', '1.0.0', { 'scripts/run.sh': 'echo 1' })
  await post('skills/refresh')
  await post('skills/install', { skillName: 'minutes' })
  const here = await server.addWorkspace('here')
  const away = await server.addWorkspace('away')
  for (const { folder } of [here, away]) await mount(folder, 'minutes')
  // The project is removed from the server's list but its folder stays, as the reading of its
  // script further down shows.
  await server.json('DELETE', `/api/projects/${encodeURIComponent(away.key)}`, { force: true })
  await server.kill()
  // As if the server had died between the pool and the workspaces.
  writeFiles(pool, { 'minutes/scripts/run.sh': 'echo 2' })
  await restart()
  const scriptIn = (folder: string) =>
    readFileSync(join(folder, '.claude/skills/minutes/scripts/run.sh'), 'utf8')
  // Polled, because the copying may still go on when the server already answers.
  await expect.poll(() => scriptIn(here.folder)).toBe('echo 2')
  // Checked after `here` has the new text, when the start has demonstrably been handing out
  // copies, and the removed workspace still has the old one.
  expect(scriptIn(away.folder)).toBe('echo 1')
  // The same name has to lead to the same folder again, since the poll reads the path from before
  // the removal.
  await server.addWorkspace('away')
  await expect.poll(() => scriptIn(away.folder)).toBe('echo 2')
})

/**
 * Form fields are text, so a flag is passed as 'true'. The file is appended ahead of them, and a
 * form keeps that order. `Uint8Array.from` copies the bytes, so that a Buffer and the output of
 * `zipSync` both reach the Blob as a plain array.
 */
const importPackage = async (name: string, bytes: Uint8Array, fields: Record<string, string> = {}) => {
  const form = new FormData()
  form.append('file', new Blob([Uint8Array.from(bytes)]), name)
  for (const [field, value] of Object.entries(fields)) form.append(field, value)
  return post('skills/import', form)
}
/**
 * The keys become entry names as they stand, which is how an entry such as `../out` gets into an
 * archive.
 */
const zipped = (files: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(files).map(([path, text]) => [path, Buffer.from(text)])))

test('what the organisation has locked stays as it is', async () => {
  const locked = writeFiles(join(pool, 'ledger'), {
    'SKILL.md': markdown('version: 1.0.0'),
    '.kavro-cloud.json': '{"locked":true}',
  })
  const before = filesIn(locked)
  // Offers a higher version, so that install and update have something they could put in place of
  // the locked 1.0.0.
  marketplace.publishSkill('ledger', '9.0.0')
  await post('skills/refresh')
  const force = { skillName: 'ledger', force: true }
  // The calls are awaited one after the other, so the answers keep this order: install 500, import
  // 400, update 403, uninstall 403, all with the same code.
  const answers = [
    await post('skills/install', force),
    await importPackage('ledger.zip', zipped({ 'SKILL.md': 'mine' }), { force: 'true' }),
    await post('skills/update/ledger'),
    await post('skills/uninstall', force),
  ]
  const code = 'CLOUD_MANAGED_SKILL_LOCKED'
  expect(answers).toMatchObject([500, 400, 403, 403].map((status) => ({ status, code })))
  // Compares names and texts, so an added or removed file fails as well as a changed one.
  expect(filesIn(locked)).toEqual(before)
})

const delivering = (path: string) =>
  markdown(`name: "Packed_Tool"\nmetadata: { delivery: { kind: directory, path: '${path}' } }`)

test('a skill comes out of an archive whole, or not at all', async () => {
  const source = writeFiles(join(server.variables.HOME!, 'packed'), {
    'tool/SKILL.md': markdown('name: Packed Tool'),
    'tool/scripts/run.sh': 'echo',
  })
  // Writes the archive to standard output, with entries relative to `source`. The limit of 2 ** 24
  // bytes, 16 MiB, replaces Node's much smaller default, beyond which the call throws.
  const packed = (...more: string[]) =>
    execFileSync('tar', ['-czf', '-', ...more, '.'], { cwd: source, maxBuffer: 2 ** 24 })
  // Three endings, one of them in capitals, lead to the same skill: `Packed Tool` and
  // `Packed_Tool` both become `packed-tool`. From the second round on it already exists, so
  // `force` is needed.
  for (const [name, bytes] of [
    ['a.tgz', packed()],
    ['b.tar.gz', packed()],
    ['c.ZIP', zipped({ 'x/SKILL.md': delivering('outputs/*'), 'x/scripts/run.sh': 'echo' })],
  ] as const) {
    const answer = await importPackage(name, bytes, { scope: 'global', force: 'true' })
    expect(answer, name).toMatchObject({ status: 200, data: { name: 'packed-tool', scope: 'global' } })
    // The archive's top folder, `tool` or `x`, must be gone from the paths, and nothing else may
    // lie beside the two files.
    expect(Object.keys(filesIn(join(pool, 'packed-tool'))).sort()).toEqual(['SKILL.md', 'scripts/run.sh'])
  }
  // A given name is brought into shape, so `My Skill_Two` becomes `my-skill-two`. In the other
  // case the name comes from the file name: `Sales Week` is what counts of it, without the Chinese
  // word and both endings.
  const named = { 'My Skill_Two': 'my-skill-two', '': 'sales-week' }
  for (const [skillName, name] of Object.entries(named)) {
    const answer = await importPackage('销售 Sales Week.tar.zip', zipped({ 'SKILL.md': '' }), { skillName })
    expect(answer).toMatchObject({ data: { name } })
  }
  // Taken before the refusals, to show afterwards that none of them has left a skill behind.
  const there = readdirSync(pool)
  // Made only now, because the archives packed above had to be free of links. From here on
  // `packed()` contains one that leads out of the archive.
  execFileSync('ln', ['-s', '/etc', join(source, 'tool', 'link')])
  // File name, content, expected code and form fields. The archive with the link gets a name of
  // its own, as `packed-tool` is taken and could be refused for that instead. `a/b/c` is too deep,
  // while `x/SKILL.md` was found above. The 31 MiB are mere zeros, so the size must be judged
  // before the content, and the `.rar` holds a proper zip, so its ending decides.
  const refused: [string, Uint8Array, string, Record<string, string>?][] = [
    ['packed-tool.zip', zipped({ 'SKILL.md': '' }), 'SKILL_ALREADY_EXISTS'],
    ['a.tgz', packed(), 'ZIP_SLIP_DETECTED', { skillName: 'linked' }],
    ['a.zip', zipped({ 'SKILL.md': '', '../out': '' }), 'ZIP_SLIP_DETECTED'],
    ['a.zip', zipped({ 'a/b/c/SKILL.md': '' }), 'SKILL_MD_NOT_FOUND'],
    ['a.zip', zipped({ 'SKILL.md': markdown('name: 周报') }), 'INVALID_SKILL_NAME'],
    ['a.zip', zipped({ 'SKILL.md': markdown('effort: deep') }), 'INVALID_SKILL_DECLARATION'],
    ['a.zip', zipped({ 'SKILL.md': delivering('.task/x') }), 'INVALID_SKILL_DECLARATION'],
    ['a.zip', zipped({ 'SKILL.md': '' }), 'INVALID_SCOPE', { scope: 'user' }],
    ['a.zip', Buffer.alloc(31 * 2 ** 20), 'FILE_TOO_LARGE'],
    ['a.rar', zipped({ 'SKILL.md': '' }), 'INVALID_FILE_TYPE'],
  ]
  for (const [name, bytes, code, fields] of refused) {
    expect(await importPackage(name, bytes, fields), code).toMatchObject({ success: false, code })
  }
  // The set is there because the two working folders may already be in the first listing. They may
  // stay, but the next line wants them empty.
  expect(readdirSync(pool).sort()).toEqual([...new Set([...there, '.uploads', '.temp-import'])].sort())
  for (const folder of ['.uploads', '.temp-import']) expect(readdirSync(join(pool, folder))).toEqual([])
})

test('a copy of the platform’s that somebody packs is theirs from then on', async () => {
  const { folder: from } = await server.addWorkspace('from')
  const { folder: to } = await server.addWorkspace('to')
  await mount(from, 'report')
  const copy = filesIn(join(from, '.claude', 'skills', 'report'))
  // Makes sure that the packed copy really carries the platform's mark, or the test would prove
  // nothing. The name is given in an array because a plain string would be split at its dots.
  expect(copy).toHaveProperty(['.kavro-skill-managed.json'])
  const fields = { scope: 'project', projectPath: to }
  expect(await importPackage('report.zip', zipped(copy), fields)).toMatchObject({ data: { mounted: true } })
  // Unmounting deletes the platform's copy in `from`. In `to` the same files came in by import, so
  // they belong to the user and stay, despite the mark that was packed with them.
  for (const [workspace, isThere] of [
    [from, false],
    [to, true],
  ] as const) {
    await unmount(workspace, 'report')
    expect(existsSync(join(workspace, '.claude', 'skills', 'report', 'SKILL.md'))).toBe(isThere)
  }
  // Neither does the next start mount it again.
  await server.stop()
  await restart()
  // The register must remember the skill as unmounted; its files are still in the folder and must
  // not count as a mount.
  const config = await server.json('GET', `/api/workspace-skills/config?${ofWorkspace(to)}`)
  expect(config.skills).toMatchObject({ mounted: [], unmounted: ['report'] })
})

test('many mounts at once all count, and a damaged register is left alone', async () => {
  const { folder } = await server.addWorkspace('many')
  const names = Array.from({ length: 20 }, (_, index) => `skill-${index}`)
  for (const name of names) writeFiles(pool, { [`${name}/SKILL.md`]: '' })
  const register = '.claude/workspace-skills.yaml'
  // The register already holds a key that has nothing to do with skills, which has to survive the
  // rewriting.
  writeFiles(folder, { [register]: 'ours: { kept: true }\nskills: { mounted: [] }\n' })
  // All twenty mounts change the same file. If two read it before either wrote, one name would be
  // lost.
  await Promise.all(names.map((name) => mount(folder, name)))
  const config = await server.json('GET', `/api/workspace-skills/config?${ofWorkspace(folder)}`)
  // `sort` works in place, so `names` itself is in text order afterwards, with `skill-10` before
  // `skill-2`. The comparison of the folders below relies on that.
  expect(config.skills.mounted.sort()).toEqual(names.sort())
  expect(config.ours).toEqual({ kept: true })
  expect(readdirSync(join(folder, '.claude', 'skills')).sort()).toEqual(names)

  // The bracket is never closed, so this is not valid YAML. The mount has to fail without writing,
  // or it would wipe out what a person could still repair.
  writeFiles(folder, { [register]: 'skills: [' })
  expect(await mount(folder, 'report')).toMatchObject({ status: 500 })
  expect(readFileSync(join(folder, register), 'utf8')).toBe('skills: [')
})

test('a conversation has the mounted skills with their sub-agents, and those that its message picks', async () => {
  const { key, folder } = await server.addWorkspace('talks')
  const agent = markdown('name: checker\ndescription: Checks the roster.', 'Check.')
  writeFiles(pool, {
    'roster/SKILL.md': markdown('description: 维护花名册的技能'),
    'roster/agents/a.md': agent,
    'salary/SKILL.md': markdown('title: 工资', '先算工资，再核对。'),
  })
  mkdirSync(join(folder, '.claude', 'agents'), { recursive: true })
  // A sub-agent of the user's own, which must outlast the mounting and unmounting of a skill that
  // brings another.
  const own = join(folder, '.claude', 'agents', 'own.md')
  writeFileSync(own, 'mine')
  // The sub-agent comes from `a.md` but lands as `checker.md`, after the name in its header.
  await mount(folder, 'roster')
  expect(readFileSync(join(folder, '.claude', 'agents', 'checker.md'), 'utf8')).toContain(
    'Checks the roster.',
  )

  // `salary` is not mounted. Its entry from the mentions is handed back unchanged as the reference
  // for this one message.
  const { items } = await server.json('GET', `/api/skills/mentions?${ofWorkspace(folder)}`)
  const skillRefs = items.filter(({ name }: { name: string }) => name === 'salary')
  const prepare = () => post('skills/prepare-invocation', { projectPath: folder, skillRefs, commit: true })
  expect(await prepare()).toMatchObject({ status: 200, ready: true })

  const tab = await server.openSocket()
  await openConversation(tab, key).say('核对一下', { skillRefs }).ended
  // Requests without tools are passed over. The words are looked for at the end of what was said,
  // so text in front of them does no harm.
  const request = model.requests.find(({ said, body }) => body.tools?.length && said.endsWith('核对一下'))!
  // The first words are the description of the mounted skill, the second the body of the one
  // picked with the message.
  for (const words of ['维护花名册的技能', '先算工资，再核对。']) {
    expect(JSON.stringify(request.body)).toContain(words)
  }
  // The reference was taken from the old text, so the same call that succeeded before must now ask
  // the user to choose again.
  writeFiles(pool, { 'salary/SKILL.md': '改过了' })
  expect(await prepare()).toEqual({
    status: 409,
    error: expect.stringContaining('已更新，请重新选择后发送。'),
  })

  await unmount(folder, 'roster')
  expect(readdirSync(join(folder, '.claude', 'agents'))).toEqual([basename(own)])
  await tab.close()
})

test('a skill that is mounted during a conversation is there in its next message', async () => {
  const { key, folder } = await server.addWorkspace('later')
  writeFiles(pool, { 'tax/SKILL.md': markdown('description: 算税的技能') })
  const tab = await server.openSocket()
  const talk = openConversation(tab, key)
  // Sends the words and looks into the request they led to. Each call needs different words, since
  // `find` takes the first match and would otherwise return an earlier request.
  const isKnown = async (words: string) => {
    await talk.say(words).ended
    const { body } = model.requests.find(
      (request) => request.body.tools?.length && request.said.endsWith(words),
    )!
    return JSON.stringify(body).includes('算税的技能')
  }
  expect(await isKnown('还没有技能')).toBe(false)
  await mount(folder, 'tax')
  expect(await isKnown('现在有了技能')).toBe(true)

  // Read only after a turn has ended, when the conversation has its id.
  const { sessionId } = talk
  const loading = { workspace: folder, command: '/skill tax', sessionId }
  expect(await post('workspace-skills/load', loading)).toMatchObject({ type: 'skill_loaded', name: 'tax' })
  const loadedIn = (id: string) =>
    server.request('GET', `/api/workspace-skills/loaded?${ofWorkspace(folder)}&sessionId=${id}`)
  expect(await (await loadedIn(sessionId!)).json()).toEqual({ skills: ['tax'] })
  // An id that is not among the user's conversations is refused, not answered with an empty list.
  expect((await loadedIn('somebody-elses')).status).toBe(403)

  // One of the user's own stays in its folder, and nobody is offered it any more.
  writeFiles(folder, { '.claude/skills/own/SKILL.md': markdown('description: 自己写的技能') })
  // One after the other, because the unmount has to follow the finished mount.
  for (const change of [mount, unmount]) await change(folder, 'own')
  await openConversation(tab, key).say('新的会话').ended
  // The new conversation's turn has ended, so the last request with tools is taken as its own;
  // earlier ones belong to the other talk.
  const { body } = model.requests.findLast((request) => request.body.tools?.length)!
  expect(JSON.stringify(body)).not.toContain('自己写的技能')
  await tab.close()
})

test('nobody reaches beyond the skills and their own workspaces', async () => {
  // Puts a real skill right beside the pool. Without it, the 404s below could simply mean that
  // there is nothing to find.
  writeFiles(pool, { '../x/SKILL.md': 'secret' })
  const ask = async (path: string) => (await server.request('GET', `/api/skills/${path}`)).status
  expect(await ask('..%2Fx')).toBe(404)
  expect(await ask('..%2Fx/file?path=SKILL.md')).toBe(404)
  // `ledger` exists since the test of locked skills, so this too is a refusal and not a file that
  // is absent. The next line shows that the route does work for a path within the skill.
  expect(await ask('report/file?path=..%2Fledger%2FSKILL.md')).toBe(404)
  expect(await ask('report/file?path=SKILL.md')).toBe(200)
  for (const path of ['installed', 'mentions', 'report', 'marketplace', 'stats']) {
    // The pool lies under the workspace root but is no workspace, so naming it as one is refused
    // on all these routes.
    expect(await ask(`${path}?${ofWorkspace(pool)}`), path).toBe(403)
  }
  expect(await ask('update-logs')).toBe(200)
})

test('after a kill each skill is whole, old or new, and there once', async () => {
  const names = ['one', 'two', 'three', 'four']
  // Forty files that hold nothing but their version: a skill made of two versions shows up as two
  // different texts.
  const pages = Array.from({ length: 40 }, (_, index) => `references/${index}.md`)
  const filesOf = (version: string) => Object.fromEntries(pages.map((page) => [page, version]))
  const publish = async (version: string) => {
    for (const name of names) marketplace.publishSkill(name, version, filesOf(version))
    await post('skills/refresh')
  }
  const { folder } = await server.addWorkspace('killed')
  await publish('1.0.0')
  for (const skillName of names) {
    await post('skills/install', { skillName })
    await mount(folder, skillName)
  }
  for (const version of ['2.0.0', '3.0.0', '4.0.0']) {
    await publish(version)
    const archive = zipped({ 'SKILL.md': markdown('name: brought'), ...filesOf(version) })
    // Repeats the work until a call throws, which is what the kill brings about. An error status
    // does not end the loop, as `post` returns it like any other answer.
    const untilKilled = async (work: () => Promise<unknown>) => {
      try {
        for (;;) await work()
      } catch {}
    }
    // Five loops at once: two update, two install by force and one imports, so the kill can hit
    // any of these ways of replacing a skill.
    const atWork = [
      ...['one', 'two'].map((name) => untilKilled(() => post(`skills/update/${name}`))),
      ...['three', 'four'].map((skillName) =>
        untilKilled(() => post('skills/install', { skillName, force: true })),
      ),
      untilKilled(() => importPackage('brought.zip', archive, { force: 'true' })),
    ]
    // The kill comes after 274, 311 and 348 ms for the three versions, and so at different points
    // of the work.
    await new Promise((resolve) => setTimeout(resolve, 200 + 37 * Number(version[0])))
    await server.kill()
    // All loops must have ended before the restart. One that was still running would pick up the
    // new server and go on changing skills during the checks.
    await Promise.all(atWork)
    await restart()

    const { items } = (await server.json('GET', `/api/skills/installed?${ofWorkspace(folder)}`)).data
    const listed = items.map(({ name }: { name: string }) => name)
    expect(new Set(listed).size).toBe(listed.length)
    expect(listed).toEqual(expect.arrayContaining(names))
    // Whatever the kill has kept from the workspace, it gets now.
    const copies = join(folder, '.claude', 'skills')
    const pageOf = (place: string, name: string) => readFileSync(join(place, name, pages[0]!), 'utf8')
    // The pool is read once, when the expectation is set up, and the workspace again with every
    // poll. A mere match is enough, as either version may have won.
    await expect
      .poll(() => names.map((name) => pageOf(copies, name)))
      .toEqual(names.map((name) => pageOf(pool, name)))
    // Names with a leading dot are working folders, such as `.uploads` and `.temp-import`. The
    // start has to clear them away in both places.
    const hiddenIn = (place: string) => readdirSync(place).filter((name) => name.startsWith('.'))
    await expect.poll(() => [pool, copies].flatMap(hiddenIn)).toEqual([])
    for (const place of [pool, copies]) {
      for (const name of names) {
        const files = filesIn(join(place, name))
        // A page that is absent counts as undefined and so as a second value. That all forty are
        // absent is ruled out by the reading of the first page above.
        expect(new Set(pages.map((page) => files[page])).size, `${place} ${name}`).toBe(1)
      }
    }
  }
})

test('without a catalogue the page hears how to get one', async () => {
  await server.stop()
  // The server stays without a marketplace from here on, so tests that publish skills have to come
  // before this one.
  server = await server.restart({ SKILLS_MARKETPLACE_REPO_URL: '' })
  await server.signIn()
  const answer = await server.request('GET', '/api/skills/marketplace')
  expect([answer.status, await answer.json()]).toEqual([
    503,
    {
      success: false,
      error: 'Marketplace 未配置',
      code: 'MARKETPLACE_NOT_CONFIGURED',
      hint: '请配置 SKILLS_MARKETPLACE_REPO_URL 环境变量',
    },
  ])
  // The same code as for a marketplace that cannot be reached.
  expect(await post('skills/refresh')).toMatchObject({ status: 503, code: 'MARKETPLACE_SYNC_FAILED' })
  const missing = await server.request('GET', '/api/skills/nobody')
  expect(await missing.json()).toEqual({ success: false, error: 'Skill "nobody" not found' })
})
