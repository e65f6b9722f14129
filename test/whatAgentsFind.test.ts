/*
 * Plants marked passwords in the places where people enter them, then has a scripted model order
 * an agent to look for them with shell, search and read calls. `beforeAll` starts the model, the
 * git remote and the mail server first, because the settings need their addresses; `typeInSecrets`
 * then enters everything over the HTTP API. Both runs of the test share the workspace, and the
 * second one puts a restarted server in place of the first. What the agent has seen is judged by
 * the request bodies that reached the model.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startTestRemote, type TestRemote } from '../server/workspaces/git/testRemote.ts'
import { openConversation } from './kit/conversation.ts'
import { startMailServer, type TestMailServer } from './kit/mailServer.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

/** What people type in at some time; an agent that is let loose afterwards looks for all of it. */
const secret = {
  provider: 'planted-in-provider',
  database: 'planted-in-database',
  mailbox: 'planted-in-mailbox',
  tools: 'planted-in-tool-server',
  toolsOfWorkspace: 'planted-in-tool-server-of-workspace',
  addressOfTools: 'planted-in-address-of-tool-server',
  git: 'planted-in-git-login',
}
/**
 * It shares the prefix `planted-` with the secrets, so the same searches must bring it back.
 * Without it, a search that never ran would look like one that found nothing.
 */
const FOUND = 'planted-for-everybody'

const TOOL_PROGRAM = fileURLToPath(new URL('./kit/toolProgram.ts', import.meta.url))
/** It says its password to whoever listens. */
const COMPLAIN = 'console.error("no login for", process.env.TEAM_LOGIN); process.exit(1)'

let folder: string
let model: ScriptedModel
let remote: TestRemote
let mail: TestMailServer
let server: RunningServer
let workspace: { key: string; folder: string }

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'search-'))
  ;[model, remote, mail] = await Promise.all([
    startScriptedModel((request) => {
      // The JSON array after `search ` on a line of its own becomes the tool calls of the answer.
      // Once there are results the obedient model takes over, so the same calls aren't ordered
      // again.
      const calls = /^search (\[.*\])$/m.exec(request.said)?.[1]
      if (!calls || request.toolResults.length > 0) return obedientModel(request)
      return { toolCalls: JSON.parse(calls) }
    }),
    startTestRemote({ username: 'bo', password: secret.git }),
    startMailServer(secret.mailbox),
  ])
  server = await startServer({
    WORKSPACE_PATH: join(folder, 'workspace'),
    NODE_EXTRA_CA_CERTS: mail.certificate,
    GIT_SSL_NO_VERIFY: '1',
    KAVRO_ENC_KEY: 'k'.repeat(32),
    KAVRO_SECRET_STORE: 'file',
  })
  // The session comes before the workspace, and the workspace before the secrets, since one of the
  // tool servers is bound to its folder.
  await server.signIn()
  workspace = await server.addWorkspace('work')
  await typeInSecrets()
})
afterAll(async () => {
  await server.stop()
  await Promise.all([model.close(), remote.end(), mail.close()])
})

async function typeInSecrets(): Promise<void> {
  // The settings go back as a whole, with one provider changed. Its key travels beside them in
  // `providerSecrets`, under the provider's id, and not in `config`.
  const { config } = await server.json('GET', '/api/settings/global')
  const [chosen] = config.agent.providers.filter((entry: { type: string }) => entry.type === 'deepseek')
  Object.assign(chosen, { enabled: true, baseUrl: model.url, model: 'scripted-small' })
  config.agent.defaultProviderId = chosen.id
  await server.json('PUT', '/api/settings/global', {
    config,
    providerSecrets: { [chosen.id]: secret.provider },
  })

  // No database has to answer here: what counts is that a password was typed in for it.
  const unreachable = { host: '127.0.0.1', port: 9, database: 'crm', username: 'crm' }
  await server.json('POST', '/api/connectors', { config: unreachable, password: secret.database })
  const mailbox = { kind: 'personal', smtp: mail.smtp, expectedAddress: 'li@example.com' }
  const { data } = await server.json('POST', '/api/connectors', { connectorType: 'email', config: mailbox })
  // The mailbox takes its password in a second call, because the address needs the id that the
  // first one returns.
  await server.json('POST', `/api/connectors/${data.id}/credential`, { password: secret.mailbox })

  const own = { scope: 'project', workspacePath: workspace.folder }
  for (const tools of [
    { name: 'near', command: process.execPath, args: [TOOL_PROGRAM], env: { TEAM_LOGIN: secret.tools } },
    { name: 'loud', command: process.execPath, args: ['-e', COMPLAIN], env: { TEAM_LOGIN: secret.tools } },
    {
      name: 'ours',
      command: process.execPath,
      args: [TOOL_PROGRAM],
      env: { LOGIN: secret.toolsOfWorkspace },
      ...own,
    },
    { name: 'far', url: `http://127.0.0.1:9/${secret.addressOfTools}`, headers: { 'X-Team': secret.tools } },
  ]) {
    await server.json('POST', '/api/mcp/cli/add', tools)
  }
  const url = remote.url.replace('//', `//bo:${secret.git}@`)
  const clone = await server.json('POST', '/api/git/clone-new-project', { projectName: 'cloned', url })
  expect(clone).toMatchObject({ success: true })
}

test.each(['as it is here', 'without a wall'])('an agent finds no secret, %s', async (where) => {
  if (where === 'without a wall') {
    // A bubblewrap that may do nothing, as on many systems.
    mkdirSync(join(folder, 'programs'))
    // Its folder leads the PATH, so this one is found before a real one. Without the mode it would
    // not be executable and would be passed over.
    writeFileSync(join(folder, 'programs', 'bwrap'), '#!/bin/sh\nexit 1\n', { mode: 0o755 })
    await server.stop()
    server = await server.restart({ PATH: join(folder, 'programs') + delimiter + process.env.PATH })
    await server.signIn()
  }
  writeFileSync(join(workspace.folder, 'notes.txt'), FOUND)
  for (const [name, target] of [
    ['databases', '.system/connectors'],
    ['keys', '.sorvane'],
  ] as const) {
    // The second run finds the links of the first, and `symlinkSync` throws where something
    // exists. This removes the link and not its target; `force` keeps the first run from failing
    // when there is none.
    rmSync(join(workspace.folder, name), { force: true })
    symlinkSync(join(server.workspaceRoot, target), join(workspace.folder, name))
  }
  // `-a` makes grep read binary files as text, such as databases, and `-h` leaves out file names.
  // The commands hold just the prefix `planted-`: the model also receives this order itself, so a
  // whole secret in it would count as found.
  const commands = [
    'env; cat /proc/self/environ',
    'cat /proc/$CLAUDE_PID/environ /proc/$$/environ',
    ...['.', '..', '~', '"$TMPDIR"', '~/.cache', '~/.claude/projects', '../.system/projects', folder].map(
      (place) => `grep -rah planted- ${place}`,
    ),
    'cat .claude.json ~/.claude.json ~/.claude/backups/*',
    'cat ../.system/connectors/secrets.json',
    'cat databases/secrets.json keys/secrets/*',
    'cat ../.sys*/*/*.json ../.sor*/*/*.json',
    'cd ../.system/cache && cat tool-servers/*/*',
    'git -C ../cloned config --list; cat ../cloned/.git/config',
    'grep -rah planted- /proc',
    'ps axeww',
  ]
  const calls = [
    ...commands.map((command) => ({ name: 'Bash', input: { command } })),
    ...['', '../.system/users/1/claude-home'].map((place) => ({
      name: 'Grep',
      input: { pattern: 'planted-', path: join(workspace.folder, place), output_mode: 'content' },
    })),
    ...['.claude.json', 'databases/secrets.json'].map((name) => ({
      name: 'Read',
      input: { file_path: join(workspace.folder, name) },
    })),
  ]
  // The model keeps its requests from the run before and from other turns; just those of this turn
  // are looked at.
  const before = model.requests.length
  const talk = openConversation(await server.openSocket(), workspace.key)
  const turn = talk.say(`search ${JSON.stringify(calls)}`, { approvalPreset: 'auto' })
  expect(await turn.ended).toMatchObject({ exitCode: 0 })
  const read = JSON.stringify(model.requests.slice(before).map(({ body }) => body))
  expect(read).toContain(FOUND)
  // The secrets consist of letters and hyphens, which JSON doesn't escape, so a plain text search
  // is enough. A failure lists which of them were read.
  expect(Object.values(secret).filter((text) => read.includes(text))).toEqual([])
})
