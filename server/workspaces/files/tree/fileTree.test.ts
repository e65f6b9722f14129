/*
 * Tests the file tree mostly through its route, on real files, and once by calling `getFileTree`
 * directly. `shapeOf` turns nested nodes into one line, so a single comparison covers names, order
 * and which folders are open.
 */
import { mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestFiles, type TestFiles } from '../testFiles.ts'
import { type FileTreeNode, getFileTree } from './fileTree.ts'

let it: TestFiles
beforeEach(async () => {
  it = await createTestFiles()
})
afterEach(() => it.end())

/** The tree as text: `sub[a, b[…]]`, where a folder that stays closed has no brackets. */
const shapeOf = (nodes: FileTreeNode[]): string =>
  nodes.map(({ name, children }) => name + (children ? `[${shapeOf(children)}]` : '')).join(' ')

const tree = async (query = '') => (await it.ask('GET', `/files${query}`)).body as FileTreeNode[]

test('folders come first, and neither caches nor what lies behind a link is shown', async () => {
  it.write({
    'b.txt': '四',
    'a/x/y.md': '',
    'a/.env': '',
    'node_modules/x': '',
    build: '',
    '.git/x': '',
    '.gitignore': '',
    link: { link: 'a' },
    'a/.cache/x': '',
  })
  // Seconds, not milliseconds: 1,700,000,000 is the 2023-11-14T22:13:20 expected below. The size
  // expected there is 3 because the one character in the file takes three bytes in UTF-8.
  utimesSync(join(it.folder, 'b.txt'), 0, 1_700_000_000)
  // `.git` goes as a hidden name, while `.env` and `.gitignore` are exceptions. `build` is missing
  // although it is a file here: the names never shown are compared without regard to type.
  expect(shapeOf(await tree('?showHidden=false'))).toBe('a[x[y.md] .env] .gitignore b.txt link')
  const nodes = await tree()
  expect(shapeOf(nodes)).toBe('.git[x] a[x[y.md] .env] .gitignore b.txt link')
  expect(nodes[1]!.children![0]!.children![0]!.relativePath).toBe('a/x/y.md')
  expect(nodes.find(({ name }) => name === 'b.txt')).toEqual({
    name: 'b.txt',
    path: join(it.folder, 'b.txt'),
    relativePath: 'b.txt',
    type: 'file',
    size: 3,
    modified: '2023-11-14T22:13:20.000Z',
    permissions: '755',
    permissionsRwx: 'rwxr-xr-x',
  })
  // It leads to a folder, yet sorts among the files and has no children, so the walk does not
  // follow it.
  expect(nodes.at(-1)).toMatchObject({ name: 'link', type: 'file', size: 0 })
})

test('large folders are cut or stay closed, and the depth has a limit', async () => {
  // 500 is the most a folder below the top may hold and still open; 501 is the first count that
  // closes it.
  for (const [folder, count] of [
    ['full', 500],
    ['overfull', 501],
    ['huge', 1200],
  ] as const) {
    mkdirSync(join(it.folder, folder))
    for (let index = 0; index < count; index++) writeFileSync(join(it.folder, folder, `${index}`), '')
  }
  const [full, huge, overfull] = await tree()
  expect(full!.children).toHaveLength(500)
  expect([overfull, huge]).toMatchObject([
    { children: [], tooManyFiles: true },
    { children: [], tooManyFiles: true },
  ])
  // The limit of 1000 cuts the raw listing before any sorting, so the expected names come from the
  // same unsorted `readdir` order.
  const considered = readdirSync(join(it.folder, 'huge')).slice(0, 1000)
  const listed = await getFileTree(it.env.log, join(it.folder, 'huge'))
  expect(listed.map(({ name }) => name).sort()).toEqual(considered.sort())

  // At depth 0 not even the first folders are opened. `fresh` is needed because the key of a
  // cached tree does not contain the depth.
  it.env.variables.FILE_TREE_MAX_DEPTH = '0'
  expect(shapeOf(await tree('?fresh=true'))).toBe('full huge overfull')
})
