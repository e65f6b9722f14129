/*
 * Checks how remote tool servers are configured, proxied and read, by calling pure functions with
 * small literals and comparing what they return or throw. Nothing is mocked and no server is
 * contacted. Refusals and proxy decisions stand in tables of input and expected outcome, which a
 * loop runs through; the input or its expected words serve as the label when a row fails. Small
 * helpers such as build fill in a valid definition, so that a row names just the field that
 * differs.
 */
import { expect, it } from 'vitest'
import { buildServerConfigFromDefinition } from './presets/catalogue.ts'
import { normalizeListTasksResult, normalizeToolDefinition } from './proxy/tasks.ts'
import {
  buildRemoteMcpServerConfig,
  getMcpServerCapabilityTags,
  shouldUseRemoteMcpProxy,
} from './remoteServers.ts'
import { normalizeMcpToolOutputForSdk } from './toolResults.ts'

const url = 'https://crm.example/mcp'
/**
 * The definition is spread after the default url, so a row can replace that address, while secrets
 * go separately in extras.
 */
const build = (definition: object, extras = {}, variables = {}) =>
  buildRemoteMcpServerConfig(variables, 'crm', { url, ...definition }, extras)

it('takes from the organisation only addresses and headers that are safe', () => {
  // The api_key comes first here, yet token wins: the order of the builder's own key list counts,
  // not that of the object. The spaces around the token are cut off.
  const secrets = { api_key: 'late', token: ' bearer x ' }
  const delivered = build(
    { url: 'ignored', mcp: { url, transport: 'SSE' } },
    { secrets, secretRef: 'kavro:o:mcp:crm:a' },
  )
  expect(delivered).toMatchObject({ transport: 'sse', authScheme: 'bearer', secretValue: 'bearer x' })
  // The template gets a placeholder with the reference, and the token itself appears in
  // secretValue alone. The backslash keeps the dollar sign and brace literal.
  expect(delivered.template.config.headers).toEqual({ Authorization: `$\{kavro-secret:kavro:o:mcp:crm:a}` })
  // An explicit none outweighs the secrets passed along, so neither reference nor value comes
  // back. The number 5 becomes text.
  const open = build({ auth_scheme: 'none', headers: { 'X-Own': 5 } }, { secrets, secretRef: 'r' })
  expect(open).toMatchObject({
    secretRef: null,
    secretValue: '',
    template: { config: { headers: { 'X-Own': '5' } } },
  })

  // Each row breaks one rule of an otherwise valid definition. The bearer row fails because no
  // secrets are passed, and the localhost row because the variable that permits plain http isn't
  // set.
  const refused: [definition: object, words: string][] = [
    [{ url: 'http://localhost/x' }, '必须是 https（crm）：http://localhost'],
    [{ url: 'https://a:b@crm.example' }, '不允许内嵌凭据'],
    [{ transport: 'stdio' }, 'transport 必须是 http 或 sse（crm）：stdio'],
    [{ headers: { COOKIE: 'x' } }, '不允许由 definition 指定 COOKIE 头（crm）；凭据请走 secrets'],
    [{ headers: { a: 'x\ny' } }, '不允许换行'],
    [{ headers: { 'a b': 'x' } }, 'header 名不合法'],
    [{ auth_scheme: 'bearer' }, '未下发凭据'],
    [{ auth_scheme: 'basic' }, '不在白名单内（crm）：basic'],
  ]
  // The words need to be just a part of the message; they are also the label that tells which row
  // failed.
  for (const [definition, words] of refused) expect(() => build(definition), words).toThrow(words)
  const toTry = { KAVRO_ALLOW_INSECURE_REMOTE_MCP: 'true' }
  expect(build({ url: 'http://[::1]:8/x' }, {}, toTry).url).toBe('http://[::1]:8/x')
  expect(() => build({ url: 'http://10.0.0.1/x' }, {}, toTry)).toThrow('必须是 https')
})

it('has programs of the organisation installed only by exact and harmless names', () => {
  const tool = { runtime: 'Python', package: 'my-tool', package_version: '1.0.0', python_module: 'my_tool' }
  // Here, too, a row overrides the valid tool, and an explicit undefined takes the runtime away.
  const from = (more: object, extras = {}) =>
    buildServerConfigFromDefinition({}, 'tool', { ...tool, ...more }, extras)
  const layers = { config: { A: 2, B: null }, secrets: { A: 'secret' } }
  // A is set three times, as 1 by the defaults, 2 by the configuration and 'secret' by the
  // secrets, and the last one wins. A null becomes empty text, and the number 3 becomes '3'.
  expect(from({ mcp: { args: ['--all'], env_defaults: { A: 1, C: 3 } } }, layers)).toMatchObject({
    type: 'python',
    template: { scope: 'project', config: { args: ['--all'], env: { A: 'secret', B: '', C: '3' } } },
  })
  const refused: [definition: object, words: string][] = [
    [{ runtime: undefined }, '不支持的 MCP runtime'],
    [{ package_version: 'latest' }, '必须是 pin 死的确定版本'],
    [{ runtime: 'node', package_version: '^1.0.0' }, '必须是 pin 死的确定版本'],
    [{ package: '--index-url=x' }, 'package 不合法'],
    [{ runtime: 'node', package: '../../x' }, 'package 不合法'],
    [{ mcp: { args: ['a', '$(x)'] } }, 'args[1] contains disallowed shell metacharacters'],
    [{ python_module: ' ' }, '需要 python_module'],
  ]
  for (const [definition, words] of refused) expect(() => from(definition), words).toThrow(words)
})

it('puts the proxy before servers that get files, unless somebody says otherwise', () => {
  const cases: [server: object, name: string, isProxied: boolean][] = [
    [{}, 'crm', false],
    [{ useProxy: 'yes' }, 'crm', true],
    [{ useProxy: true, bypassProxy: 'yes' }, 'crm', false],
    [{}, 'Image_OCR', true],
    [{ capabilities: 'search' }, 'ocr', false],
    [{ autoProxy: false }, 'ocr', false],
    [{}, 'myocr', false],
  ]
  // With the proxy switched off as a whole, the answer is false for every row, even where useProxy
  // asks for it.
  for (const [server, name, isProxied] of cases) {
    expect(shouldUseRemoteMcpProxy({ url, ...server }, true, name), name).toBe(isProxied)
    expect(shouldUseRemoteMcpProxy({ url, ...server }, false, name)).toBe(false)
  }
  expect(getMcpServerCapabilityTags({ capabilities: ' ocr, Vision,ocr' })).toEqual(['ocr', 'vision'])
})

it('gives the model something to read where a tool has answered programs alone', () => {
  const image = { type: 'image', data: 'x' }
  const silent = { type: 'text', text: '(OCR completed with no output)' }
  const normalize = (tool_response: object, forceUpdate = false) =>
    normalizeMcpToolOutputForSdk({ tool_response: { ...tool_response } }, { forceUpdate })
  const structuredContent = { error: 'blank' }
  // The placeholder text counts as no output, so it goes, the image stays, and the structured
  // content is appended as indented JSON. The error mark and _meta must survive.
  expect(normalize({ content: [silent, image], structuredContent, isError: true, _meta: { a: 1 } })).toEqual({
    content: [image, { type: 'text', text: '{\n  "error": "blank"\n}' }],
    structuredContent,
    isError: true,
    _meta: { a: 1 },
  })
  // A structured null is still an answer, and is written out as the text 'null'.
  expect(normalize({ result: { structured_content: null } })).toMatchObject({ content: [{ text: 'null' }] })
  const whole = { content: [{ type: 'text', text: 'Invoice 123' }], structuredContent }
  // Null means there is nothing to change. Readable text is left alone even beside structured
  // content, and forceUpdate returns the same answer instead of null.
  expect([normalize(whole), normalize(whole, true)]).toEqual([null, whole])
  expect(normalize({ content: [image] }, true)).toBeNull()
})

it('offers long work as tasks where both sides can, and completes what servers say of them', () => {
  // An empty object under call is enough to say that the server supports it.
  const offered = { tasks: { requests: { tools: { call: {} } } } }
  const mark = (capabilities: object, taskTools: string[]) =>
    normalizeToolDefinition({ name: 'read' }, { ...capabilities }, { taskTools })
  expect(mark(offered, ['*'])).toEqual({ name: 'read', execution: { taskSupport: 'optional' } })
  expect([mark({}, ['*']), mark(offered, ['write'])]).toEqual([{ name: 'read' }, { name: 'read' }])
  // The creation time is given, so the clock isn't read and the result can be compared exactly. As
  // lastUpdatedAt is missing, updatedAt fills it before createdAt would.
  const task = { taskId: 1, createdAt: 'a', updatedAt: 'b', pollIntervalMs: 5 }
  expect(normalizeListTasksResult({ tasks: [task], nextCursor: 7 })).toEqual({
    tasks: [{ ...task, ttl: null, lastUpdatedAt: 'b', pollInterval: 5 }],
    nextCursor: '7',
  })
  // A null cursor must disappear rather than become the text 'null', and a missing list becomes an
  // empty one.
  expect(normalizeListTasksResult({ nextCursor: null })).toEqual({ tasks: [] })
})
