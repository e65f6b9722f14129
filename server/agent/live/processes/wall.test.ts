import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { createAgentEnvironment } from '../environment/index.ts'
import { type AgentProcesses, createAgentProcesses } from './index.ts'
import { createWall } from './wall.ts'

let env: TestEnvironment
let agents: AgentProcesses
beforeEach((context) => {
  env = createTestEnvironment({ JWT_SECRET: 'of the server' })
  env.variables.SORVANE_DB_PATH = join(env.root, 'accounts.db')
  env.variables.KAVRO_DESKTOP_USER_DATA_DIR = join(env.root, 'desktop')
  agents = createAgentProcesses(env, createAgentEnvironment(env))
  env.paths.ensureUserClaudeHomeStructure('1')
  context.skip(!agents.isWalled(), 'bubblewrap is missing, or may do nothing here')
})
afterEach(() => env.end())

const write = (...paths: string[]) => {
  for (const path of paths) {
    mkdirSync(dirname(join(env.root, path)), { recursive: true })
    writeFileSync(join(env.root, path), `content of ${path}`)
  }
}

/** Stands in for an agent of user 1 in the workspace "work". */
function start(script: string) {
  mkdirSync(join(env.root, 'work'), { recursive: true })
  return agents.spawnClaudeCodeSdkProcess({
    command: 'sh',
    args: ['-c', script],
    cwd: join(env.root, 'work'),
    env: { HOME: env.paths.getUserClaudeHomeDir('1'), TMPDIR: join(env.root, 'kavro/own') },
    projectName: 'work',
  })
}
const outputOf = (script: string) => text(start(script).stdout)

it('hides the files of the server and of other people, by whatever name they are called', async () => {
  const hidden = [
    ...['.sorvane/.token-secret', '.system/ssh/id_rsa', '.system/cache/tool-servers/other/config.json'],
    ...['.system/users/2/claude-home/.claude/projects/a/b.jsonl', '.claude/projects/a/b.jsonl'],
    // Nobody has told anybody about these.
    ...['.sorvane', '.system', '.system/cache', '.system/users/1'].map((folder) => `${folder}/later/state`),
    'desktop/page/Default/Local Storage/leveldb/1.log',
  ]
  const seen = [
    ...['.system/users/1/claude-home/.claude/projects/a/b.jsonl', '.system/skills/pdf/SKILL.md'],
    ...['.system/mcp-servers/a/bin/a', '.system/cache/agent-config/a/.claude/settings.json'],
    ...['.system/projects/work/git/HEAD', '.system/projects/other/git/HEAD', 'other/notes.txt'],
    '.system/plugins/a/server.js',
  ]
  write(...hidden, ...seen, '.system/projects/work/snapshots.git/HEAD')
  mkdirSync(join(env.root, 'work'))
  symlinkSync('../.sorvane/.token-secret', join(env.root, 'work', 'notes.txt'))

  const found = await outputOf(`cat notes.txt; grep -rh 'content of' .. 2> /dev/null`)
  const paths = found.split('\n').flatMap((line) => line.split('content of ')[1] ?? [])
  expect(paths.sort()).toEqual([...seen, '.system/projects/work/snapshots.git/HEAD'].sort())
})

it('lets an agent write what is its own, and leaves the rest as it is', async () => {
  const home = '.system/users/1/claude-home'
  const obeyed = ['.claude/settings.json', '.claude.json'].map((name) => join(home, name))
  const repositories = ['work/git', 'work/snapshots.git', 'other/git']
  write(...repositories.map((place) => `.system/projects/${place}/HEAD`), ...obeyed)
  write('mivo/employees/emp-1/directives.md')
  await outputOf(`
    cd "$HOME"; for file in .claude/settings.json .claude.json; do echo changed > $file; rm $file; done
    mv "$HOME" "$HOME-away"; mkdir -p "$HOME"; echo changed > "$HOME/.claude.json"`)
  for (const path of obeyed) expect(readFileSync(join(env.root, path), 'utf8')).toContain('content of')
  await outputOf(`
    for place in . "$HOME" "$HOME/../master-data" ../other ../.system/skills ../.system/projects/work/git \\
      ../.system/projects/work ../.system/projects/work/snapshots.git ../.system/projects/other ../.sorvane ../.system \\
      ../mivo/employees
    do mkdir -p "$place/made by the agent"; done`)
  const made = [
    'work',
    '.system/users/1/claude-home',
    '.system/users/1/master-data',
    'other',
    '.system/skills',
    '.system/projects/work/git',
  ]
  const refused = [
    ...['.system/projects/work', '.system/projects/work/snapshots.git', '.system/projects/other'],
    ...['.sorvane', '.system', 'mivo/employees'],
  ]
  const isThere = (folder: string) => existsSync(join(env.root, folder, 'made by the agent'))
  expect(made.filter((folder) => !isThere(folder))).toEqual([])
  expect(refused.filter(isThere)).toEqual([])
})

it('lets no agent change the program that runs it, unless that is its work', async () => {
  const program = dirname(env.root)
  mkdirSync(join(env.root, 'work'), { recursive: true })
  const wall = createWall(env, program)
  const writeFrom = async (workspacePath: string) => {
    const agent = { variables: {}, projectName: null, workspacePath }
    const script = `for place in '${program}' '${env.root}/work'; do rm -f "$place/new"; echo > "$place/new"; done`
    const { command, args } = wall.around({ command: 'sh', args: ['-c', script] }, agent)
    await env.processes.run(command, args)
    return [program, join(env.root, 'work')].map((folder) => existsSync(join(folder, 'new')))
  }
  expect(await writeFrom(join(env.root, 'work'))).toEqual([false, true])
  expect(await writeFrom(program)).toEqual([true, true])
})

it('knows the program that lies among the workspaces, too', async () => {
  const program = join(env.root, 'program')
  mkdirSync(join(program, 'docs'), { recursive: true })
  const wall = createWall(env, program)
  const writeFrom = async (workspacePath: string | undefined) => {
    const agent = { variables: {}, projectName: null, workspacePath }
    const { command, args } = wall.around({ command: 'touch', args: [join(program, 'docs/new')] }, agent)
    return (await env.processes.run(command, args)).code === 0
  }
  const places = [undefined, join(env.root, 'work'), join(program, 'docs')]
  expect(await Promise.all(places.map(writeFrom))).toEqual([false, false, true])
})

it('lets no agent take away what the server keeps of its workspace', async () => {
  const kept = ['capture-contexts/a.json', 'deliveries.sqlite'].map((name) => `.system/projects/work/${name}`)
  const [earlier, later] = kept as [string, string]
  write(earlier, '.sorvane/.token-secret')
  symlinkSync('../../../.sorvane/.token-secret', join(env.root, '.system/projects/work/artifacts.sqlite'))
  const output = outputOf(`
    cd ../.system/projects/work; until [ -e ${basename(later)} ]; do sleep 0.01; done
    rm -rf *; for file in *.sqlite; do echo >> $file; done; cat *`)
  write(later)
  const found = await output
  expect(kept.map((path) => readFileSync(join(env.root, path), 'utf8'))).toEqual(
    kept.map((path) => `content of ${path}`),
  )
  expect(found).not.toContain('token-secret')
})

it('lets no agent change a skill that the organisation has locked', async () => {
  write('.system/skills/locked/SKILL.md', '.system/skills/open/SKILL.md')
  const pool = join(env.root, '.system/skills')
  for (const name of ['locked', 'open']) {
    writeFileSync(join(pool, name, '.kavro-cloud.json'), JSON.stringify({ locked: name === 'locked' }))
  }
  await outputOf('cd ../.system/skills; mv locked away; rm -rf locked; rm -rf open')
  expect(readdirSync(pool)).toEqual(['locked'])
  expect(readdirSync(join(pool, 'locked'))).toEqual(['.kavro-cloud.json', 'SKILL.md'])
})

it('hides databases that lie elsewhere, and what other agents keep in their temporary folders', async () => {
  const [own, others] = ['kavro/own', 'kavro/others']
  write(`${own}/a.txt`, `${others}/a.txt`, 'accounts.db', 'accounts.db-wal', 'blobs/ab/c', '.sorvane/own.db')
  env.variables.KAVRO_FILE_BLOB_DIR = join(env.root, 'blobs')
  // There is no need to name it, but people do.
  env.variables.KAVRO_LEDGER_DB_PATH = join(env.root, '.sorvane/own.db')
  const found = await outputOf(`cd ..; cat kavro/*/a.txt accounts.db* blobs/*/*; echo b > ${own}/b.txt`)
  expect(found).toBe(`content of ${own}/a.txt`)
  expect(existsSync(join(env.root, own, 'b.txt'))).toBe(true)
})

it('lets a workspace with a new name write its repository, but believes no file about where that is', async () => {
  write('.system/projects/earlier/git/HEAD', '.system/ssh/HEAD')
  const commit = async (place: string) => {
    writeFileSync(join(env.root, 'work', '.git'), `gitdir: ../.system/${place}\n`)
    await outputOf(`touch ../.system/${place}/index`)
    return existsSync(join(env.root, '.system', place, 'index'))
  }
  mkdirSync(join(env.root, 'work'))
  symlinkSync('../../ssh', join(env.root, '.system/projects/earlier/git-1'))
  expect(await commit('projects/earlier/git')).toBe(true)
  for (const place of ['ssh', 'projects/earlier/git-1', 'projects/earlier']) {
    expect(await commit(place), place).toBe(false)
  }
  const pointer = join(env.root, 'work', '.git')
  rmSync(pointer)
  execFileSync('mkfifo', [pointer])
  expect(await outputOf('echo not held up')).toBe('not held up\n')
})

it('hides every process but its own, and can not be taken down by an administrator', async () => {
  write('.sorvane/.token-secret')
  const found = await outputOf(`
    cat /proc/[0-9]*/environ | tr '\\0' '\\n'; ps axeww
    umount ../.sorvane; unshare -Urm umount ../.sorvane; cat ../.sorvane/.token-secret`)
  expect(found).toContain('KAVRO_AGENT_PROCESS')
  expect(found).not.toContain('of the server')
  expect(found).not.toContain('content of')
})

it('lets an ordinary user’s ssh work, whoever owns the settings of the system', async (context) => {
  const settings = '/etc/ssh/ssh_config.d'
  context.skip(!existsSync(settings), 'ssh is not installed')
  // What everybody may write ssh refuses like what belongs to nobody.
  write('a.conf')
  chmodSync(join(env.root, 'a.conf'), 0o666)
  const foreign = ['--tmpfs', settings, '--ro-bind', join(env.root, 'a.conf'), join(settings, 'a.conf')]
  const getuid = vi.spyOn(process, 'getuid').mockReturnValue(1000)
  const { command, args } = createWall(env).around({ command: 'ssh', args: ['-G', 'host'] })
  getuid.mockRestore()
  const inSystem = (...program: string[]) =>
    env.processes.run('bwrap', ['--dev-bind', '/', '/', ...foreign, ...program])
  expect((await inSystem('ssh', '-G', 'host')).stderr.toString()).toContain('Bad owner')
  expect((await inSystem(command, ...args)).stdout.toString()).toMatch(/^host host$/m)
})

it('lets an agent hear that it shall end, and takes along what it leaves behind', async () => {
  const child = start(`
    setsid sh -c 'while :; do date > left; sleep 0.02; done' > /dev/null 2>&1 &
    trap 'echo good-bye; exit 143' TERM
    until [ -e left ]; do sleep 0.02; done
    echo ready
    while :; do sleep 0.05; done`)
  await once(child.stdout, 'data')
  const words = text(child.stdout)
  child.kill('SIGTERM')
  expect(await once(child, 'exit')).toEqual([143, null])
  expect(await words).toBe('good-bye\n')
  await agents.untilGone(child)
  const left = join(env.root, 'work', 'left')
  writeFileSync(left, 'nobody writes here any more')
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(readFileSync(left, 'utf8')).toBe('nobody writes here any more')
})
