/*
 * Runs sample requests through the whole set of definitions and checks what comes out. The first
 * table fixes which intents a message brings, the second which fields are published for tasks,
 * attachments and hints. The last two tests look at how intents work together: the servers and
 * guidance that one brings for another, and which of several names the reason. One set of
 * definitions serves the whole run and is ended after the last test.
 */
import { afterAll, expect, test } from 'vitest'
import type { RunRequest } from '../runRequest.ts'
import { agent, createTestDefinitions } from './testDefinitions.ts'

const { project, recognised, end } = createTestDefinitions()
afterAll(end)

test.each([
  ['看看最近提交和分支情况', 'git'],
  ['帮我看看git分支', 'git'],
  ['这个digit函数的测试不对', ''],
  ['为什么工具没挂载?看下 mcp 配置摘要', 'runtime'],
  ['工具怎么没有挂载', 'runtime'],
  ['组件挂载后再请求数据', ''],
  ['帮我修一下 src/App.jsx 的状态更新问题', ''],

  ['看看这个PDF讲了什么', 'document task'],
  ['整理一下这份文档', ''],
  ['做个Excel表', 'spreadsheet task'],
  ['把台账导出成 ledger.xlsx', 'artifact spreadsheet ledger-ask task'],
  ['导出一份清单', 'artifact task'],

  ['把周报用邮件发给李四', 'email'],
  ['把结论发信给张总', 'email'],
  ['抄一份给li.si@corp.com.cn吧', 'email'],
  ['发信息告诉张总', ''],
  ['把 react@18.2.0 升级一下，再换掉 logo@2x.png', ''],
  ['clone git@github.com:team/app.git', 'git'],

  ['看看工作台上的渲染错误', 'artifact'],
  ['生成一份报告', 'artifact'],
  ['写一份报告', ''],

  ['张三那条算数吗', 'record-ask ledger-ask'],
  ['把张三的部门改成财务部,记下来', 'record-ask'],
  ['把重点标记一下', ''],
  ['把会议记录整理成摘要', ''],
  ['台账里有这张票吗', 'ledger-ask'],
  ['这张票确认过吗', 'ledger-ask'],
  ['有没有签字记录', 'ledger-ask'],

  ['你记了我什么', 'memory-ask'],
  ['你还记得我喜欢什么格式吗', 'memory-ask'],
  ['你记得把票附上', ''],
  ['忘掉关于张总的事', 'memory-ask'],
  ['你能不能把别人的事忘掉', 'memory-ask'],
  ['别把附件忘掉', ''],
  ['做一个忘记密码页面', ''],
  ['别再记这条了', 'memory-ask'],
  ['特别记得带票', ''],
  ['别记录日志', ''],

  ['这份报告定稿了吗', 'file-ask'],
  ['发出去的是哪一版', 'file-ask'],
  ['这个文件改过几次', 'file-ask'],
  ['看看第 3 版和第二版', 'file-ask'],
  ['把这份合同整理成摘要', ''],
  ['随便聊聊', ''],
])('%s: %s', (userMessage, expected) => {
  expect(recognised({ ...agent, userMessage }).join(' ')).toBe(expected)
})

// Fields are compared in part, so an empty object asks just that the intent is there, and null
// that it is not. The task '  PDF ' is matched as pdf but published as PDF, trimmed and with its
// letters kept.
test.each<[string, RunRequest, object]>([
  [
    'a task that its caller names',
    { taskIntent: 'version_control' },
    { git: { matchedBy: 'explicit_task_intent', reason: 'version_control' }, taskIntent: 'version_control' },
  ],
  [
    'a task in other letters',
    { taskIntent: '  PDF ' },
    { document: { matchedBy: 'explicit_task_intent', reason: 'pdf' }, taskIntent: 'PDF' },
  ],
  ['a task about workbooks', { automationKind: 'monthly workbook refresh' }, { spreadsheet: {} }],
  ['a task that only sounds like one', { taskIntent: '台账核对' }, { spreadsheet: null }],
  [
    'a scan without an extension',
    { attachments: [{ name: 'scan', mimeType: 'application/pdf' }] },
    {
      document: { matchedBy: 'input_file_mime_type', matchedFiles: ['scan'], matchedExtensions: ['.pdf'] },
      spreadsheet: null,
    },
  ],
  [
    'a workbook without an extension',
    { attachments: [{ name: 'upload', mimeType: 'application/vnd.ms-excel.sheet.macroEnabled.12' }] },
    { document: null, spreadsheet: { matchedBy: 'input_file_mime_type', matchedFiles: ['upload'] } },
  ],
  [
    'a file named in the message',
    { userMessage: '读一下 reports/q3.pdf' },
    { document: { matchedBy: 'referenced_file_extension', matchedFiles: ['reports/q3.pdf'] } },
  ],
  ['data work', { userMessage: '处理一下发票数据' }, { taskIntent: 'data_processing' }],
  ['a hint that names another task', { runtimeHints: { task: true } }, { taskIntent: 'general_development' }],
])('publishes %s', (_, run, fields) => {
  expect(project({ ...agent, ...run }).fields).toMatchObject(fields)
})

test('PDF files and workbooks bring the installer, and workbooks the means to publish them', () => {
  const pdf = project({ ...agent, userMessage: '读一下 a.pdf' })
  expect(pdf.mcpServers).toMatchObject({ document: true, runtime: true, excel: false })
  expect(pdf.guidance).toContain('mcp__document__inspect_pdf')
  // The message never mentions publishing, so artifact has to come from the spreadsheet intent, as
  // its matchedBy confirms.
  const workbook = project({ ...agent, userMessage: '处理 sales.xlsx' })
  expect(workbook.mcpServers).toMatchObject({ document: false, runtime: true, excel: true, artifact: true })
  expect(workbook.fields.artifact).toMatchObject({ matchedBy: 'spreadsheet_intent' })
  expect(workbook.guidance).toContain('mcp__excel__create_workbook')
})

// Git has priority 50 and names the reason although email matches too. Where no such intent
// matches, the kind of task does, down to general_development for an empty request.
test('the weightiest intent names the reason for the tools', () => {
  const reason = (run: RunRequest) => project({ ...agent, ...run }).reason
  expect(reason({ userMessage: '看看 git 分支,用邮件发给财务' })).toBe('git_message_keyword')
  expect(reason({ userMessage: '把周报用邮件发给李四' })).toBe('email_message_keyword')
  expect(reason({ userMessage: '处理一下发票数据' })).toBe('data_processing')
  expect(reason({})).toBe('general_development')
})
