/*
 * Lists the folder `w` of a fresh catalogue with various filters, then follows the tool hints that
 * a listing yields into the form in which they are kept. The listing names the file kinds it
 * found; `persistableFileDiscoveryHints` takes such hints, or older ones, and leaves only those
 * about files, with a time.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestCatalogue, type TestCatalogue } from './testCatalogue.ts'
import {
  type ListWorkspaceFilesOptions,
  WORKSPACE_FILE_DISCOVERY_HINT_SOURCE,
} from './workspaceFileListing.ts'

let it: TestCatalogue
beforeEach(() => {
  it = createTestCatalogue()
})
afterEach(() => it.end())

/**
 * The options come last, so a test can also put another `workspacePath` in place of `w`.
 */
const list = (options: Partial<ListWorkspaceFilesOptions> = {}) =>
  it.catalogue.listWorkspaceFiles({ workspacePath: join(it.root, 'w'), ...options })

test('finds files by name, type and place, the shallow ones first, and follows no link', async () => {
  it.write(
    'w/a/深/合同.PDF',
    'w/z.txt',
    'w/.env',
    'w/a/notes.txt',
    'w/node_modules/p/readme.txt',
    'other/x.txt',
  )
  // Leads out of `w` to a folder with a file in it: if links were followed, `link/x.txt` would
  // turn up below.
  symlinkSync(join(it.root, 'other'), join(it.root, 'w', 'link'))
  const paths = async (options?: Partial<ListWorkspaceFilesOptions>) =>
    (await list(options)).files.map((file) => file.path)
  expect(await paths()).toEqual(['z.txt', 'a/notes.txt', 'a/深/合同.PDF'])
  // An extension counts with or without its dot and in any case, so "pdf" finds `.PDF`.
  expect(await paths({ fileTypes: ['pdf', '.md'] })).toEqual(['a/深/合同.PDF'])
  expect(await paths({ nameContains: 'NOTES', pathContains: 'a/' })).toEqual(['a/notes.txt'])
  // Numbers may come as text. Depth 1 means the entries of `w` itself, so `a/notes.txt` is left
  // out.
  expect(await paths({ maxDepth: '1', showHidden: true })).toEqual(['.env', 'z.txt'])
  expect(await paths({ fileTypes: ['txt'], includeExcludedDirs: ['node_modules'] })).toContain(
    'node_modules/p/readme.txt',
  )
  expect(await paths({ includeDirectories: true, nameContains: '深' })).toEqual(['a/深'])
  expect((await list({ limit: '2' })).summary).toEqual({ count: 2, truncated: true })
  // Exactly three files match: a full list is only truncated when there is one more.
  expect((await list({ limit: 3 })).summary).toEqual({ count: 3, truncated: false })
  await expect(list({ workspacePath: join(it.root, 'missing') })).rejects.toThrow('could not be read')
})

test('what a listing found gives the next run its tools', async () => {
  it.write('w/orders.csv', 'w/contract.pdf')
  const { recommendedToolPack, toolPackHints } = await list({ maxDepth: 2, limit: 10 })
  expect(recommendedToolPack).toBe('document')
  expect(Object.keys(toolPackHints)).toEqual(['document', 'spreadsheet'])
  expect(toolPackHints.document).toMatchObject({ matchedBy: WORKSPACE_FILE_DISCOVERY_HINT_SOURCE })
  // The listing sets no time; that is added when hints are made ready to be kept.
  expect(toolPackHints.document).not.toHaveProperty('updatedAt')

  const at = '2026-01-01T00:00:00.000Z'
  // Well formed, but not about a kind of file, so it has to be dropped.
  const git = { availableNextRun: true, matchedBy: 'x' }
  const kept = it.catalogue.persistableFileDiscoveryHints({ ...toolPackHints, git }, { at })
  expect(kept).not.toHaveProperty('git')
  expect(kept).toMatchObject({
    document: { ...toolPackHints.document, updatedAt: at },
    spreadsheet: {
      availableNextRun: true,
      matchedBy: WORKSPACE_FILE_DISCOVERY_HINT_SOURCE,
      reason: expect.any(String),
      evidence: { matchedFiles: ['orders.csv'], matchedExtensions: ['.csv'] },
      updatedAt: at,
    },
  })
})

test('older receipts are understood, and nothing but file kinds is taken from any', () => {
  // Taken off the catalogue and called alone, so it must not rely on `this`.
  const keep = it.catalogue.persistableFileDiscoveryHints
  const files = { matchedFiles: ['a.pdf'], matchedExtensions: ['.pdf'] }
  // Here the matched files lie beside the other fields; the result has them under `evidence`.
  const older = { availableNextRun: true, ...files, recommendedToolPack: 'document' }
  expect(keep({ document: older })?.document).toMatchObject({
    availableNextRun: true,
    matchedBy: WORKSPACE_FILE_DISCOVERY_HINT_SOURCE,
    reason: null,
    evidence: files,
    updatedAt: expect.any(String),
  })
  // The text "true" is not `true`. When no hint is left the answer is null, not an empty object.
  for (const nothing of [null, [], { git: older }, { document: { ...older, availableNextRun: 'true' } }]) {
    expect(keep(nothing)).toBeNull()
  }
})
