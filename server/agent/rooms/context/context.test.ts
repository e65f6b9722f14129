/*
 * Checks what a question to the assistant is given to read: the visible words of a transcript, the
 * latest talk merged from transcript and room, and the files it names. Each test gets fresh rooms,
 * whose entries array stands for the employee's transcript and whose store holds the exchanges
 * with the assistant.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { ASSISTANT, createTestRooms, SCOPE } from '../testRooms.ts'
import { visibleText } from './recentRoomContext.ts'

/**
 * Holds the rooms under test; vitest's own function of this name isn't imported.
 */
let it: ReturnType<typeof createTestRooms>
beforeEach(() => {
  it = createTestRooms()
})
afterEach(() => it.end())

const said = (role: string, content: unknown, timestamp = '2026-01-01T10:00:00.000Z') => ({
  type: role,
  timestamp,
  message: { role, content },
})

// A tool block hides the whole message, even the text beside it, while two text blocks are joined
// by a line break.
test('only what was said is visible of a transcript, not the work', () => {
  const words = { type: 'text', text: '好的' }
  const cases: [unknown, string | null][] = [
    [said('user', '你好'), '你好'],
    [said('assistant', [{ type: 'thinking', thinking: '…' }, words, words]), '好的\n好的'],
    [said('assistant', [words, { type: 'tool_use', name: 'Read' }]), null],
    [said('user', [{ type: 'tool_result', content: 'x' }]), null],
    [said('user', '<!-- kavro:host-turn -->\n照旧'), null],
    [said('user', '<!-- kavro:injected-context -->\n引用\n<!-- /kavro:injected-context -->\n\n做吧'), '做吧'],
    [{ ...said('user', '摘要'), isCompactSummary: true }, null],
    [said('system', 'x'), null],
    [null, null],
  ]
  for (const [entry, content] of cases) expect(visibleText(entry)?.content ?? null).toBe(content)
})

const room = { ...SCOPE, employeeName: '小林' }

test('the context of a question is what was said last, with the assistant unlabelled', async () => {
  const begun = it.store.beginMessage({
    scope: SCOPE,
    author: ASSISTANT,
    inbound: { authorId: '1', text: '多少？' },
  })
  if (!begun.ok) throw new Error(begun.reason)
  it.store.completeMessage({ scope: SCOPE, messageId: begun.message.message_id, content: '一百万' })
  // A card in the room must not turn up in the context, which the expected list below confirms.
  const notice = { messageId: 'n', messageKind: 'work_notice', author: ASSISTANT, content: '{}' } as const
  it.store.appendHostCard({ scope: SCOPE, ...notice })
  const asked = { authorId: '1', text: '现在的问题' }
  // The question being asked now is stored as well; the bound of 4 passed below keeps it out of
  // its own context.
  it.store.beginMessage({ scope: SCOPE, author: ASSISTANT, inbound: asked })
  // Pushed last but dated 2020, so these must be sorted in front of the room's messages.
  it.entries.push(
    said('user', '开始', '2020-01-01T10:00:00Z'),
    said('assistant', '做完了', '2020-01-01T10:01:00Z'),
  )

  expect(await it.rooms.getRecentRoomContext(room, 4)).toEqual([
    { role: 'user', content: '[用户] 开始' },
    { role: 'assistant', content: '[小林] 做完了' },
    { role: 'user', content: '[用户] 多少？' },
    { role: 'assistant', content: '一百万' },
  ])

  // Each emoji takes two UTF-16 units, so this is over 5000 long. The two newer messages take 8
  // and 3 of the 4000, which leaves 3989 for its end; the older entries fall away.
  it.entries.push(said('assistant', `${'😀'.repeat(2500)}完`, '2020-01-01T10:02:00Z'))
  const [first, ...rest] = await it.rooms.getRecentRoomContext(room, 4)
  expect(rest).toHaveLength(2)
  // The u flag makes half an emoji fail the match, so the cut must fall between whole characters.
  // The speaker's label is lost with the beginning.
  expect(first!.content).toMatch(/^（更早的对话已省略）\n😀+完$/u)
  // The omission line comes on top of the 4000, hence the slack.
  expect(first!.content.length).toBeLessThan(4020)
})

test('a question names files of its workspace, and no others', async () => {
  const workspace = join(it.env.root, 'sales')
  mkdirSync(workspace)
  writeFileSync(join(it.env.root, 'secret.md'), 'secret')
  // Lies in the workspace by name but leads out of it, so a check of the unresolved path would let
  // it through.
  symlinkSync(join(it.env.root, 'secret.md'), join(workspace, 'link.md'))
  mkdirSync(join(workspace, '.mivo'))
  writeFileSync(join(workspace, '.mivo/state.json'), '{}')
  writeFileSync(join(workspace, 'a.md'), '正文')
  // Starts with two dots without being a parent path, has its ending in capitals, and is under the
  // 80,000 byte limit but over the 20,000 character budget.
  writeFileSync(join(workspace, '..b.CSV'), 'x'.repeat(30_000))
  writeFileSync(join(workspace, 'c.txt'), 'a\0b')
  writeFileSync(join(workspace, 'd.pdf'), '123')
  // One byte over the size limit.
  writeFileSync(join(workspace, 'e.txt'), 'y'.repeat(80_001))
  const read = (...refs: unknown[]) => it.rooms.readRoomFileRefs(workspace, refs)
  const unreachable = (name: string) => `${name}（不可读取或路径超出场所）`

  // A reference may be an object with a path or a bare string; the 7 is neither and still gets its
  // own line in the answer.
  expect(await read({ path: 'a.md' }, 'c.txt', 'd.pdf', 'e.txt', 7)).toBe(
    [
      '文件 a.md（引用资料）\n正文',
      'c.txt（非文本，未读取正文）',
      'd.pdf（3 字节；未读取正文）',
      'e.txt（80001 字节；未读取正文）',
      '文件引用无效',
    ].join('\n\n'),
  )
  // The dot is the workspace itself, and the path with a NUL makes the lookup throw; both must end
  // like a missing file.
  const outside = [
    '../secret.md',
    'link.md',
    join(it.env.root, 'secret.md'),
    'gone.md',
    '.',
    'a\0.md',
    '.mivo/state.json',
  ]
  // Missing, closed and outside files read alike, and only the last part of the path is repeated.
  expect(await read(...outside)).toBe(
    ['secret.md', 'link.md', 'secret.md', 'gone.md', '.', 'a\0.md', 'state.json']
      .map(unreachable)
      .join('\n\n'),
  )
  // The first file uses up the whole budget, so the second gets just a note of its size: two
  // Chinese characters, 6 bytes in UTF-8.
  const long = await read('..b.CSV', 'a.md')
  expect(long).toBe(`文件 ..b.CSV（引用资料）\n${'x'.repeat(20_000)}\n\na.md（6 字节；未读取正文）`)
})
