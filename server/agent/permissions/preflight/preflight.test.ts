/*
 * Runs the whole preflight against a throwaway environment whose PATH holds nothing but one folder
 * of fake programs. The table covers how message and preset turn into granted and missing
 * capabilities. The later tests cover aborts, claimed actor scopes and the runtime cache, the last
 * with a clock set by hand.
 */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createTestPermissions } from '../testPermissions.ts'
import { createCheckRuntimeRequirements } from './runtimeChecks.ts'

let given: ReturnType<typeof createTestPermissions>
/** Where the programs of this machine seem to lie. */
let programs: string

// Git is installed up front because a message with `git`, or a process capability, makes it a
// required runtime; without it such rows would end in `install-runtime`.
beforeEach(() => {
  given = createTestPermissions()
  programs = join(given.env.root, 'bin')
  mkdirSync(programs)
  given.env.variables.PATH = programs
  install('git', 'git version 2.50')
})
afterEach(() => given.end())

/**
 * The script calls its tools by absolute path, as PATH leads only to the fake folder. The second
 * line, `more`, shows that the version is cut after the first.
 */
function install(name: string, version: string, folder = programs) {
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, name), `#!/bin/sh\n/bin/echo "${version}"\n/bin/echo more\n`)
  chmodSync(join(folder, name), 0o755)
}

const run = (request: object) => given.permissions.runPreflight({ cwd: given.workspace, ...request })

// In the first row `git` would hint at a process, but plan mode leaves that out and the run
// continues. `webbed` must not count as `web`. Where no preset is given, medium network access is
// granted and high-risk execution is asked for.
it.each([
  [{ planMode: true, userMessage: '用 git 看看历史' }, ['filesystem:read'], [], 'continue'],
  [
    { approvalPreset: 'ask', userMessage: '看看 https://example.com' },
    ['filesystem:read'],
    ['filesystem:write', 'network:read'],
    'ask-user',
  ],
  [
    { userMessage: '帮我联网查一下天气' },
    ['filesystem:read', 'filesystem:write', 'network:read'],
    [],
    'continue',
  ],
  [{ userMessage: '用bash跑一下' }, ['filesystem:read', 'filesystem:write'], ['process:execute'], 'ask-user'],
  [
    { approvalPreset: 'full_access', userMessage: '执行它' },
    ['filesystem:read', 'filesystem:write', 'process:execute'],
    [],
    'continue',
  ],
  [{ userMessage: 'webbed feet' }, ['filesystem:read', 'filesystem:write'], [], 'continue'],
])('%j', async (request, granted, missing, nextAction) => {
  const result = await run(request)
  const names = (list: typeof result.grantedCapabilities) => list.map((it) => `${it.capability}:${it.mode}`)
  expect(names(result.grantedCapabilities)).toEqual(granted)
  expect(names(result.missingCapabilities)).toEqual(missing)
  expect(result).toMatchObject({ ok: true, nextAction })
  // The policy holds what is granted even while other capabilities still wait for an answer.
  expect(names(result.generatedPolicy!.capabilities)).toEqual(granted)
})

it('stops a run that may not begin', async () => {
  const write = { capability: 'filesystem', target: 'x', mode: ['write'], riskLevel: 'low' }
  const blocked = { ok: false, nextAction: 'abort', generatedPolicy: null }
  // A write named in the request is denied in plan mode, whatever its low risk.
  expect(await run({ planMode: true, requestedCapabilities: [write] })).toMatchObject(blocked)
  expect(await run({ cwd: '/nowhere' })).toMatchObject({ ...blocked, systemChecks: [{ status: 'blocked' }] })
})

it('gives nobody a scope that they only claim', async () => {
  const result = await run({
    actorType: 'mivo',
    workspaceId: 'sales',
    actorScope: { allowedWorkspaceIds: '*' },
  })
  // The claimed `*` gives way to the request's own workspace.
  expect(result.generatedPolicy?.actorScope).toEqual({
    actorType: 'workspace_agent',
    scopeType: 'workspace',
    allowedWorkspaceIds: ['sales'],
  })
  expect(given.env.logged.join()).toContain('[Preflight] Ignored untrusted actorType from request')
  expect(result.trustedActorContext.ignoredRequestedActorType).toBe('mivo')
  // The actor can be read on the result, yet JSON skips it because the property isn't enumerable.
  expect(JSON.stringify(result)).not.toContain('trustedActorContext')
})

it('looks for a missing runtime again after a while, and for a found one never', async () => {
  let now = 0
  const check = createCheckRuntimeRequirements(given.env, () => now)
  // Engine `codex` asks for no Node, so Python is the first and only entry.
  const python = async () => (await check({ engine: 'codex', userMessage: '写个脚本' }, []))[0]
  expect(await python()).toMatchObject({
    name: 'python',
    status: 'missing',
    remediation: 'ask-user-to-install-system-runtime',
  })
  expect(await run({ userMessage: 'pandas' })).toMatchObject({ ok: false, nextAction: 'install-runtime' })

  install('python3', 'Python 3.14')
  expect((await python())?.status).toBe('missing')
  // The miss was stored at 0 and goes stale at 30000; an entry counts only while that time is
  // later than now, so exactly 30000 probes again.
  now += 30_000
  expect(await python()).toMatchObject({ source: 'system', command: 'python3', version: 'Python 3.14' })

  const managed = join(given.env.root, 'managed')
  install('python3', 'Python 3.13', join(managed, 'python', 'bin'))
  given.env.variables.KAVRO_MANAGED_RUNTIME_HOME = managed
  // The found system Python stays cached, though a managed one would now win, as the fresh checker
  // shows.
  expect((await python())?.source).toBe('system')
  const fresh = await createCheckRuntimeRequirements(given.env)(
    { engine: 'codex', userMessage: '写个脚本' },
    [],
  )
  expect(fresh[0]).toMatchObject({ source: 'managed', version: 'Python 3.13' })
})
