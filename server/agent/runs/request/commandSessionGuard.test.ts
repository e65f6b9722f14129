/*
 * Runs the guard against a catalogue of real folders and sessions, to check what is left of a
 * client's options. The setup prepares two workspaces, sales and staff, with a session for each
 * way a claim can turn out: owned, deleted, of another workspace or of another user. The tests
 * share this setup and only pass options through the guard, so their order doesn't matter. They
 * cover the fields that only the host may set, then the working folder, then the session ids.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { asNeighbours } from '../../../base/testNeighbours.ts'
import { createTestCatalogue, type TestCatalogue } from '../../../workspaces/catalogue/testCatalogue.ts'
import {
  type CommandSessionGuard,
  type CommandSessionGuardNeeds,
  createCommandSessionGuard,
  type GuardContext,
} from './commandSessionGuard.ts'
import { createConversationRegistry } from './conversationRegistry.ts'

let workspaces: TestCatalogue
let guard: CommandSessionGuard
let sales: string
let folder: string
const registry = createConversationRegistry()
beforeAll(() => {
  workspaces = createTestCatalogue()
  // The name "sales-archive" begins with "sales", so comparing paths as bare text would wrongly
  // count it as inside.
  workspaces.write('sales/2026/plan.md', 'sales-archive/old.md', 'staff/people.md')
  workspaces.addSession('sales', 'mine')
  // Added just like "mine"; only the stub of the room store below makes it a deleted one.
  workspaces.addSession('sales', 'gone')
  workspaces.addSession('staff', 'of-staff')
  // By its spelling this path lies in sales, but its real path is in staff, which only resolving
  // the link reveals.
  symlinkSync(join(workspaces.root, 'staff'), join(workspaces.root, 'sales/way-out'))
  mkdirSync(join(workspaces.root, 'sales/new'))
  sales = workspaces.keyOf('sales')
  folder = join(workspaces.root, 'sales')
  // Known by its binding alone, without a transcript, as in a first turn that the agent has yet to
  // write down.
  registry.bindConversationProject('first-turn', {
    projectName: sales,
    projectPath: folder,
    userId: 'default',
  })
  // Workspace and folder both match here, so only the check of the user, which comes before that
  // match, can refuse it.
  registry.bindConversationProject('of-somebody-else', {
    projectName: sales,
    projectPath: folder,
    userId: '2',
  })
  registry.bindConversationProject('elsewhere', {
    projectName: workspaces.keyOf('staff'),
    projectPath: null,
    userId: 'default',
  })
  const isSessionDeleted = ({ scope }: { scope: { conversationId: string } }) =>
    scope.conversationId === 'gone'
  const needs = asNeighbours<CommandSessionGuardNeeds>({
    catalogue: workspaces.catalogue,
    sessions: workspaces.needs.sessions,
    rooms: { sessionRoomStore: { isSessionDeleted } },
  })
  guard = createCommandSessionGuard(workspaces.env, needs, registry)
})
afterAll(() => workspaces.end())

const clean = (options: Record<string, unknown>, context: GuardContext = {}) =>
  guard.sanitizeCommandSessionOptions(options, context)

it('takes everything from a client that only the host may say, and leaves its own record alone', async () => {
  const given = {
    projectName: sales,
    triggerType: 'takeover',
    model: 'm',
    channel: 'delegated',
    dutyToolScope: ['mail'],
    __runtime30: { preflight: {} },
    runtime30Prewarm: true,
  }
  // A deep copy, so that a change inside the nested objects or the array would show as well.
  const before = structuredClone(given)
  const { options } = await clean(given)
  expect(options).toEqual({
    projectName: sales,
    triggerType: 'interactive',
    model: 'm',
    cwd: folder,
    projectPath: folder,
    sessionId: null,
  })
  expect(given).toEqual(before)
})

describe('the place', () => {
  // An empty second value means the root of the workspace. A folder that no longer exists falls
  // back before its place is examined; the others exist and are judged by their real path.
  it.each([
    ['2026', '2026'],
    ['not/there/any-more', ''],
    ['../sales-archive', ''],
    ['way-out', ''],
    ['way-out/new', ''],
    ['/etc', ''],
  ])('asked for %s works in "%s"', async (asked, used) => {
    const cwd = asked.startsWith('/') ? asked : `${folder}/${asked}`
    // The requested cwd is read before projectPath, and projectPath is then overwritten from the
    // catalogue, so "/" has no effect.
    const { options } = await clean({ projectName: sales, cwd, projectPath: '/' })
    expect(options).toMatchObject({ cwd: join(folder, used), projectPath: folder })
  })

  // An array counts as no name at all, while an unknown name fails in the catalogue; either way
  // the client's paths are already removed by then.
  it.each([{}, { projectName: 'no-such' }, { projectName: ['x'] }])('is none for %j', async (named) => {
    const { options } = await clean({ ...named, cwd: '/etc', projectPath: '/etc' })
    expect(options).not.toHaveProperty('cwd')
    expect(options).not.toHaveProperty('projectPath')
  })
})

describe('the session', () => {
  // The first is owned through its transcript, the second through its binding, and the third shows
  // that the id is trimmed before it is checked and used.
  it.each(['mine', 'first-turn', ' mine '])('%s goes on', async (sessionId) => {
    const result = await clean({ projectName: sales, sessionId, resume: true }, { rejectInvalid: true })
    expect(result).toMatchObject({ rejected: false, droppedSessionId: null })
    expect(result.options).toMatchObject({ sessionId: sessionId.trim(), resume: true })
  })

  // Temporary ids are recognised before any lookup. The others have neither a fitting binding nor
  // a transcript in sales for this user.
  it.each([
    ['temp-1', 'Invalid temporary sessionId for current workspace'],
    ['new-session-1', 'Invalid temporary sessionId for current workspace'],
    ['of-staff', 'Session does not belong to the current workspace'],
    ['of-somebody-else', 'Session does not belong to the current workspace'],
    ['elsewhere', 'Session does not belong to the current workspace'],
    ['../staff/of-staff', 'Session does not belong to the current workspace'],
  ])('%s begins anew, or is refused', async (sessionId, reason) => {
    // The id stands under both names, because a fresh start clears clientSessionId only if it
    // equals the dropped id.
    const asked = { projectName: sales, sessionId, clientSessionId: sessionId, resume: true }
    const dropped = await clean(asked)
    expect(dropped).toMatchObject({ rejected: false, droppedSessionId: sessionId })
    expect(dropped.options).toMatchObject({
      sessionId: null,
      clientSessionId: null,
      resume: false,
      forceNewSession: true,
    })
    // The same object can be given again, since the guard works on a copy.
    const refused = await clean(asked, { rejectInvalid: true })
    expect(refused).toMatchObject({ rejected: true, reason, droppedSessionId: sessionId })
  })

  it('that was deleted is always refused', async () => {
    // Nothing asks for strictness here, yet the answer is a refusal: a deleted session is never
    // turned into a new conversation.
    const result = await clean({ projectName: sales, sessionId: 'gone' })
    expect(result).toMatchObject({ rejected: true, reason: 'Session has been deleted' })
  })

  // The two secondary names are removed without a report, as droppedSessionId speaks only of the
  // main id. Values that aren't strings, or are blank, count as no id.
  it.each([
    { providerConversationRef: 'of-staff', conversationId: 'elsewhere' },
    { providerConversationRef: 'gone', conversationId: ['of-staff'] },
    { sessionId: ['of-staff'] },
    { sessionId: '  ' },
  ])('cannot be smuggled in: %j', async (asked) => {
    const { options, rejected, droppedSessionId } = await clean({ projectName: sales, ...asked })
    expect({ rejected, droppedSessionId }).toEqual({ rejected: false, droppedSessionId: null })
    expect(options).toEqual({ projectName: sales, cwd: folder, projectPath: folder, sessionId: null })
  })

  it('keeps its other names as long as they are its own', async () => {
    const names = { sessionId: 'mine', providerConversationRef: 'mine', conversationId: 'first-turn' }
    // Each name is checked by itself, so they may differ as long as all belong to the workspace.
    expect((await clean({ projectName: sales, ...names })).options).toMatchObject(names)
  })
})
