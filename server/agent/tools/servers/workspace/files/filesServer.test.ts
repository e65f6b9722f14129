/*
 * Drives the files server through its tools, with test versions, a test ledger and test
 * permissions behind it. The first group covers how a file gets known, found or refused; the
 * second covers the way from preview through approval to a signed version. Calls go through
 * `server.call`, while `server.approve` gives the input with which an approved call is then made.
 * The folder of the workspace has to exist and the binding has to be set before the server starts,
 * and both are made anew for each test.
 */
import { mkdirSync } from 'node:fs'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createTestVersions } from '../../../../../records/versions/testVersions.ts'
import { createTestPermissions } from '../../../../permissions/testPermissions.ts'
import { startTestToolServer } from '../../frame/testToolServer.ts'
import { createFilesServer } from './filesServer.ts'

const FINALIZE = 'finalize_file'

let given: ReturnType<typeof createTestPermissions>
let held: ReturnType<typeof createTestVersions>
let server: Awaited<ReturnType<typeof startTestToolServer>>
beforeEach(async () => {
  given = createTestPermissions()
  held = createTestVersions()
  mkdirSync(held.folderOf('sales'))
  // The organisation that files are looked up for. A test that changes it changes whose files can
  // be seen from then on.
  held.known.binding = { org_id: 'org', username: null }
  const makeTools = createFilesServer(given.env.log, {
    permissions: given.permissions,
    versions: held.versions,
    ledger: held.ledger,
    catalogue: { resolveProjectFullPath: async (key) => held.folderOf(String(key)) },
  })
  server = await startTestToolServer('workspace-files', makeTools, { workspacePath: held.folderOf('sales') })
})
afterEach(async () => {
  await server.end()
  await given.end()
  await held.end()
})

const describeFile = (args: object) => server.call('describe_file', { ...args })
const idOf = (path: string) => held.fileAt(path)!.id

describe('a file', () => {
  it('gets known when it is asked about, and is told as it is now', async () => {
    held.write('a.docx', 'one')
    const first = await describeFile({ path: ' a.docx ' })
    expect(first).toMatchObject({ ok: true, file: { currentVersion: 1, state: 'draft' } })
    expect(await describeFile({ path: 'a.docx' })).toEqual(first)
    held.write('a.docx', 'two')
    const now = { file: { currentVersion: 2, versions: [{ version: 2 }, { version: 1 }] } }
    expect(await describeFile({ id: idOf('a.docx') })).toMatchObject(now)
    // Null takes the file away. Its record stays, so asking by id still tells version 2 as the
    // last known state.
    held.write('a.docx', null)
    expect(await describeFile({ id: idOf('a.docx') })).toMatchObject(now)
    // The log tells only whether a path or an id was given. The path itself must not get into it,
    // as file names can say a lot.
    expect(given.env.logged.at(-1)).toMatch(/hasPath: null, hasId: true.*outcome: 'ok'/)
    expect(given.env.logged.join()).not.toContain('a.docx')
  })

  it('that lies in another workspace is looked at there', async () => {
    // Both workspaces get a file with the same path, so that looking in the wrong one would find
    // other contents. The id leads to the one in `shop`, which must still be at version 1
    // afterwards.
    held.write('b.docx', 'one', 'shop')
    held.write('b.docx', 'not this one')
    const place = { workspaceId: 'shop', workspacePath: held.folderOf('shop'), relPath: 'b.docx' }
    await held.versions.registerOnDemand({ ...place, ctx: {} })
    const { id } = held.versions.findFileByPath({ ...place, path: 'b.docx' })!
    expect(await describeFile({ id })).toMatchObject({ file: { currentVersion: 1 } })
  })

  it('that can’t be had is refused, and stays unknown', async () => {
    held.write('.env', 'x')
    // The binding is switched just for the upload, so that the file belongs to another
    // organisation, and is set back before anything is asked.
    held.known.binding = { org_id: 'other', username: null }
    const theirs = (await held.upload('theirs.docx', 'x')).file
    held.known.binding = { org_id: 'org', username: null }
    // Both tools must refuse with the same message, as they share the search. A refusal is a plain
    // answer with `ok: false`, not a tool error, hence `isError` stays undefined.
    const refusalOf = async (args: object) => {
      const { ok, reason, message, isError } = await describeFile(args)
      expect({ ok, reason, isError }).toEqual({ ok: false, reason: 'unavailable', isError: undefined })
      expect(await server.call(FINALIZE, { ...args, dryRun: false })).toMatchObject({ ok: false, message })
      return message
    }
    // A file of another organisation and one that doesn't exist must be told apart by nothing,
    // neither by id nor by path.
    expect(await refusalOf({ id: theirs.id })).toBe(await refusalOf({ id: 'file_8' }))
    expect(await refusalOf({ path: 'theirs.docx' })).toBe(await refusalOf({ path: 'missing.docx' }))
    expect(await refusalOf({})).toContain('要给 path')
    expect(await refusalOf({ path: '../a' })).toContain('路径不对')
    expect(await refusalOf({ path: '.env' })).toContain('密钥')
    // Asking has left no trace: the other organisation's record is as it was, and the credential
    // file has none.
    expect([held.fileAt('theirs.docx'), held.fileAt('.env')]).toEqual([theirs, null])

    // With the ledger off, even the id refused above gets `ok: true`, because the switch is looked
    // at before the file is searched.
    held.env.variables.LEDGER_ENABLED = 'false'
    expect(await describeFile({ id: theirs.id })).toMatchObject({ ok: true, data: { enabled: false } })
    expect(given.env.logged.at(-1)).toContain("outcome: 'disabled'")
  })
})

describe('signing a file', () => {
  const approve = (args: object) => server.approve(given.permissions, FINALIZE, { ...args })

  it('is previewed, approved by a person and written with who that was', async () => {
    held.write('a.docx', 'one')
    const preview = await server.call(FINALIZE, { path: 'a.docx' })
    expect(preview).toMatchObject({
      executed: false,
      stage: 'preview',
      requiresConfirmation: true,
      message: expect.any(String),
      data: {
        action: FINALIZE,
        version: 1,
        previousFinalized: null,
        summaryLine: expect.stringMatching(/「a.docx」第 1 版定稿/),
      },
    })
    // The fingerprint is the first 12 characters of the content hash.
    expect(preview.data.fingerprint).toBe(preview.data.contentHash.slice(0, 12))
    // In its first turn a conversation gets its lasting name only now.
    server.turnRef.providerConversationRef = 'lasting'
    const approved = await approve({ path: 'a.docx', note: ' 客户已看过 ' })
    expect(await server.call(FINALIZE, approved)).toMatchObject({
      ok: true,
      executed: true,
      message: expect.stringMatching(/^已定稿：第 1 版/),
      data: { cite: `[a.docx](file:${idOf('a.docx')}@1)`, corrected: false },
      execution: { outcome: 'executed' },
    })
    // The plan's id has to turn up in the ledger as the reference of the confirmation, next to the
    // note without its outer spaces and the conversation's lasting name.
    const { confirmationPlanId: confirmationRef } = approved
    expect(held.ledger.queryFacts()).toMatchObject({
      facts: [
        {
          confirmedBy: 'user:7',
          confirmationRef,
          payload: { note: '客户已看过' },
          runId: 'run-1',
          conversationId: 'lasting',
        },
      ],
    })

    // Version 1 is both current and final, so there is nothing left to confirm and no plan is
    // made.
    const again = await server.call(FINALIZE, { path: 'a.docx' })
    expect(again).toMatchObject({ requiresConfirmation: false, data: { alreadyFinalized: true } })
    expect(again).not.toHaveProperty('confirmationPlanId')
    // New contents make version 2. Signing it counts as a correction, because version 1 was final
    // before.
    held.write('a.docx', 'two')
    expect(await server.call(FINALIZE, await approve({ id: idOf('a.docx') }))).toMatchObject({
      executed: true,
      data: { version: 2, corrected: true },
    })
  })

  it('never covers a change that came after the yes', async () => {
    held.write('a.docx', 'one')
    const approved = await approve({ path: 'a.docx' })
    held.write('a.docx', 'two')
    // The yes was given for version 1, but the file is at version 2 by now. The call fails, and
    // its message names the version that a new yes would be about.
    expect(await server.call(FINALIZE, approved)).toMatchObject({
      isError: true,
      error: { code: 'PLAN_STALE', message: expect.stringContaining('第 2 版定稿') },
    })
    // Input that merely claims to be confirmed gets another preview, and the ledger stays empty.
    const forged = { path: 'a.docx', dryRun: false, confirmed: true, confirmationToken: 'pc_1' }
    expect(await server.call(FINALIZE, forged)).toMatchObject({ executed: false, stage: 'preview' })
    expect(held.ledger.queryFacts()).toMatchObject({ total: 0 })
  })

  it('fails at the preview when the contents are gone', async () => {
    held.write('a.docx', 'one')
    // Asking once makes version 1 known, so that the file is found after its contents are gone and
    // the failure comes from the preview, not from the search.
    await describeFile({ path: 'a.docx' })
    held.write('a.docx', null)
    expect(await server.call(FINALIZE, { path: 'a.docx' })).toMatchObject({
      isError: true,
      error: { code: 'FILE_VERSION_UNAVAILABLE', message: expect.stringContaining('已不可用') },
    })
    expect(given.env.logged.at(-1)).toMatch(/outcome: 'error'.*error: 'FILE_VERSION_UNAVAILABLE'/)
    // A preview that failed must leave no plan that somebody could still approve.
    expect(given.held.plans.size).toBe(0)
  })
})
