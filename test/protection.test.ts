/*
 * Checks what the server's snapshots keep of a workspace when an agent writes, when git fails,
 * when a rollback is cut off. A wrapper stands before the real git on the server's PATH, and the
 * tests steer and read it through the files broken and starts. All tests share one server and this
 * wrapper, so a test that makes git fail has to mend it before the next one begins. The test that
 * kills the server puts its successor into the shared variable, where the final stop finds it.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

let model: ScriptedModel
let server: RunningServer
let starts: string
let broken: string

/** The server's git notes each of its starts, and fails while there is a certain file. */
beforeAll(async () => {
  model = await startScriptedModel(obedientModel)
  const programs = mkdtempSync(join(tmpdir(), 'programs-'))
  starts = join(programs, 'starts')
  broken = join(programs, 'broken')
  // The wrapper needs the absolute path: with its own folder first on the server's PATH, a bare
  // git would start the wrapper again without end.
  const git = execFileSync('which', ['git'], { encoding: 'utf8' }).trim()
  // The arguments are noted before the check for the broken file, so failing starts are counted
  // too. The exec passes on the output and the exit code of the real git.
  writeFileSync(
    join(programs, 'git'),
    `#!/bin/sh\necho "$@" >> '${starts}'\n[ ! -f '${broken}' ] || exit 1\nexec '${git}' "$@"\n`,
    {
      mode: 0o755,
    },
  )
  server = await startServer({
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any key',
    PATH: `${programs}:${process.env.PATH}`,
  })
  await server.signIn()
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

const at = (key: string, path = '') => `/api/projects/${encodeURIComponent(key)}/snapshots${path}`

test('a person’s note beside a new film is safe before the agent writes over it', async () => {
  const { key, folder } = await server.addWorkspace('影片')
  writeFileSync(join(folder, 'note.txt'), '只此一份')
  writeFileSync(join(folder, 'film.mp4'), '')
  // This makes the empty file 100 MiB long without writing any content.
  truncateSync(join(folder, 'film.mp4'), 100 * 1024 * 1024)
  const tab = await server.openSocket()
  const turn = openConversation(tab, key).say('please write note.txt "from the agent"')
  await turn.ended
  expect(readFileSync(join(folder, 'note.txt'), 'utf8')).toBe('from the agent')

  const { snapshots } = await server.json('GET', at(key))
  const before = snapshots.find(({ origin }: { origin: string }) => origin === 'run-pre')
  expect(before.reason).toBe('please write note.txt "from the agent"')
  const file = await server.json('GET', at(key, `/${before.commitId}/file?filePath=note.txt`))
  expect(file.content).toBe('只此一份')
  const film = await server.json('GET', at(key, `/${before.commitId}/file?filePath=film.mp4`))
  const told = turn.frames().filter((frame) => frame.type === 'claude-status')
  // Either outcome will do: the film is in the snapshot, or a status frame names it. Only leaving
  // it out silently fails.
  expect(film.exists || JSON.stringify(told).includes('film.mp4')).toBe(true)
})

test('the page is told before a turn that nothing protects', async () => {
  const { key, folder } = await server.addWorkspace('无保护')
  writeFileSync(join(folder, 'a.txt'), 'a')
  writeFileSync(broken, '')
  const turn = openConversation(await server.openSocket(), key).say('hello')
  expect(await turn.ended).toMatchObject({ exitCode: 0 })
  // Git works again before the frames are judged, so a missing message here doesn't spoil the
  // tests that follow.
  rmSync(broken)
  const said = turn.frames().map((frame) => (frame.type === 'claude-status' ? frame.data.message : ''))
  expect(said).toContainEqual(expect.stringContaining('这一轮没有保护点'))
})

test('a quiet turn starts git no more than once, and the end of a run clears old repositories away', async () => {
  const { key, folder } = await server.addWorkspace('安静')
  writeFileSync(join(folder, 'a.txt'), 'a')
  await server.json('POST', at(key))
  const projects = join(server.workspaceRoot, '.system/projects')
  const old = readdirSync(projects).map((name) => join(projects, name, 'archived-snapshots-20200101.git'))
  for (const archive of old) {
    mkdirSync(archive)
    // The name and the modification time both make the archive look years old.
    utimesSync(archive, 0, 0)
  }
  const tab = await server.openSocket()
  const talk = openConversation(tab, key)
  await talk.say('please write b.txt "b"').ended
  const areLeft = () => old.filter((archive) => existsSync(archive)).length
  // Exactly one archive goes, though every project folder got one: with three projects, two
  // archives remain. The clearing may still be under way when the turn has ended, hence the poll.
  await expect.poll(() => areLeft()).toBe(old.length - 1)

  // Emptied here, so the turn that wrote b.txt doesn't count.
  writeFileSync(starts, '')
  await talk.say('hello').ended
  // It begins when the one before has its closing point.
  await talk.say('hello again').ended
  // The agent program has questions of its own, and the look at old repositories may not be over.
  const lines = readFileSync(starts, 'utf8')
    .split('\n')
    .filter((line) => line.includes('commit.gpgSign=false') && !line.includes('rev-list'))
  expect(lines.length, lines.join('\n')).toBeLessThanOrEqual(1)
})

test('an agent commits to the repository that its workspace got during their conversation', async () => {
  const { key, folder } = await server.addWorkspace('仓库')
  const talk = openConversation(await server.openSocket(), key)
  const options = { permissionMode: 'bypassPermissions' }
  // This turn comes before the repository exists, so the conversation has begun without one.
  await talk.say('hello', options).ended
  await server.json('POST', '/api/git/init', { project: key })
  // The identity is part of the command, which therefore doesn't depend on the git settings of the
  // machine.
  const commit = 'git -c user.name=a -c user.email=a@b.example commit --allow-empty -m "by the agent"'
  await talk.say(`run \`${commit}\``, options).ended
  expect(execFileSync('git', ['log', '--format=%s'], { cwd: folder, encoding: 'utf8' })).toBe(
    'by the agent\n',
  )
})

test('a rollback that was cut off is finished at the next start', async () => {
  const { key, folder } = await server.addWorkspace('中断')
  // Index 31 gives 1/31.txt. Thousands of files keep the rollback busy long enough to be
  // interrupted.
  const names = Array.from({ length: 3000 }, (_, index) => `${index % 30}/${index}.txt`)
  const write = (text: string) => {
    for (const name of names) {
      mkdirSync(join(folder, name, '..'), { recursive: true })
      writeFileSync(join(folder, name), text)
    }
  }
  // The distinct contents: one entry when all files agree, both texts in the middle of a rollback.
  const read = () => new Set(names.map((name) => readFileSync(join(folder, name), 'utf8')))
  write('old')
  const { commitId } = await server.json('POST', at(key))
  write('new')
  // The kill breaks this connection, and without the catch the rejected request would fail the
  // test.
  const rollback = server.request('POST', at(key, `/${commitId}/rollback`)).catch(() => null)
  // The first file with the old text shows that the rollback has begun. Looking every millisecond
  // leaves most of the work undone when the kill comes.
  await expect.poll(() => read(), { interval: 1 }).toContain('old')
  await server.kill()
  await rollback
  server = await server.restart()
  await server.signIn()
  // Nobody has asked for the rollback again, so the files that still said new were finished by the
  // restarted server itself.
  await expect.poll(() => [...read()]).toEqual(['old'])
})
