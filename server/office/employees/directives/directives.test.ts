/*
 * Follows the rules from the plain functions that parse, render and change a document to the
 * services that train an employee or a workspace on real files. Each test gets its own fixture
 * before it starts and ends it afterwards. The employee tests look at versions, snapshots and
 * refusals; the workspace tests mostly compare the contents of CLAUDE.md, where the rules share a
 * file with the user's own words.
 */
import {
  appendFileSync,
  chmodSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  watch,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { createTestEmployees } from '../testEmployees.ts'
import { applyDirectiveChanges, type DirectiveChange } from './directiveChanges.ts'
import { parseDirectiveDocument, renderDirectiveDocument } from './directiveDocument.ts'

/**
 * The fixture, not the vitest function of that name. It is replaced before each test, so path and
 * teach below look it up when they are called.
 */
let it: ReturnType<typeof createTestEmployees>
beforeEach(() => {
  it = createTestEmployees()
})
afterEach(() => it.end())

const add = (id: string, content = id): DirectiveChange => ({ op: 'add', id, content })
const update = (id: string, content = id): DirectiveChange => ({ op: 'update', id, content })

test('a document is read as people leave it, and written in one form', () => {
  // What stands before the first marker belongs to no entry and is dropped here. The marker for no
  // has a blank before it, so it doesn't match and stays as content of a. The CRLF line ends come
  // out as plain line feeds.
  const entries = parseDirectiveDocument(
    [
      ...['my own words', '<!--directive:id=a  v=2\torigin=manual-->  ', 'first', 'second', ''],
      ...[' <!-- directive:id=no v=1 origin=x -->', '<!-- directive:id=b v=1 origin=x -->', 'third'],
    ].join('\r\n'),
  )
  expect(entries).toEqual([
    {
      id: 'a',
      version: 2,
      origin: 'manual',
      content: 'first\nsecond\n\n <!-- directive:id=no v=1 origin=x -->',
    },
    { id: 'b', version: 1, origin: 'x', content: 'third' },
  ])
  const rendered = renderDirectiveDocument(entries.slice(1))
  expect(rendered).toBe('## 行为准则\n\n<!-- directive:id=b v=1 origin=x -->\nthird\n')
  expect(() => parseDirectiveDocument(rendered + rendered)).toThrow('条目 id 重复（b）')
})

test('changes build on one another, and keep the order', () => {
  // The first two rules go through a rendered text and back, which must lose neither their order
  // nor their versions. The batch then updates c, which it has itself just added, so c ends at 2,
  // as does a.
  const { entries, applied } = applyDirectiveChanges(
    parseDirectiveDocument(renderDirectiveDocument(applyDirectiveChanges([], [add('a'), add('b')]).entries)),
    [update('a', ' new \r\n words '), add('c'), update('c'), { op: 'remove', id: 'b' }],
    { defaultOrigin: 'first lesson' },
  )
  expect(entries).toEqual([
    { id: 'a', version: 2, origin: 'first-lesson', content: 'new \n words' },
    { id: 'c', version: 2, origin: 'first-lesson', content: 'c' },
  ])
  expect(applied.at(-1)).toEqual({ op: 'remove', id: 'b' })
})

describe('the rules of an employee', () => {
  test('each version can be brought back', async () => {
    const { employees } = it
    const id = await it.hire()
    expect(await employees.previewDirectiveChanges(id, [add('a')])).toMatchObject({ nextVersion: 2 })
    expect(await employees.updateDirectives(id, [add('a')])).toMatchObject({
      version: 2,
      budget: { entryCount: 1 },
      diff: { added: [{ id: 'a', content: 'a' }] },
    })
    await employees.updateDirectives(id, [update('a', 'b')])
    // Two changes have kept the texts of versions 1 and 2. Version 3 is the present one and gets
    // its snapshot only when something replaces it.
    await expect(employees.rollbackDirectives(id, 3)).rejects.toThrow(
      '不存在版本 v3 的快照，可回滚版本：v1、v2',
    )
    // Going back keeps the text of version 3 first and then counts on to 4, hence the three
    // snapshots below. The version may be given as a string.
    expect(await employees.rollbackDirectives(id, '1')).toMatchObject({ restoredVersion: 1, version: 4 })
    expect(await employees.getEmployee(id)).toMatchObject({ version: 4, directives: '## 行为准则\n' })
    expect(await employees.listDirectiveSnapshots(id)).toEqual([1, 2, 3])
    expect((await it.audited()).at(-1)!.summary).toBe(`回滚员工 小王（${id}）行为准则至 v1（当前 v3 → v4）`)
  })

  test('a training that broke off costs no version', async () => {
    const { employees, store } = it
    const id = await it.hire()
    await employees.updateDirectives(id, [add('a')])
    // As if the server had died before the new version was written down.
    await store.update((registry) => Object.assign(registry.employees[id]!, { version: 1 }))
    // The record says 1 again, but v1.md is there already, so the present text counts as version 2
    // and is kept in v2.md. The new version is 3, and v1.md still holds the first text.
    await employees.updateDirectives(id, [add('b')])
    expect(readFileSync(join(employees.directiveSnapshotDir(id), 'v1.md'), 'utf8')).toBe('## 行为准则\n')
    expect(await employees.getEmployee(id)).toMatchObject({ version: 3 })
  })

  test('what can’t be is refused as a whole', async () => {
    const { employees } = it
    const id = await it.hire()
    // Twenty rules fill the entry limit exactly, so that one more is too many.
    const many = Array.from({ length: 20 }, (_, index) => add(`rule-${index}`))
    await employees.updateDirectives(id, many)
    const before = await employees.getEmployee(id)
    // In the case that updates rule-1 and then adds it, the first change is valid by itself; it
    // must not remain when the second fails. The 6000 characters of the long rule go over the
    // budget because the heading, the markers and the other rules count as well.
    for (const [changes, message] of [
      [[], 'changes 不能为空'],
      [[add('Rule')], '非法 directive id：Rule'],
      [[add('one-more')], '员工级行为准则超出条目上限（21/20）'],
      [[update('rule-1', 'x'.repeat(6000))], /员工级行为准则超出字符预算（\d+\/6000）/],
      [[update('rule-1'), add('rule-1')], '条目已存在：rule-1'],
      [[{ op: 'remove', id: 'none' }], '条目不存在，无法 remove：none'],
      [[{ op: 'replace', id: 'rule-1' }], '未知操作：replace'],
      [[update('rule-1', ' ')], '内容不能为空'],
      [[update('rule-1', 'x\n<!--directive:id=y v=1 origin=z-->')], '不得包含'],
      [[update('rule-1', 'x <!-- mivo:directives:end -->')], '不得包含'],
    ] as [DirectiveChange[], string | RegExp][]) {
      // Preview and change must refuse with the same message. The second argument of expect names
      // the case when one fails.
      await expect(employees.previewDirectiveChanges(id, changes), String(message)).rejects.toThrow(message)
      await expect(employees.updateDirectives(id, changes), String(message)).rejects.toThrow(message)
    }
    // Covers the version as well as the text: twenty refused attempts must leave no trace.
    expect(await employees.getEmployee(id)).toEqual(before)
  })
})

describe('the rules of a workspace', () => {
  const workspaceId = 'work-销售'
  const path = () => join(it.workspace, 'CLAUDE.md')
  const teach = (...changes: DirectiveChange[]) =>
    it.employees.workspaceBehaviorService.updateDirectives({
      workspacePath: it.workspace,
      workspaceId,
      changes,
    })

  test('stand among the user’s own words, which stay byte for byte', async () => {
    // Neither text is UTF-8, and the first ends with a byte that elsewhere would be a blank.
    const [above, below] = [
      Buffer.from([0xd6, 0xd0, 0x0d, 0x0a, 0xa0]),
      Buffer.from([0x0d, 0x0a, 0xce, 0xc4, 0x20]),
    ]
    // The blank and the line feeds added here may go. The pattern below wants exactly two line
    // feeds between the user's last byte and the block.
    writeFileSync(path(), Buffer.concat([above, Buffer.from(' \n\n')]))
    // Restrictive rights, which must still be there after the file has been written twice.
    chmodSync(path(), 0o600)
    await teach(add('a', '先问清楚'))
    const written = readFileSync(path())
    expect(written.subarray(0, above.length)).toEqual(above)
    expect(written.subarray(above.length).toString()).toMatch(
      /^\n\n<!-- mivo:directives:start -->\n## 行为准则\n\n.*\n先问清楚\n<!-- mivo:directives:end -->\n$/,
    )

    // Now there are words on both sides, so the second change has to replace the block in the
    // middle of the file.
    writeFileSync(path(), Buffer.concat([written, below]))
    await teach(update('a', '先问价钱'), add('b'))
    const changed = readFileSync(path())
    expect(changed.subarray(0, above.length)).toEqual(above)
    // These bytes end with a blank, so trimming the end of the file would show here.
    expect(changed.subarray(-below.length)).toEqual(below)
    expect(changed.toString()).not.toContain('先问清楚')
    expect(statSync(path()).mode & 0o777).toBe(0o600)
  })

  test('take nothing of what the user saves while they change', async () => {
    writeFileSync(path(), 'old words\n')
    const watcher = watch(it.workspace)
    // Only once, since appending is itself a change to the folder and would call the listener
    // again and again.
    watcher.once('change', () => appendFileSync(path(), 'new words\n'))
    await teach(add('a', '先问清楚'))
    // The event comes in its own time, perhaps after teach has returned, so the words are waited
    // for. After that the file must hold both them and the new rule.
    await expect.poll(() => readFileSync(path(), 'utf8')).toContain('new words')
    expect(readFileSync(path(), 'utf8')).toContain('先问清楚')
    watcher.close()
  })

  test('the user’s own words are secured before a playbook has others in their place', async () => {
    writeFileSync(path(), 'my words')
    const { replaceKnowledge } = it.employees.workspaceBehaviorService
    await replaceKnowledge({ workspacePath: it.workspace, workspaceId }, 'of the playbook')
    // The secured text is the one from before the replacement. The file ends with a line feed that
    // the given text didn't have.
    expect([it.secured, readFileSync(path(), 'utf8')]).toEqual([['my words'], 'of the playbook\n'])
  })

  test('leave alone what stands beside a marker that has lost its other half', async () => {
    const [start, end] = ['<!-- mivo:directives:start -->', '<!-- mivo:directives:end -->']
    // The end stands before the start, so the two enclose nothing and both count as the user's
    // text. The first change has to append a block of its own, and the second has to find that
    // block and not the stray start.
    const mine = `${end}\nabove\n${start}\nmy own words`
    writeFileSync(path(), mine)
    await teach(add('a'))
    await teach(add('b'))
    const { entries } = await it.employees.workspaceBehaviorService.readDirectives(it.workspace)
    expect(entries.map(({ id }) => id)).toEqual(['a', 'b'])
    expect(readFileSync(path(), 'utf8').startsWith(`${mine}\n\n${start}\n`)).toBe(true)
  })

  test('take in what people write under the heading themselves', async () => {
    await teach(add('a'))
    // The line goes under the heading but above the first marker, where it belongs to no entry. It
    // must survive although the entry below it is removed and another one takes its place.
    writeFileSync(path(), readFileSync(path(), 'utf8').replace('行为准则\n', '行为准则\n- 月底先对账。\n'))
    await teach(add('b'), { op: 'remove', id: 'a' })
    expect(readFileSync(path(), 'utf8')).toMatch(/## 行为准则\n\n- 月底先对账。\n\n<!-- .*\nb\n<!-- /)
  })

  test('come back from any change', async () => {
    const service = it.employees.workspaceBehaviorService
    await teach(add('a'))
    await teach(update('a', 'b'))
    // Snapshot 2 holds the rules from before the second change, when a still said 'a'. In the
    // diff, before is the present text and after the one that would come back.
    const rollback = { workspacePath: it.workspace, workspaceId, toSnapshot: 2 }
    expect(await service.previewRollback(rollback)).toMatchObject({
      restoreSnapshot: 2,
      availableSnapshots: [1, 2],
      diff: { updated: [{ id: 'a', before: 'b', after: 'a' }] },
    })
    await service.rollbackDirectives(rollback)
    expect((await service.readDirectives(it.workspace)).entries).toMatchObject([{ id: 'a', content: 'a' }])
    // A workspace whose key differs in a sign that folders can't carry has none of them.
    const other = { ...rollback, workspaceId: 'work-市场' }
    await expect(service.previewRollback(other)).rejects.toThrow('（无）')
  })

  test('follow a link inside the workspace and none that leads out', async () => {
    writeFileSync(join(it.workspace, 'AGENTS.md'), 'ours')
    symlinkSync('AGENTS.md', path())
    await teach(add('a'))
    // The write has to go through the link into its target, keeping the words that were there.
    expect(readFileSync(join(it.workspace, 'AGENTS.md'), 'utf8')).toMatch(/^ours\n\n<!-- mivo/)
    // Removes the link alone, to make room for one that points out of the workspace.
    rmSync(path())
    const outside = join(it.env.root, 'outside.md')
    writeFileSync(outside, 'theirs')
    symlinkSync(outside, path())
    await expect(teach(add('a'))).rejects.toThrow('指向工作空间之外')
    // The error alone would not show that nothing was written before it was thrown.
    expect(readFileSync(outside, 'utf8')).toBe('theirs')
  })
})
