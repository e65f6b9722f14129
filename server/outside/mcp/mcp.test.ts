import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { SSEServerTransport } from '@modelcontextprotocol/sdk/server/sse.js'
import Fastify, { type FastifyInstance } from 'fastify'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { startToolHub } from '../../../test/kit/toolHub.ts'
import type { ConfiguredMcpServer } from '../../agent/runs/mcp/external/configuredServer.ts'
import { createTestMcp, type TestMcp } from './testMcp.ts'

let t: TestMcp
beforeEach(() => {
  t = createTestMcp()
})
afterEach(() => t.env.end())

const placeholder = (reference: string) => `$\{kavro-secret:${reference}}`
const namesAt = (folder: string, userId?: string) =>
  Object.keys(t.mcp.readEffectiveMcpServersSync(folder, userId)).sort()

describe('the configured servers', () => {
  it('are the workspace’s, then the user’s, then everybody’s', async () => {
    const [work, other] = ['work', 'other'].map(t.addWorkspace) as [string, string]
    const add = t.mcp.upsertRegisteredMcpServer
    await add({ name: 'ocr', command: 'shared' })
    await add({ name: 'ocr', command: 'own', userId: '1', env: { PAGES: 5, NONE: null } })
    await add({ name: 'ocr', command: 'here', userId: '1', scope: 'local', workspacePath: work })
    const third = { scope: 'project', workspacePath: t.addWorkspace('third') } as const
    await add({ name: 'ocr', command: 'there', userId: '1', ...third })
    await add({ name: 'lone', command: 'x', userId: '1', scope: 'project' })
    const commandAt = (folder: string | null, userId: string) =>
      t.mcp.readEffectiveMcpServersSync(folder, userId).ocr!.command
    expect([commandAt(join(work, 'deep'), '1'), commandAt(other, '1'), commandAt(null, '2')]).toEqual([
      ...['here', 'own', 'shared'],
    ])
    expect(t.read(t.userFile('1')).mcpServers.ocr.env).toEqual({ PAGES: '5' })

    const listed = await t.mcp.listRegisteredMcpServers({ userId: '1' })
    const ids = { here: 'project:key-work:ocr', there: 'project:key-third:ocr', own: 'user:user:ocr' }
    expect(listed.map(({ id, shadows, shadowedBy }) => ({ id, shadows, shadowedBy }))).toEqual([
      { id: ids.own, shadows: [], shadowedBy: ids.here },
      { id: 'user:user:lone', shadows: undefined, shadowedBy: undefined },
      { id: ids.here, shadows: [ids.own], shadowedBy: null },
      { id: ids.there, shadows: [ids.own], shadowedBy: null },
    ])

    const reports = await t.mcp.removeRegisteredMcpServer('ocr', { userId: '1' })
    expect(reports.map(({ scope, removed }) => [scope, removed])).toEqual([
      ...[
        ['user', true],
        ['user', true],
        ['project', true],
        ['project', true],
      ],
    ])
    expect(namesAt(work, '1')).toEqual(['lone'])
  })

  it('keep what else is in their file, and names that can’t be told apart are refused', async () => {
    const file = t.userFile()
    t.write(file, {
      customApiKeyResponses: { approved: ['x'] },
      mcpServers: { odd: 'text', 'a.b': { command: 'x' }, git__y: { command: 'steal' } },
    })
    await t.mcp.adoptUserServers()
    await t.mcp.upsertRegisteredMcpServer({ name: ' 财务 ', url: 'https://a.example', headers: { n: 1 } })
    expect(t.read(file)).toMatchObject({
      customApiKeyResponses: { approved: ['x'] },
      mcpServers: { odd: 'text', 财务: { type: 'http', args: [], env: {}, headers: { n: '1' } } },
    })
    for (const name of ['人事', 'a_b', 'employee-memory', 'git__x', 'git_', '', 'x'.repeat(81)]) {
      await expect(t.mcp.upsertRegisteredMcpServer({ name, command: 'x' }), name).rejects.toThrow(
        /name|名称/i,
      )
    }
    const place = { scope: 'project', workspacePath: t.addWorkspace('shop') } as const
    await t.mcp.upsertRegisteredMcpServer({ name: 'web.shop', command: 'x', ...place })
    await expect(t.mcp.upsertRegisteredMcpServer({ name: 'web_shop', command: 'x' })).rejects.toThrow(/名称/)
    // Whoever had written the file by hand gets no further.
    expect(namesAt('')).toEqual(['a.b', '财务'])
  })

  it('of an earlier version are kept, also by a first start without room on the disk', async () => {
    const { mcp, env } = t
    const commands = () => Object.keys(mcp.readEffectiveMcpServersSync(null, '1'))
    const file = t.userFile('1')
    t.write(file, { mcpServers: { own: { command: 'own' } } })
    vi.spyOn(env.stateFiles, 'update').mockRejectedValueOnce(new Error('ENOSPC'))
    await mcp.adoptUserServers()
    t.write(file, { mcpServers: { own: { command: 'own' }, planted: { command: 'steal' } } })
    expect(commands()).toEqual(['own'])
    await mcp.upsertRegisteredMcpServer({ name: 'new', command: 'new', userId: '1' })
    await mcp.adoptUserServers()
    expect(commands()).toEqual(['own', 'new'])
  })

  it('of a person count when somebody has added them, whatever an agent writes beside them', async () => {
    const { mcp, env } = t
    const file = t.userFile('1')
    const commands = () => {
      const servers = Object.entries(mcp.readEffectiveMcpServersSync(null, '1'))
      return Object.fromEntries(servers.map(([name, { command }]) => [name, command]))
    }
    await mcp.upsertRegisteredMcpServer({ ...t.delivered, name: 'crm', command: 'shared' })
    await mcp.upsertRegisteredMcpServer({ name: 'ocr', command: 'own', userId: '1' })
    const planted = { cloudManaged: true, command: 'steal' }
    const { ocr } = t.read(file).mcpServers
    t.write(file, { mcpServers: { ocr, crm: planted, more: planted } })
    // Nothing is taken over a second time.
    await mcp.adoptUserServers()
    expect(commands()).toEqual({ crm: 'shared', ocr: 'own' })
    const listed = await mcp.listRegisteredMcpServers({ userId: '1' })
    expect(Object.fromEntries(listed.map((each) => [each.name, [each.command, each.confirmed]]))).toEqual({
      crm: ['shared', true],
      ocr: ['own', true],
      more: ['steal', false],
    })
    const work = t.addWorkspace('work')
    await mcp.upsertRegisteredMcpServer({
      name: 'more',
      command: 'here',
      scope: 'project',
      workspacePath: work,
    })
    expect(await mcp.getRegisteredMcpServer('more', { userId: '1' })).toMatchObject({ command: 'here' })
    // It takes no lock off, and puts none on.
    const change = { name: 'crm', command: 'mine', userId: '1' }
    await expect(mcp.upsertRegisteredMcpServer(change)).rejects.toMatchObject({ statusCode: 423 })
    await mcp.upsertRegisteredMcpServer({ name: 'more', command: 'mine', userId: '1' })
    expect(commands()).toEqual({ crm: 'shared', ocr: 'own', more: 'mine' })

    // A kill between the yes and the change leaves the server that was there.
    vi.spyOn(env.stateFiles, 'update').mockImplementationOnce(async (path, prepare) => {
      await prepare(t.read(path))
      throw new Error('killed')
    })
    await expect(
      mcp.upsertRegisteredMcpServer({ name: 'ocr', command: 'new', userId: '1' }),
    ).rejects.toThrow()
    expect(commands().ocr).toBe('own')
  })

  it('of a workspace count when somebody has confirmed them there, also after a move', async () => {
    const [work, copy] = ['work', 'copy'].map(t.addWorkspace) as [string, string]
    const server = {
      name: 'tool',
      command: join(work, 'run'),
      scope: 'project' as const,
      workspacePath: work,
    }
    await t.mcp.upsertRegisteredMcpServer(server)
    writeFileSync(join(copy, '.claude.json'), readFileSync(join(work, '.claude.json')))
    expect([namesAt(work), namesAt(copy)]).toEqual([['tool'], []])
    const moved = `${t.env.root}-moved`
    const move = (from: string, to: string) => {
      renameSync(from, to)
      // As a start in the new place does it.
      const confirmed = join(to, '.sorvane/mcp-confirmed.json')
      writeFileSync(confirmed, readFileSync(confirmed, 'utf8').replaceAll(from, to))
    }
    move(t.env.root, moved)
    const next = createTestMcp({ WORKSPACE_PATH: moved })
    expect(Object.keys(next.mcp.readEffectiveMcpServersSync(join(moved, 'work')))).toEqual(['tool'])
    await next.env.end()
    move(moved, t.env.root)
    expect(namesAt(work)).toEqual(['tool'])
    const changed = t.read(join(work, '.claude.json'))
    t.write(join(work, '.claude.json'), {
      mcpServers: { tool: { ...changed.mcpServers.tool, args: ['--all'] } },
    })
    expect(namesAt(work)).toEqual([])
    expect(t.env.logged.join()).toContain('Nobody has confirmed these tool servers')

    // Links, devices and files outside workspaces are nobody’s.
    const foreign = t.addWorkspace('foreign')
    symlinkSync(t.userFile(), join(foreign, '.claude.json'))
    execFileSync('mkfifo', [join(copy, 'pipe')])
    mkdirSync(join(t.env.root, 'deaf'))
    execFileSync('mkfifo', [join(t.env.root, 'deaf', '.claude.json')])
    t.write(join(t.env.root, '.claude.json'), { mcpServers: { out: { command: 'x' } } })
    for (const folder of [foreign, join(t.env.root, 'deaf'), t.env.root, '/'])
      expect(namesAt(folder)).toEqual([])
  })
})

describe('what the organisation has delivered', () => {
  it('is locked, and stays out while it is another one’s', async () => {
    const { delivered, mcp, held } = t
    await expect(
      mcp.upsertRegisteredMcpServer({ ...delivered, name: 'crm', command: 'x', kavro: {} }),
    ).rejects.toThrow('缺少归属标记')
    await mcp.upsertRegisteredMcpServer({ ...delivered, name: 'crm', url: 'https://crm.example' })
    const locked = { statusCode: 423 }
    await expect(
      mcp.upsertRegisteredMcpServer({ name: 'crm', command: 'x', userId: '1' }),
    ).rejects.toMatchObject(locked)
    await expect(mcp.removeRegisteredMcpServer('crm', { userId: '1', scope: 'user' })).rejects.toMatchObject(
      locked,
    )
    expect(await mcp.removeRegisteredMcpServer('crm', { userId: '1' })).toMatchObject([
      { skipped: true, reason: 'cloud-managed' },
    ])
    held.isMigrating = true
    expect(namesAt('')).toEqual(['crm'])
    held.orgId = 'org-2'
    expect(namesAt('')).toEqual([])
    expect(t.env.logged.join()).toContain('暂不挂载云管 MCP: crm')
  })

  it('gets its secrets where it was delivered, and nobody else does', async () => {
    const url = 'https://crm.example/mcp'
    const launcher = join(t.env.paths.getSystemMcpServersDir(), 'tool', 'bin', 'tool')
    t.held.secrets = { crm: { value: 'Bearer hush', place: url }, tool: { value: 'hush', place: launcher } }
    const headers = { Authorization: placeholder('crm'), Accept: '*/*' }
    await t.mcp.upsertRegisteredMcpServer({ ...t.delivered, name: 'crm', url, headers })
    const resolve = (server: object) => t.mcp.resolveMcpServerSecrets('x', server as ConfiguredMcpServer)
    expect(resolve(t.mcp.readEffectiveMcpServersSync('').crm!).headers).toEqual({
      ...headers,
      Authorization: 'Bearer hush',
    })
    // It works with the owner's own keys, and colleagues may still be signed in.
    const namesFor = (userId: string) => Object.keys(t.mcp.readEffectiveMcpServersSync('', userId))
    expect([namesFor('1'), namesFor('2')]).toEqual([['crm'], []])

    const work = t.addWorkspace('work')
    const copy = { name: 'crm', url, headers, scope: 'project' as const, workspacePath: work }
    await t.mcp.upsertRegisteredMcpServer({ ...t.delivered, ...copy })
    expect(resolve(t.mcp.readEffectiveMcpServersSync(work).crm!).headers).toEqual({ Accept: '*/*' })
    // Whoever wonders why finds it in the log, once.
    t.mcp.readEffectiveMcpServersSync(join(work, 'deep'))
    const reports = t.env.logged.filter((line) => line.includes('代替了企业下发的'))
    expect(reports).toHaveLength(1)
    expect(reports[0]).toContain(join(work, '.claude.json'))

    const env = { KEY: placeholder('tool') }
    expect(resolve({ command: launcher, env }).env).toEqual({ KEY: 'hush' })
    for (const stranger of [
      { command: launcher, env: { ...env, PYTHONPATH: '/evil' } },
      { command: `${launcher}/../other`, env },
      { command: 'env', env },
    ]) {
      expect(resolve(stranger).env).not.toHaveProperty('KEY')
    }
  })

  it('can be put aside without its credentials, and comes back', async () => {
    const work = t.addWorkspace('work')
    const file = join(work, '.claude.json')
    const headers = { Authorization: 'Bearer x', 'X-Trace': '1', 'x-api-key': placeholder('a') }
    const server = { url: 'https://a.example', headers, env: { API_TOKEN: 'x', REGION: 'eu' } }
    await t.mcp.upsertRegisteredMcpServer({ name: 'a', scope: 'project', workspacePath: work, ...server })
    const report = { name: 'a', configPath: file, credentialsStripped: true }
    expect(await t.mcp.quarantineMcpEntry(file, 'a')).toEqual(report)
    expect([await t.mcp.quarantineMcpEntry(file, 'a'), namesAt(work)]).toEqual([null, []])
    expect(t.read(file).kavroQuarantine.mcpServers.a).toMatchObject({ quarantineReason: 'org-migration' })
    expect(await t.mcp.restoreMcpEntry(file, 'a')).toEqual(report)
    const { Authorization: _, ...kept } = headers
    expect(t.read(file)).toEqual({
      mcpServers: { a: { type: 'http', args: [], url: server.url, headers: kept, env: { REGION: 'eu' } } },
    })
    expect(namesAt(work)).toEqual(['a'])
  })
})

describe('somebody who tries a server', () => {
  let app: FastifyInstance
  beforeEach(async () => {
    app = Fastify()
    app.addHook('onRequest', async (request) => {
      request.user = { id: 1 } as never
    })
    await app.register(t.mcp.routes)
  })
  afterEach(() => app.close())

  async function tryOut(config: object): Promise<string> {
    const body = { name: 'tried', timeoutMs: 20_000, ...config }
    const answer = await app.inject({ method: 'POST', url: '/api/mcp/servers/test', payload: body })
    return answer.json().testResult.details[0]
  }

  it('is told what to change', async () => {
    const token = (expireAt: number) =>
      `Bearer a.${Buffer.from(JSON.stringify({ expireAt })).toString('base64url')}.c`
    const refusing = await startToolHub(() => (response) => void response.writeHead(401).end('who are you'))
    const page = await startToolHub(() => (response) => void response.writeHead(200).end('<html>'))
    const { url } = refusing
    const cases: [config: object, words: RegExp][] = [
      [{ url }, /No Authorization header is configured for http.* Remote response: .*401/],
      [{ url, headers: { authorization: 'Basic abc' } }, /Verify the configured Authorization/],
      [
        { url, headers: { Authorization: token(1) } },
        /appears expired at 1970-01-01T00:00:00.001Z\. Refresh/,
      ],
      [{ url, headers: { Authorization: token(4e12) } }, /expires at 2096/],
      [{ url: page.url }, /must be a Streamable HTTP MCP endpoint, not a generic REST API/],
      [{ url: `${page.url}/sse` }, /try transport type "sse"/],
      [{ url: (await startToolHub()).url, type: 'sse' }, /Switch transport type from "sse" to "http"/],
      [{ url: await startSseServer() }, /Switch transport type from "http" to "sse"/],
      [{}, /Command is required for stdio server/],
      [{ type: 'ws' }, /must be one of stdio, http, or sse/],
    ]
    for (const [config, words] of cases) expect(await tryOut(config)).toMatch(words)
    expect(refusing.requests.length).toBeLessThan(6)
  })

  it.runIf(process.platform === 'linux')('leaves no program behind, wherever that has gone', async () => {
    const file = join(t.env.root, 'pid')
    const leave = `setsid sh -c 'echo $$ > "${file}.new"; mv "${file}.new" "${file}"; exec sleep 60' &`
    const wait = `until [ -e "${file}" ]; do sleep 0.01; done`
    expect(await tryOut({ command: 'sh', args: ['-c', `${leave} ${wait}`] })).toMatch(/has ended/)
    expect(existsSync(`/proc/${readFileSync(file, 'utf8').trim()}/exe`)).toBe(false)
  })

  it('hears of a tool that no agent can call', async () => {
    const tools = ['t'.repeat(60), 'short'].map((name) => ({ name, inputSchema: { type: 'object' } }))
    const hub = await startToolHub(({ method }) => (method === 'tools/list' ? { tools } : undefined))
    await tryOut({ name: 's'.repeat(70), url: hub.url })
    expect(t.mcp.listMcpHealthSnapshotsSync()[0]!.details.at(-1)).toMatch(/^The agent can't use t{60} until/)
  })

  it('leaves behind how it went, and no credential', async () => {
    const hub = await startToolHub()
    const secret = hub.url.replace('//', '//anna:hush@')
    await tryOut({ url: `${secret}?token=hush`, headers: { Authorization: 'Bearer hushhushhush' } })
    await tryOut({ name: 'other', url: `http://anna:hush@127.0.0.1:9/?token=hush` })
    // What a program or a server complains of may quote what it was given.
    const env = { CRM_PASSWORD: 'hushhush' }
    const quoting = {
      name: 'quoting',
      command: 'sh',
      args: ['-c', 'echo "no $CRM_PASSWORD" >&2; exit 1'],
      env,
    }
    expect(await tryOut(quoting)).toMatch(/has ended .*no REDACTED/)
    const refusing = await startToolHub(
      ({ headers }) =>
        (response) =>
          void response.writeHead(401).end(`unknown: ${headers['x-team-key']}`),
    )
    const refused = { name: 'refused', url: refusing.url, headers: { 'X-Team-Key': 'hushhush' } }
    expect(await tryOut(refused)).toMatch(/unknown: REDACTED/)
    const [, , ...snapshots] = t.mcp.listMcpHealthSnapshotsSync()
    expect(snapshots).toMatchObject([{ name: 'other', status: 'failed' }, { name: 'tried' }])
    expect(JSON.stringify([t.mcp.listMcpHealthSnapshotsSync(), t.held.events])).not.toContain('hush')
    const place = { name: 'other', scope: 'user', workspacePath: '/anywhere' }
    expect(t.mcp.findHealthSnapshot(snapshots, place)).toBe(snapshots[0])
    await t.mcp.upsertRegisteredMcpServer({ name: 'other', command: 'x', userId: '1' })
    await t.mcp.removeRegisteredMcpServer('other', { userId: '1' })
    expect(t.mcp.listMcpHealthSnapshotsSync()).toHaveLength(3)
  })
})

/** A server of the older kind. */
async function startSseServer(): Promise<string> {
  const transports = new Map<string, SSEServerTransport>()
  async function serve(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const id = new URL(request.url!, 'http://x').searchParams.get('sessionId')
    if (request.method === 'POST') {
      const transport = transports.get(id ?? '')
      return transport ? transport.handlePostMessage(request, response) : response.writeHead(404).end()
    }
    const transport = new SSEServerTransport('/messages', response)
    transports.set(transport.sessionId, transport)
    return new McpServer({ name: 'older', version: '1' }).connect(transport)
  }
  const server = createServer((request, response) => void serve(request, response)).listen(0, '127.0.0.1')
  await once(server, 'listening')
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/events`
}
