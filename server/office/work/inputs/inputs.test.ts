import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { copyAttachment, layPicture } from './copyAttachment.ts'
import { isDocumentLikeName, namedFileCandidates } from './namedFiles.ts'
import { createResolveWorkInputs } from './workInputs.ts'
import { locateWorkspaceFile } from './workspaceFiles.ts'

let env: TestEnvironment
let folder: string
beforeEach(() => {
  env = createTestEnvironment()
  folder = join(env.root, 'finance')
})
afterEach(() => env.end())

function write(path: string, text = 'x'): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true })
  writeFileSync(join(folder, path), text)
}

/**
 * Turns a refusal into text that can be compared. A call that succeeds unexpectedly gives the text
 * of its result instead, which then fails the comparison.
 */
const messageOf = (work: Promise<unknown>) => work.then(String, ({ code, message }) => `${code} ${message}`)

test('a file is found by its name, and only where it really lies in the workspace', async () => {
  for (const path of ['inputs/complete.json', 'a/两份.csv', 'b/两份.csv', '.task/tasks.json']) write(path)
  writeFileSync(join(env.root, 'outside.txt'), 'secret')
  symlinkSync(join(env.root, 'outside.txt'), join(folder, 'link.txt'))
  const find = (path: string) => locateWorkspaceFile(folder, path)
  expect(await find(' ./inputs/complete.json')).toMatchObject({ relativePath: 'inputs/complete.json' })
  // Nothing of this name lies at the top, so the search below the workspace has to find it.
  expect(await find('complete.json')).toMatchObject({ relativePath: 'inputs/complete.json' })
  await expect(find('两份.csv')).rejects.toMatchObject({
    message: '空间里有几份同名的「两份.csv」，请用户说清是哪一份',
    details: { matches: ['a/两份.csv', 'b/两份.csv'] },
  })
  // In the order of the answers below: outside by its path, outside through a link, a system
  // folder, a folder, a missing file, and a path that is empty once trimmed.
  const refused = ['../outside.txt', 'link.txt', '.task/tasks.json', 'inputs', 'none.csv', ' ']
  const messages = await Promise.all(refused.map((path) => messageOf(find(path))))
  expect(messages.map((message) => /^WORK_INPUT_UNAVAILABLE (.*?)(?:：|$)/.exec(message)?.[1])).toEqual([
    ...['文件不在目标工作空间内', '文件不在目标工作空间内', '系统目录里的文件不能作为工作输入'],
    ...['不是文件', '找不到文件', '文件路径无效'],
  ])
})

test('materials are pinned to what they are, once each', async () => {
  write('review.csv', 'a')
  const resolve = createResolveWorkInputs({
    datasets: {
      getDataset: (id) => (id === 'gone' ? null : { status: 'active', revision: 42 }) as never,
      getRecordRevisionRef: () => ({ datasetId: 'fees', contentHash: 'h1' }),
    },
  })
  // "gone" is among the datasets of the target but can't be had, while "other" isn't among them at
  // all; so the two are refused at different steps.
  const target = {
    workspacePath: folder,
    datasets: ['fees', 'gone'].map((id) => ({ id })) as never,
  }
  const file = { kind: 'workspace_file' as const, path: './review.csv' }
  const dataset = { kind: 'dataset_revision' as const, datasetId: 'fees' }
  const record = { kind: 'record' as const, datasetId: 'fees', recordId: 'r', revision: 3 }
  // The file is given twice and comes back once, with "./" gone from its path.
  const { inputs, pinnedRefs } = await resolve({ inputRefs: [file, dataset, record, file], target })
  expect(pinnedRefs).toEqual([
    {
      kind: 'workspace_file',
      path: 'review.csv',
      fingerprint: expect.stringMatching(/^sha256:[\da-f]{64}$/),
    },
    { ...dataset, revision: 42 },
    { ...record, contentHash: 'h1' },
  ])
  expect(inputs.map(({ inputKey }) => inputKey)).toEqual(['file:review.csv', 'dataset:fees', 'record:r@3'])
  const refusals = [
    { ...dataset, datasetId: 'other' },
    { ...dataset, datasetId: 'gone' },
    { ...record, contentHash: 'h0' },
  ]
  // A good file goes first each time, to show that one bad reference refuses the whole request.
  const told = await Promise.all(
    refusals.map((ref) => messageOf(resolve({ inputRefs: [file, ref], target }))),
  )
  expect(told).toEqual([
    'WORK_INPUT_UNAVAILABLE 目标空间没有处理这份数据的能力',
    'WORK_INPUT_UNAVAILABLE 这份业务数据目前不可用',
    'WORK_INPUT_CHANGED 这条记录的内容与引用时不一致',
  ])
})

test('the files that somebody names are found in their words', () => {
  const texts = [
    '@data/complete.json里的数字，@v1.2/汇率.csv 和 weekly.xlsx，别看 https://example.com/a.html',
    '只读我点名的complete.json，问 bob@example.com，@Oza 帮忙',
  ]
  // "data/complete.json" was attached, so calling it by "@" adds no second entry. The bare
  // "complete.json" is another path and gets its own, with the words that run into it tried first.
  expect(namedFileCandidates(texts, [{ path: '附件/明细.csv' }, null, 'data/complete.json'])).toEqual([
    { paths: ['附件/明细.csv'], label: '明细.csv', explicit: true },
    { paths: ['data/complete.json'], label: 'complete.json', explicit: true },
    { paths: ['v1.2/汇率.csv'], label: '汇率.csv', explicit: true },
    { paths: ['weekly.xlsx'], label: 'weekly.xlsx', explicit: false },
    { paths: ['只读我点名的complete.json', 'complete.json'], label: 'complete.json', explicit: false },
  ])
  // Pasted data in front of a name must not hold everybody up.
  expect(namedFileCandidates([`${'A'.repeat(500_000)}见附件.pdf`])[0]!.paths[1]).toBe('.pdf')
  const names = ['missing.md', 'weekly.xlsx', 'example.com', 'bob@example.com']
  expect(names.filter(isDocumentLikeName)).toEqual(['missing.md', 'weekly.xlsx'])
})

test('what is brought to a work lies in its inbox, and replaces nothing', async () => {
  write('明细.csv', 'one')
  const targetPath = join(env.root, 'target')
  mkdirSync(targetPath)
  const place = { targetPath, workId: 'wk_1', supplyNo: 1 }
  const bring = () => copyAttachment(folder, '明细.csv', place)
  // All five start together and want the same name; each must end up with one of its own.
  const copies = await Promise.all(Array.from({ length: 5 }, bring))
  const names = ['明细-2.csv', '明细-3.csv', '明细-4.csv', '明细-5.csv', '明细.csv']
  expect(copies.map(({ name }) => name).sort()).toEqual(names)
  const picture = { name: '照片', data: `data:image/png;base64,${Buffer.from('png').toString('base64')}` }
  const laid = await layPicture(picture, 1, place)
  expect(readFileSync(join(targetPath, laid.copy.path), 'utf8')).toBe('png')
  // An address holds no bytes, and nothing is fetched for it.
  await expect(layPicture('https://example.com/a.png', 2, place)).rejects.toThrow('请先把它上传到工作空间')
  // The listing would show hidden files too, so this also proves that no temporary file is left
  // behind.
  expect(readdirSync(join(targetPath, '.kavro/work-inbox/wk_1/1')).sort()).toEqual([...names, '照片.png'])

  const elsewhere = join(env.root, 'elsewhere')
  mkdirSync(join(env.root, 'trap/.kavro'), { recursive: true })
  mkdirSync(elsewhere)
  // The inbox folder itself is a link that leads out of the workspace; the copy must fail before
  // anything is written behind it.
  symlinkSync(elsewhere, join(env.root, 'trap/.kavro/work-inbox'))
  const trap = { ...place, targetPath: join(env.root, 'trap') }
  await expect(copyAttachment(folder, '明细.csv', trap)).rejects.toThrow('工作收件目录不在目标空间内')
  expect(readdirSync(elsewhere)).toEqual([])
})
