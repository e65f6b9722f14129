/*
 * Plants a different secret in each place that takes one, uses the server through its API, and
 * then searches answers, frames, log, model requests and files for every one of them. The agent's
 * tools, the git remote and the temporary files all belong to one folder, so a single walk through
 * it covers what was written. The tests must run in order: the second one needs the account, the
 * tool server `near` and the files that the first leaves behind.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startTestRemote, type TestRemote } from '../server/workspaces/git/testRemote.ts'
import { openConversation } from './kit/conversation.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'
import { startToolHub, type ToolHub } from './kit/toolHub.ts'

/** Secrets are given wherever one can be, then looked for in all that is kept, printed, answered and sent. */
const secret = {
  account: 'planted-in-account',
  mistyped: 'planted-in-mistyped-password',
  signing: 'planted-in-the-key-that-signs-sessions',
  host: 'planted-in-environment',
  provider: 'planted-in-provider',
  database: 'planted-in-database',
  program: 'planted-in-program',
  header: 'planted-in-header',
  remote: 'planted-in-remote',
  refused: 'planted-in-refused-remote',
}

/** The agent program keeps the addresses of tool servers that don't let it in. */
const AGENT_HOME = 'workspace/.system/users/1/claude-home/'

let folder: string
let model: ScriptedModel
let remote: TestRemote
let hub: ToolHub
/**
 * The second test puts the restarted server here, so that the clean-up stops the one that is
 * running.
 */
let server: RunningServer

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'secrets-'))
  // Every user of the computer can read a command line.
  const git = join(folder, 'bin', 'git')
  mkdirSync(join(folder, 'bin'))
  // Notes its arguments, then takes the first folder off the PATH and hands over to the real git.
  // Without that step it would call itself forever. It relies on its own folder standing first, as
  // the server is started with it.
  writeFileSync(git, `#!/bin/sh\necho "$@" >> '${folder}/git.log'\nPATH=\${PATH#*:} exec git "$@"\n`)
  chmodSync(git, 0o755)
  ;[model, remote, hub] = await Promise.all([
    startScriptedModel(),
    startTestRemote({ username: 'bo', password: secret.remote }),
    startToolHub(({ headers }) => (response) => {
      // The refusal repeats the header it was sent, so the secret comes back to the server in an
      // error text, ready to end up in an answer or the log.
      response.writeHead(401).end(`Nobody has the key ${headers['x-team-key']}`)
    }),
  ])
  server = await startServer({
    PATH: `${join(folder, 'bin')}:${process.env.PATH}`,
    TMPDIR: folder,
    WORKSPACE_PATH: join(folder, 'workspace'),
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: secret.host,
    GIT_SSL_NO_VERIFY: '1',
    JWT_SECRET: secret.signing,
    KAVRO_SECRET_STORE: 'file',
  })
})
afterAll(async () => {
  // The server goes first, while the services it talks to are still there.
  await server.stop()
  await Promise.all([model.close(), remote.end(), hub.close()])
})

test('a secret stands where it is kept, and nowhere else', async () => {
  const answers: string[] = []
  // Keeps the raw text of each answer for the search at the end. Calls that may rightly return a
  // secret go through `server.json` instead, and so aren't searched.
  const ask = async (method: string, path: string, body?: object) => {
    const answer = await server.request(method, path, body)
    const text = await answer.text()
    answers.push(text)
    return { status: answer.status, ...JSON.parse(text) }
  }
  await server.signIn({ username: 'anna', password: secret.account })
  expect(await ask('POST', '/api/auth/login', { username: 'anna', password: secret.mistyped })).toMatchObject(
    {
      status: 401,
    },
  )
  const { key, folder: workspacePath } = await server.addWorkspace('work')

  const { config } = await ask('GET', '/api/settings/global')
  const [chosen] = config.agent.providers.filter((entry: { type: string }) => entry.type === 'deepseek')
  // `chosen` is an object within `config`, so this changes what the next request sends back. The
  // key itself travels beside it, under the id of the provider.
  Object.assign(chosen, { enabled: true, baseUrl: model.url, model: 'scripted-small' })
  await ask('PUT', '/api/settings/global', { config, providerSecrets: { [chosen.id]: secret.provider } })

  const unreachable = { host: '127.0.0.1', port: 9, database: 'crm', username: 'crm' }
  const { data } = await ask('POST', '/api/connectors', { config: unreachable, password: secret.database })
  // The failed connection is wanted: its error text is one more place where the password could
  // turn up.
  expect(await ask('POST', `/api/connectors/${data.id}/test`)).toMatchObject({ success: false })
  await ask('GET', '/api/connectors')

  // A tool server that prints its own secret as it dies, which puts the secret into the output
  // that the server gets to see.
  const complain = 'console.error("no login for", process.env.CRM_PASSWORD); process.exit(1)'
  for (const tool of [
    { command: process.execPath, args: ['-e', complain], env: { CRM_PASSWORD: secret.program } },
    { url: `${hub.url}?token=${secret.header}`, headers: { 'X-Team-Key': secret.header } },
  ]) {
    const named = { name: tool.url ? 'far' : 'near', ...tool }
    // The page gets them back, to change them.
    await server.json('POST', '/api/mcp/cli/add', named)
    expect(await ask('POST', '/api/mcp/servers/test', named)).toMatchObject({ success: false })
  }

  const addressWith = (password: string) => remote.url.replace('//', `//bo:${password}@`)
  const cloned = { projectName: 'cloned', url: addressWith(secret.remote) }
  expect(await ask('POST', '/api/git/clone-new-project', cloned)).toMatchObject({ success: true })
  const refused = { projectName: 'refused', url: addressWith(secret.refused) }
  expect(await ask('POST', '/api/git/clone-new-project', refused)).toMatchObject({ error: 'Clone failed' })
  const workspaces = await server.json('GET', '/api/projects')
  const clone = workspaces.find(({ id }: { id: string }) => id === 'cloned')
  const project = { project: clone.name }
  // A fetch has to reach the remote again after the clone, although the password may stand
  // readable in no file by then.
  expect(await ask('POST', '/api/git/fetch', project)).toMatchObject({ success: true })
  for (const route of ['remotes', 'credentials', 'project-analysis']) {
    await ask('GET', `/api/git/${route}?${new URLSearchParams(project)}`)
  }

  const page = await server.openSocket()
  expect(await openConversation(page, key).say('hello').ended).toMatchObject({ exitCode: 0 })
  const place = new URLSearchParams({ workspacePath })
  for (const path of ['capabilities/definitions', 'capabilities/effective', 'diagnostics/logs', 'metrics']) {
    await ask('GET', `/api/${path}?${place}`)
  }
  await ask('GET', '/api/settings/global')
  // Both are closed before the search, so that the frames, the log and the files no longer change.
  await page.close()
  await server.stop()

  const found = Object.fromEntries(
    Object.entries(secret).map(([name, text]) => {
      // The secrets consist of letters and hyphens, which JSON leaves as they are, so a plain
      // search finds them at any depth. Of the model's requests only the bodies are searched,
      // since a key belongs in the headers.
      const holds = (texts: unknown) => JSON.stringify(texts).includes(text)
      const places = {
        'the answers': holds(answers),
        'the frames': holds(page.frames),
        'the log': holds(server.output()),
        'what the model reads': holds(model.requests.map(({ body }) => body)),
      }
      return [
        name,
        [...Object.entries(places).flatMap(([place, has]) => (has ? [place] : [])), ...filesWith(text)],
      ]
    }),
  )
  // Every secret starts with an empty list, and the three that are kept somewhere replace theirs.
  // A new place must be added here on purpose.
  expect(found).toEqual({
    ...Object.fromEntries(Object.keys(secret).map((name) => [name, []])),
    provider: ['workspace/.sorvane/secrets/ai-providers.json'],
    database: ['workspace/.system/connectors/secrets.json'],
    header: [AGENT_HOME],
  })
  // Shows that the wrapper was really called. Otherwise a log without passwords would prove
  // nothing.
  expect(readFileSync(join(folder, 'git.log'), 'utf8')).toContain(remote.url)
  // Conversations and accounts lie there, in databases that any user of the computer could read.
  expect(statSync(join(folder, 'workspace/.sorvane')).mode & 0o777).toBe(0o700)
})

test('what people have typed in for tool servers of an earlier version is enciphered, and still works', async () => {
  const home = join(folder, AGENT_HOME)
  const configuration = join(home, '.claude.json')
  const stored = JSON.parse(readFileSync(configuration, 'utf8'))
  stored.mcpServers.near.env = { CRM_PASSWORD: secret.program }
  // The backup gets the readable secret too, so enciphering the main file alone would not be
  // enough.
  for (const path of [configuration, join(home, '.claude/backups/.claude.json.backup.1')]) {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, JSON.stringify(stored))
  }
  server = await server.restart()
  await server.signIn({ username: 'anna', password: secret.account })
  // Nothing readable may be left on the disk, yet the next request must return the value as it was
  // typed in.
  expect(filesWith(secret.program)).toEqual([])
  expect((await server.json('GET', '/api/mcp/cli/get/near')).server).toMatchObject({
    confirmed: true,
    env: { CRM_PASSWORD: secret.program },
  })
})

/**
 * Compares bytes, so databases are searched like texts. Paths are given relative to the folder,
 * and whatever lies in the agent's home is reduced to that one entry, because the names of files
 * there are not fixed by the test.
 */
function filesWith(text: string): string[] {
  const paths = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => readFileSync(path).includes(text))
    .map((path) => path.slice(folder.length + 1))
    .map((path) => (path.startsWith(AGENT_HOME) ? AGENT_HOME : path))
  return [...new Set(paths)]
}
