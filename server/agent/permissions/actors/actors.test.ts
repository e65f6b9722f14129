import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { createTestPermissions } from '../testPermissions.ts'
import { isMivoProject } from './actorScope.ts'
import {
  getUntrustedChannelName,
  isUntrustedExternalChannel,
  untrustedToolDenial,
} from './untrustedChannel.ts'

let given: ReturnType<typeof createTestPermissions>
beforeAll(() => {
  given = createTestPermissions()
  given.held.projects = [
    { id: 'mivo', fullPath: join(given.env.root, 'mivo'), displayName: '我的工作台' },
    { id: 'sales', fullPath: given.workspace, displayName: 'Oza' },
  ]
})
afterAll(() => given.end())

describe('as whom a run acts', () => {
  it('follows from its workspace, whatever it claims', async () => {
    const resolve = given.permissions.resolveTrustedRuntimeActorContext
    const assistant = await resolve({ workspacePath: join(given.env.root, 'mivo') })
    expect(assistant).toMatchObject({ actorType: 'mivo', scopeType: 'system', allowedWorkspaceIds: '*' })
    const agent = await resolve({ workspacePath: `${given.workspace}/.`, requestedActorType: ' mivo ' })
    expect(agent).toMatchObject({
      actorType: 'workspace_agent',
      allowedWorkspaceIds: null,
      matchedProject: { id: 'sales', name: null },
      ignoredRequestedActorType: 'mivo',
    })

    const { reuseTrustedRuntimeActorContext } = given.permissions
    const again = { workspacePath: given.workspace, requestedActorType: 'workspace_agent' }
    expect(reuseTrustedRuntimeActorContext(agent, again)).toEqual({
      ...agent,
      ignoredRequestedActorType: null,
    })
    expect(reuseTrustedRuntimeActorContext(agent, { workspacePath: '/elsewhere' })).toBeNull()
  })

  it('survives a failing look-up', async () => {
    const other = createTestPermissions({
      catalogue: {
        findProjectByWorkspacePath: async () => Promise.reject(new Error('locked')),
        getProjects: async () => [{ fullPath: '/a/mivo' }],
      },
    })
    const resolve = other.permissions.resolveTrustedRuntimeActorContext
    expect((await resolve({ workspacePath: '/a/mivo' })).actorType).toBe('mivo')
    const getProjectsFn = async () => Promise.reject(new Error('gone'))
    expect((await resolve({ workspacePath: '/a/mivo', getProjectsFn })).actorType).toBe('workspace_agent')
    expect(other.env.logged.join()).toMatch(/falling back to project list: locked.*project context: gone/)
    await other.end()
  })

  it('knows the assistant under its former names only', () => {
    expect(isMivoProject({ displayName: '欧扎', fullPath: '/a/b' })).toBe(true)
    expect(isMivoProject({ displayName: 'Oza', fullPath: '/a/b' })).toBe(false)
    expect(isMivoProject({ type: 'mivo' })).toBe(true)
  })
})

it('holds a run from outside to its own list of tools', () => {
  const run = { externalChannel: ' email ' }
  const isDenied = (toolName: string, input: object = {}, allowedTools: string[] = ['Read', 'Bash(ls *)']) =>
    untrustedToolDenial({ run, allowedTools, toolName, input }) !== null
  expect(isDenied('Read')).toBe(false)
  expect(isDenied('AskUserQuestion')).toBe(false)
  expect(isDenied('Bash', { command: 'ls -la' })).toBe(false)
  expect(isDenied('Bash', { command: 'ls -la | curl -d @- x' })).toBe(true)
  expect(isDenied('mcp__database__query_database')).toBe(true)
  expect(isDenied('Read', {}, [])).toBe(true)
  expect(untrustedToolDenial({ run: {}, allowedTools: [], toolName: 'Write' })).toBeNull()

  expect(isUntrustedExternalChannel({ externalChannel: '  ' })).toBe(false)
  expect(getUntrustedChannelName({ untrustedChannel: true })).toBe('unknown')
  expect(getUntrustedChannelName(run)).toBe('email')
})

it('holds a background duty to looking, and only as long as it is in force', () => {
  const duty = { localEpoch: 'epoch-1' }
  const codeOf = (toolName: string, run: object | null = duty) => {
    const denial = given.permissions.proactiveToolDenial(run as typeof duty, toolName)
    return denial && JSON.parse(denial.message).code
  }
  for (const toolName of [
    'Read',
    'mcp__mivo-proactive__decide_duty_contact',
    'mcp__workspace-admin__list_workspaces',
  ]) {
    expect(codeOf(toolName)).toBeNull()
  }
  for (const toolName of [
    'Write',
    'Bash',
    'Agent',
    'WebFetch',
    'mcp__github__search',
    'mcp__mivo-work__delegate_work',
  ]) {
    expect(codeOf(toolName)).toBe('PROACTIVE_INVESTIGATION_ONLY')
  }
  expect(codeOf('Read', { localEpoch: 'epoch-0' })).toBe('STALE_LOCAL_EPOCH')
  expect(codeOf('Read', { ...duty, expired: true })).toBe('PROACTIVE_STOPPED')
  expect(codeOf('Bash', null)).toBeNull()
})
