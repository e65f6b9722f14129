/*
 * Checks which of a run's deliveries reach a device, and in what form. The first test feeds
 * made-up candidates to the path check and the manifest builder; the second lets createOutputFiles
 * read two faked folders and hands what it found to latestPerDelivery. The neighbours are stubs,
 * so a file is no more than a path, a size and a hash here.
 */
import { expect, test } from 'vitest'
import { asNeighbours } from '../../../base/testNeighbours.ts'
import { isSystemMemberPath } from '../../../records/deliveries/paths.ts'
import {
  buildFileManifest,
  createOutputFiles,
  type FileCandidate,
  isPhoneSafePath,
  latestPerDelivery,
  type OutputFilesNeeds,
} from './outputFiles.ts'

/**
 * Has to be 64 lowercase hex digits, or the manifest would refuse all files as unsafe before it
 * looks at type or size.
 */
const HASH = 'a'.repeat(64)

const file = (path: string, more: object = {}): FileCandidate => ({
  name: path,
  path,
  mime: '',
  bytes: 10,
  sha256: HASH,
  publishedAt: '2026-11-11T02:00:00Z',
  ref: { projectName: 'sales', deliveryId: `dlv_${path}`, revision: 1, member: path },
  ...more,
})

test('a device gets no file by which it could reach anything else', () => {
  const isSafe = (path: string) => isPhoneSafePath(path, isSystemMemberPath)
  expect(isSafe('reports/2026/单据汇总.xlsx')).toBe(true)
  const unsafe = [
    ...['../a.xlsx', '/etc/a.xlsx', 'a\\b.xlsx', 'a//b.xlsx', './a.xlsx', 'C:/a.xlsx', ''],
    ...['.claude/a.xlsx', '.git/a.xlsx', 'CLAUDE.md', 'notes/MEMORY.md'],
  ]
  expect(unsafe.filter(isSafe)).toEqual([])

  const many = Array.from({ length: 21 }, (_, index) => file(`${index}.csv`))
  const others = [file('a.zip'), file('b.png', { bytes: 51 * 1024 * 1024 }), file('c.pdf', { sha256: 'x' })]
  // The repeated first table has the same ref, so it turns up neither among the files nor among
  // the skipped.
  const candidates = [...others, ...many, many[0]!]
  let ids = 0
  const manifest = buildFileManifest(candidates, {
    fileIdOf: () => `fil_${ids++}`,
    isSystemPath: isSystemMemberPath,
  })
  // 0.csv to 19.csv fill the twenty places and 20.csv is one too many; the three refused before
  // them took no place.
  expect(manifest.skipped).toEqual([
    { name: 'a.zip', reason: 'type' },
    { name: 'b.png', reason: 'size' },
    { name: 'c.pdf', reason: 'unsafe' },
    { name: '20.csv', reason: 'count' },
  ])
  expect(manifest.files).toHaveLength(20)
  // An id is drawn only for a file that is let in, so the fourth candidate still gets the first
  // one.
  expect(manifest.files[0]).toMatchObject({ fileId: 'fil_0', kind: 'spreadsheet', path: '0.csv' })
})

test('of a folder people get the documents, and of what was changed later the last one', async () => {
  const members = ['index.html', 'mivo.deliverable.json', '运营数据.xlsx', '附件/口径说明.pdf', 'a.md']
  const contentOf = (paths: string[]) => ({
    delivery: { status: 'active' },
    revision: { declaration: { source: { kind: 'directory', root: 'out/weekly', entry: 'index.html' } } },
    index: { members: paths.map((path) => ({ path, sha256: HASH, sizeBytes: 1, mediaType: 'x' })) },
  })
  const ref = { deliveryId: 'dlv_1', kind: 'publish', title: '周报', publishedAt: '2026-11-11T02:00:00Z' }
  const outputs = createOutputFiles(
    asNeighbours<OutputFilesNeeds>({
      progress: { awaitRunDeliveryFinalization: async () => 'none' },
      deliveries: {
        listRunDeliveryRefs: () => [{ ...ref, revision: 1 }] as never,
        isSystemMemberPath,
        latestRefPerDelivery: (refs) => [...refs],
        getDeliveryRevisionContent: async (projectName) =>
          contentOf(projectName === 'page' ? ['index.html'] : members) as never,
      },
    }),
  )
  const found = await outputs.runDeliveryFiles('sales', 'run')
  expect(found.map((each) => ('path' in each ? each.path : each.skip))).toEqual([
    'out/weekly/运营数据.xlsx',
    'out/weekly/附件/口径说明.pdf',
  ])
  // A folder with nothing but a page is still reported, under the title of its ref.
  expect(await outputs.runDeliveryFiles('page', 'run')).toMatchObject([{ name: '周报', skip: 'type' }])

  // Revision 2 holds only the table, so the PDF of revision 1 drops out as well, and the table now
  // comes after the other file.
  const changed = { ...found[0]!, ref: { ...found[0]!.ref, revision: 2 } } as FileCandidate
  const other = file('other.csv')
  expect(latestPerDelivery([...found, other, changed])).toEqual([other, changed])
})
