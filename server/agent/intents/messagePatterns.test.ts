/*
 * Runs both pattern builders on mixed Chinese and Latin text. Each keyword row pairs a message
 * with the exact text found, in the message's own casing, or null when nothing may match.
 */
import { expect, test } from 'vitest'
import { fileNamePattern, keywordPattern } from './messagePatterns.ts'

const GIT = keywordPattern(['git', 'branch', 'branches', 'working tree', 'c++', '提交记录', '分支', 'PR合并'])

test.each([
  ['帮我看看git分支', 'git'],
  ['看看Git。', 'Git'],
  ['最近的提交记录呢', '提交记录'],
  ['show me the branches', 'branches'],
  ['working tree干净吗', 'working tree'],
  ['用C++写', 'C++'],
  ['等PR合并之后', 'PR合并'],
  ['他是 digital 部门的', null],
  ['git_status 这个变量', null],
  ['legit 的做法', null],
  ['帮我提交报销单', null],
])('finds the keyword in %s', (message, found) => {
  expect(GIT.exec(message)?.[0] ?? null).toBe(found)
})

test('finds file names between Chinese words, and in time however long a text without blanks is', () => {
  const pattern = fileNamePattern(['.xls', '.xlsx'])
  const find = (text: string) => text.match(pattern)
  expect(find('读一下 reports/客户报价单.XLSX，再看 "b.xls"')).toEqual(['reports/客户报价单.XLSX', 'b.xls'])
  expect(find('a.xlsx文件和 xlsx 格式、b.xlsm')).toEqual(['a.xlsx'])
  const startedAt = performance.now()
  // With no extension in the text nothing can match, so a search restarted at each of the 200,000
  // characters would take quadratic time.
  expect(find('文'.repeat(200_000))).toBeNull()
  expect(performance.now() - startedAt).toBeLessThan(10_000)
})
