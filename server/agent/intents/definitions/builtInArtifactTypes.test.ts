/*
 * Checks how a message is read against two artifact types, the evidence workspace and the finding
 * review. Both are built on one shared environment and listed to the test definitions, and `read`
 * condenses what the intents collect into a short string. The table compares that string twice per
 * message, without and with a picture, since a picture can turn a mere candidate into a match.
 */
import { afterAll, expect, test } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { createEvidenceWorkspace } from '../../../records/artifacts/types/evidence/evidenceWorkspace.ts'
import { createFindingReview } from '../../../records/artifacts/types/findings/findingReview.ts'
import { createTestDefinitions } from './testDefinitions.ts'

const env = createTestEnvironment()
const types = [createEvidenceWorkspace(env.log), createFindingReview(env, {} as never)]
const { intents, end } = createTestDefinitions({
  needs: {
    artifacts: { listArtifactTypeModules: () => types, getArtifactTypeRegistryVersion: () => 1 },
  },
})
// The definitions end before the environment that the types were built on.
afterAll(async () => {
  await end()
  await env.end()
})

/** What a message says about both types: asked for, perhaps, or returned. */
function read(userMessage: string, hasPicture: boolean): string {
  const material = hasPicture ? { images: [{ name: '扫描件', mimeType: 'image/png' }] } : {}
  const { fastMatches, candidates, suppressed } = intents.collectGatedArtifactIntent(userMessage, material)
  // A quote has to occur in the message itself. Both sides are lowered because a type may be named
  // in capitals, as in EVIDENCE.FINDING-REVIEW.
  for (const { quote } of fastMatches) {
    expect(userMessage.toLowerCase()).toContain(quote!.toLowerCase())
    expect(quote!.length).toBeGreaterThanOrEqual(4)
  }
  // Whatever does not end in workspace counts as findings, so a third type would need its own name
  // here.
  const nameOf = ({ artifactType }: { artifactType: string }) =>
    artifactType.endsWith('workspace') ? 'values' : 'findings'
  // Matches come first, then candidates with a question mark, then returned types. Hence a match
  // on findings and a candidate for values read as "findings, values?".
  return [
    ...fastMatches.map(nameOf),
    ...candidates.map((candidate) => `${nameOf(candidate)}?`),
    ...suppressed.map((returned) => `${nameOf(returned)} back`),
  ].join(', ')
}

test.each([
  ['帮我核对一下提取的金额', 'values?', 'values'],
  ['核验一下识别结果', 'values?', 'values'],
  ['把这三张凭证的数据核对一遍', 'values?', 'values'],
  ['这几张发票的数据要人工确认', 'values?', 'values'],
  ['verify the extracted values', 'values?', 'values'],
  ['请把这些发票 OCR 出来的金额让我逐项核对', 'values?', 'values'],
  ['这几张凭证扫描件我已经传上去了，麻烦你抽空核对', 'values?', 'values'],
  ['发票传好了，稍后需要人工过一遍确认无误', 'values?', 'values?'],
  ['建一块 evidence.workspace', 'values', 'values'],
  ['帮我核实一下这些疑点', 'findings', 'findings'],
  ['这批异常需要逐条确认', 'findings', 'findings'],
  ['风险点我要人工判定一遍,逐项核实', 'findings', 'findings'],
  ['复核一下这些发现', 'findings', 'findings'],
  ['这批审计疑点帮我逐条核实一下,判定完我要 verdicts', 'findings', 'findings'],
  ['帮我开一个 EVIDENCE.FINDING-REVIEW', 'findings', 'findings'],
  ['刚才那份审计报告里的误报有点多,你抽空过一遍', 'findings?', 'findings?'],
  ['审计跑完了,那些疑点麻烦你安排人工过一遍', 'findings?', 'findings?'],
  ['建一块不带 ledgerSink 的核验台,正常判定盖章', 'findings?', 'findings?'],
  ['这批异常帮我核验下', 'findings?', 'findings?'],
  ['先核对一下提取的金额,再把审计疑点逐条核实', 'findings, values?', 'values, findings'],
  ['帮我确认一下这个函数有没有问题', '', ''],
  ['你确认下部署成功了吗', '', ''],
  ['check the logs for errors', '', ''],
  ['人工智能相关的资料整理一下', '', ''],
  ['帮我检查一下代码,顺便确认下逻辑', '', ''],
  ['读取这张图片的文字', '', ''],
  ['今天天气不错', '', ''],
  ['{"artifactId":"a","artifactType": "evidence.workspace","decisions" : []}', 'values back', 'values back'],
  ['{"artifactType":"evidence.finding-review","round":1,"verdicts":[]}', 'findings back', 'findings back'],
])('%s: %s, with a picture %s', (message, alone, withPicture) => {
  // Both readings sit in one assertion, so a failure shows them side by side.
  expect([read(message, false), read(message, true)]).toEqual([alone, withPicture])
})
