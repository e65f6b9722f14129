/*
 * Fixes the wording and the judgements that the activity display rests on. The tables pair an
 * input with its expected result: tool calls, subtasks and thinking become short Chinese lines,
 * while results, file paths and shell commands are sorted into yes or no, or into a workspace path
 * or null. The functions are called directly, with `/w` standing for the workspace wherever a path
 * matters.
 */
import { expect, test } from 'vitest'
import { hasToolBusinessError } from '../../../base/tools/toolBusinessError.ts'
import { describeSubtask } from './describeSubtask.ts'
import { describeToolUse } from './describeToolUse.ts'
import { describeThinkingProgress } from './runtimePhases.ts'
import { directScriptInvocation, onlyLooks, userEvidencePath } from './toolResults.ts'

// The rows cover the order of the rules as well as the words. `Bash` keeps a null kind although
// its input has a `path`, a file name wins over the pattern in `Grep`, and an address that can't
// be parsed leaves the bare verb. `sync` is neither a reading nor a writing action and ends as
// `other`.
test.each([
  ['Read', { file_path: '/w/表.xlsx' }, '读取 表.xlsx', 'read', 'spreadsheet'],
  ['Grep', { pattern: 'a\nb' }, '搜索 a b', 'read', null],
  ['Grep', { pattern: 'a', path: 'src' }, '搜索 src', 'read', 'folder'],
  ['Write', { file_path: 'a.ts' }, '写入 a.ts', 'write', 'file'],
  ['Bash', { command: 'python3 x.py', path: 'a.md' }, '运行命令 python3', 'run', null],
  ['WebFetch', { url: 'https://example.com/a?key=1' }, '查看网页 example.com', 'web', null],
  ['WebFetch', { url: 'example' }, '查看网页', 'web', null],
  ['mcp__interaction__ask_user_question', {}, '向你提问', 'ask', null],
  ['mcp__excel__write_cell', { filepath: 'b.xlsx' }, '写表格 b.xlsx', 'write', 'spreadsheet'],
  ['mcp__my_word__get_text', {}, '读文档', 'read', 'document'],
  ['mcp__crm__list_deals', {}, '调用 crm', 'read', null],
  ['mcp__crm__delete_deal', {}, '调用 crm', 'write', null],
  ['mcp__crm__sync', {}, '调用 crm', 'other', null],
  ['', undefined, '调用 工具', 'other', null],
])('%s %j is told as "%s"', (toolName, input, line, category, objectKind) => {
  expect(describeToolUse(toolName, input)).toMatchObject({ line, category, objectKind })
})

test('a call names the files that it changes', () => {
  const write = describeToolUse('mcp__excel__delete_sheet', { workbook_path: 'b.xlsx' })
  expect(write).toMatchObject({ write: true, files: ['b.xlsx'], deleted: true })
  expect(describeToolUse('Read', { file_path: 'b.xlsx' })).toMatchObject({ write: false, files: [] })
})

// A subject equal to the status is told once, and a bare token such as `agent_12` gives way to the
// task type. `constructor` guards against finding inherited properties in the word tables.
test.each([
  [{ status: 'RUNNING' }, '子任务 进行中'],
  [{ summary: '核对合同', status: 'failed' }, '核对合同 · 失败'],
  [{ summary: '已完成', status: 'done' }, '已完成'],
  [{ description: 'agent_12', task_type: '后台命令', subtype: 'task_started' }, '后台命令 已开始'],
  [{ task_type: 'local_bash', status: 'constructor' }, '子任务 进行中'],
])('the subtask %j is told as "%s"', (message, line) => {
  expect(describeSubtask(message)).toBe(line)
})

// Counts are rounded down, so 1299 gives 1,200, and below one hundred no number is shown.
test('thinking is counted in hundreds', () => {
  expect([99, 1299].map(describeThinkingProgress)).toEqual(['正在分析', '正在分析 · 已思考约 1,200 字'])
})

// The word "error" in plain text is no failure when the exit code is 0. The last row hides the
// error in JSON text inside further JSON text, which has to be unpacked twice.
test.each([
  [false, { content: [{ type: 'text', text: 'error' }], exitCode: 0 }],
  [true, '{"success":false}'],
  [true, { exit_code: 2 }],
  [true, { structuredContent: { isError: true } }],
  [true, { content: [{ text: '{"content":[{"text":"{\\"error\\":\\"no\\"}"}]}' }] }],
])('%s: the result %j reports a failure', (expected, result) => {
  expect(hasToolBusinessError(result)).toBe(expected)
})

// `..notes` only begins like a parent folder and stays valid, whereas `../a.md` leaves the
// workspace. The workspace folder itself counts as no file, and hidden housekeeping entries are
// refused at any depth shown here.
test.each([
  ['/w/out/a.md', 'out/a.md'],
  ['./out/../b.md', 'b.md'],
  ['/w', null],
  ['/other/a.md', null],
  ['../a.md', null],
  ['..notes/a.md', '..notes/a.md'],
  ['.sorvane/x.db', null],
  ['sub/.git/config', null],
  ['sub/.DS_Store', null],
])('the file %s counts as %s', (file, expected) => {
  expect(userEvidencePath(file, '/w')).toBe(expected)
})

// One leading `cd` and output sent to a file are accepted. A second `cd` is refused even where it
// leads back to the start, and so is anything that could blur whose exit status is seen, such as
// `; true`, a pipe, `&` or `!`.
test.each([
  [true, 'python3.12 -u tools/check.py "a b" > out.txt'],
  [true, 'cd tools && python3 -u check.py >> log'],
  [true, 'sh -- /w/tools/check.py'],
  [true, 'tools/check.py'],
  [false, 'python3 tools/check.py && python3 tools/send.py'],
  [false, 'cd tools && cd .. && tools/check.py'],
  [false, 'cd tools || python3 check.py'],
  [false, 'echo a | python3 tools/check.py'],
  [false, 'python3 tools/check.py; true'],
  [false, 'python3 tools/check.py &'],
  [false, '! python3 tools/check.py'],
  [false, '(exit 1) && python3 tools/check.py'],
  [false, 'python3 tools/check.py 2>&1'],
  [false, 'python3 "tools/check.py'],
  [false, 'python3 $TOOLS/check.py'],
  [false, 'cat tools/check.py'],
  [false, 'cd /elsewhere && python3 tools/check.py'],
])('%s: "%s" runs the script alone', (expected, command) => {
  expect(directScriptInvocation(command, 'tools/check.py', '/w')).toBe(expected)
})

// One part that may change something spoils the whole command: an in-place `sed`, `find` with
// `-delete`, or a redirection into a file.
test.each([
  [true, 'ls *.pdf'],
  [true, 'cd out && [ -f a ] && grep -ri total . | head'],
  [true, 'command -v pandoc'],
  [false, 'ls && python3 make.py'],
  [false, 'sed -i.bak s/a/b/ list.txt'],
  [false, 'find . -name "*.tmp" -delete'],
  [false, 'cat a > b'],
])('%s: `%s` only looks', (expected, command) => {
  expect(onlyLooks(command, '/w')).toBe(expected)
})
