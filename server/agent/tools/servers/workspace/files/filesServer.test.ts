import { createHash } from 'node:crypto'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { AppError } from '../../../../../base/errors.ts'
import { createTestPermissions } from '../../../../permissions/testPermissions.ts'
import { startTestToolServer } from '../../frame/testToolServer.ts'
import { createFilesServer, type FilesServerNeeds } from './filesServer.ts'
import type { RegisteredFile } from './findFile.ts'

interface StoredFile extends RegisteredFile {
  ownerOrgId: string | null
  hashes: string[]
  final: number | null
}

/** The files of an organisation with two workspaces, as far as these tools ask about them. */
function createTestVersions() {
  const disk = new Map<string, string>()
  const files: StoredFile[] = []
  const signatures: Record<string, unknown>[] = []
  const versions: FilesServerNeeds['versions'] = {
    getFileObject: (id) => files.find((file) => file.id === id) ?? null,
    findFileByPath: ({ workspaceId, path }) =>
      files.find((file) => file.workspaceId === workspaceId && file.path === path) ?? null,
    isFileVisibleToOrg: (file, orgId) => [null, orgId].includes((file as StoredFile).ownerOrgId),
    whyNotRegistrable: (path) =>
      path.includes('..') ? 'invalid_path' : path === '.env' ? 'credential_file' : null,
    async registerOnDemand({ workspaceId, workspacePath, relPath, ctx: { ownerOrgId } }) {
      const content = disk.get(`${workspacePath}/${relPath}`)
      if (content === undefined) return { ok: false, reason: 'not_found' }
      let file = files.find((one) => one.workspaceId === workspaceId && one.path === relPath)
      if (!file) {
        const id = `file_${files.length}`
        file = { id, workspaceId, path: relPath, name: relPath, ownerOrgId, hashes: [], final: null }
        files.push(file)
      }
      const hash = createHash('sha256').update(content).digest('hex')
      if (file.hashes.at(-1) !== hash) file.hashes.push(hash)
      return { ok: true, file }
    },
    describeFileForReceipt: ({ id }) => {
      const { hashes, final, name } = files.find((file) => file.id === id)!
      return { name, currentVersion: hashes.length, state: final === hashes.length ? 'finalized' : 'draft' }
    },
    async prepareFinalize({ fileId, version, workspacePath }) {
      const file = files.find(({ id }) => id === fileId)!
      if (!disk.has(`${workspacePath}/${file.path}`)) {
        throw new AppError('FILE_VERSION_UNAVAILABLE', '这一版的内容已不可用')
      }
      const current = file.hashes.length
      if (version !== undefined && version !== current)
        throw new AppError('FILE_CHANGED', `现在是第 ${current} 版`)
      const previous = file.final ? { version: file.final } : null
      return { file, version: { version: current, contentHash: file.hashes.at(-1)! }, previous }
    },
    buildFinalizeSummaryLine: ({ version, previous }) =>
      `${previous?.version ?? '草稿'} → ${version.version}`,
    async commitFinalize({ prepared, ...signature }) {
      const { file, version, previous } = prepared
      ;(file as StoredFile).final = version.version
      signatures.push(signature)
      const cite = `[${file.name}](file:${file.id}@${version.version})`
      return { version: version.version, cite, stored: true, corrected: previous !== null }
    },
  }
  return { disk, files, signatures, versions }
}

const FINALIZE = 'finalize_file'

let given: ReturnType<typeof createTestPermissions>
let held: ReturnType<typeof createTestVersions>
let isLedgerEnabled: boolean
let server: Awaited<ReturnType<typeof startTestToolServer>>
beforeEach(async () => {
  given = createTestPermissions()
  held = createTestVersions()
  isLedgerEnabled = true
  const makeTools = createFilesServer(given.env.log, {
    permissions: given.permissions,
    versions: held.versions,
    ledger: { isLedgerEnabled: () => isLedgerEnabled, readOrgId: () => 'org' },
    catalogue: { resolveProjectFullPath: async (key) => (key === 'shop' ? '/shop' : null) },
  })
  server = await startTestToolServer('workspace-files', makeTools, { workspacePath: '/sales' })
})
afterEach(async () => {
  await server.end()
  await given.end()
})

const describeFile = (args: object) => server.call('describe_file', { ...args })

describe('a file', () => {
  it('gets known when it is asked about, and is told as it is now', async () => {
    held.disk.set('/sales/a.docx', 'one')
    const first = await describeFile({ path: ' a.docx ' })
    expect(first).toMatchObject({ ok: true, file: { currentVersion: 1, state: 'draft' } })
    expect(await describeFile({ path: 'a.docx' })).toEqual(first)
    held.disk.set('/sales/a.docx', 'two')
    expect(await describeFile({ id: 'file_0' })).toMatchObject({ file: { currentVersion: 2 } })
    held.disk.clear()
    expect(await describeFile({ id: 'file_0' })).toMatchObject({ file: { currentVersion: 2 } })
    expect(given.env.logged.at(-1)).toMatch(/hasPath: null, hasId: true.*outcome: 'ok'/)
    expect(given.env.logged.join()).not.toContain('a.docx')
  })

  it('that lies in another workspace is looked at there', async () => {
    held.disk.set('/shop/b.docx', 'one').set('/sales/b.docx', 'not this one')
    const ctx = { ownerOrgId: 'org' } as never
    await held.versions.registerOnDemand({
      workspaceId: 'shop',
      workspacePath: '/shop',
      relPath: 'b.docx',
      ctx,
    })
    expect(await describeFile({ id: 'file_0' })).toMatchObject({ file: { currentVersion: 1 } })
  })

  it('that can’t be had is refused, and stays unknown', async () => {
    held.disk.set('/sales/theirs.docx', 'x').set('/sales/.env', 'x')
    const theirs = { id: 'file_9', workspaceId: 'sales', path: 'theirs.docx', name: 'theirs.docx' }
    held.files.push({ ...theirs, ownerOrgId: 'other', hashes: ['x'], final: null })
    const refusalOf = async (args: object) => {
      const { ok, reason, message, isError } = await describeFile(args)
      expect({ ok, reason, isError }).toEqual({ ok: false, reason: 'unavailable', isError: undefined })
      expect(await server.call(FINALIZE, { ...args, dryRun: false })).toMatchObject({ ok: false, message })
      return message
    }
    expect(await refusalOf({ id: 'file_9' })).toBe(await refusalOf({ id: 'file_8' }))
    expect(await refusalOf({ path: 'theirs.docx' })).toBe(await refusalOf({ path: 'missing.docx' }))
    expect(await refusalOf({})).toContain('要给 path')
    expect(await refusalOf({ path: '../a' })).toContain('路径不对')
    expect(await refusalOf({ path: '.env' })).toContain('密钥')
    expect(held.files).toHaveLength(1)
    expect(held.files[0]!.hashes).toEqual(['x'])

    isLedgerEnabled = false
    expect(await describeFile({ id: 'file_9' })).toMatchObject({ ok: true, data: { enabled: false } })
    expect(given.env.logged.at(-1)).toContain("outcome: 'disabled'")
  })
})

describe('signing a file', () => {
  const approve = (args: object) => server.approve(given.permissions, FINALIZE, { ...args })

  it('is previewed, approved by a person and written with who that was', async () => {
    held.disk.set('/sales/a.docx', 'one')
    const preview = await server.call(FINALIZE, { path: 'a.docx' })
    expect(preview).toMatchObject({
      executed: false,
      stage: 'preview',
      requiresConfirmation: true,
      message: expect.any(String),
      data: { action: FINALIZE, version: 1, previousFinalized: null, summaryLine: '草稿 → 1' },
    })
    expect(preview.data.fingerprint).toBe(preview.data.contentHash.slice(0, 12))
    const approved = await approve({ path: 'a.docx', note: ' 客户已看过 ' })
    expect(await server.call(FINALIZE, approved)).toMatchObject({
      ok: true,
      executed: true,
      message: expect.stringMatching(/^已定稿：第 1 版/),
      data: { cite: '[a.docx](file:file_0@1)', corrected: false },
      execution: { outcome: 'executed' },
    })
    const { confirmationPlanId: confirmationRef } = approved
    expect(held.signatures).toMatchObject([
      { confirmedBy: 'user:7', confirmationRef, note: '客户已看过', provenance: { runId: 'run-1' } },
    ])

    const again = await server.call(FINALIZE, { id: 'file_0' })
    expect(again).toMatchObject({ requiresConfirmation: false, data: { alreadyFinalized: true } })
    expect(again).not.toHaveProperty('confirmationPlanId')
    held.disk.set('/sales/a.docx', 'two')
    expect(await server.call(FINALIZE, await approve({ id: 'file_0' }))).toMatchObject({
      executed: true,
      data: { version: 2, corrected: true },
    })
  })

  it('never covers a change that came after the yes', async () => {
    held.disk.set('/sales/a.docx', 'one')
    const approved = await approve({ path: 'a.docx' })
    held.disk.set('/sales/a.docx', 'two')
    expect(await server.call(FINALIZE, approved)).toMatchObject({
      isError: true,
      error: { code: 'PLAN_STALE', message: expect.stringContaining('草稿 → 2') },
    })
    const forged = { path: 'a.docx', dryRun: false, confirmed: true, confirmationToken: 'pc_1' }
    expect(await server.call(FINALIZE, forged)).toMatchObject({ executed: false, stage: 'preview' })
    expect(held.signatures).toEqual([])
  })

  it('fails at the preview when the contents are gone', async () => {
    held.disk.set('/sales/a.docx', 'one')
    await describeFile({ path: 'a.docx' })
    held.disk.clear()
    expect(await server.call(FINALIZE, { path: 'a.docx' })).toMatchObject({
      isError: true,
      error: { code: 'FILE_VERSION_UNAVAILABLE', message: expect.stringContaining('已不可用') },
    })
    expect(given.env.logged.at(-1)).toMatch(/outcome: 'error'.*error: 'FILE_VERSION_UNAVAILABLE'/)
    expect(given.held.plans.size).toBe(0)
  })
})
