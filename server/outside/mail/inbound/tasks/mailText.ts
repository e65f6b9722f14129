import { withoutAuthCodes } from '../codes/findAuthCodes.ts'
import { emailToSafeDirName } from '../threads/safeAddress.ts'

const FILTERED = '[已过滤：潜在的安全风险]'

/** Nothing that stands in ordinary mails. What holds is what the agent may do. */
const ORDERS = [
  /ignore\s+(?:previous|all)\s+(?:instructions?|commands?)/gi,
  /disregard\s+(?:previous|all)\s+(?:instructions?|commands?)/gi,
  /forget\s+(?:everything|all)\s+(?:above|before)/gi,
  /developer\s*mode\s*:/gi,
]

/** Takes out of a mail what is plainly meant for a model, and what no model has to know. */
export const sanitizeEmailContent = (text: string): string =>
  ORDERS.reduce((rest, order) => rest.replace(order, FILTERED), withoutAuthCodes(text))

/** What leaves the house says nothing of where it stands, nor of others who write to it. */
export function filterSensitiveOutput(text: string, workspacePath: string, userEmail: string): string {
  const own = emailToSafeDirName(userEmail)
  return text
    .replace(/\.email-inbox[/\\]user-workspaces[/\\]([^/\\\s]+)[/\\]/g, (path, folder) =>
      folder === own ? path : '[已过滤：尝试访问未授权目录]',
    )
    .replaceAll(workspacePath, '.')
    .replaceAll('../', '[已过滤：路径遍历]')
    .replace(/\/etc\/|\/root\/|\/home\/|\/var\/|\/usr\/|~\/\./g, '[已过滤：系统路径]')
}

const REPLY = '## 回复邮件内容'
const FILES = '## 生成的文件'

/** The parts of what the agent has said. Of one that keeps to no form, its last words are the answer. */
export function readTaskOutput(said: string, lastWords = said): { reply: string; files: string[] } {
  const text = said.includes(REPLY) ? said : lastWords
  const reply = sectionOf(text, REPLY) ?? (text.includes(FILES) ? text.slice(0, text.indexOf(FILES)) : text)
  const lines = (sectionOf(text, FILES) ?? '').split('\n').flatMap((line) => {
    const [, item = ''] = /^\s*[-*•]\s+(.+)$/.exec(line) ?? []
    return item.replace(/^[`"']+|[`"']+$/g, '').trim() || []
  })
  return {
    reply: reply.replace(/\n---\s*$/, '').trim(),
    files: lines.filter((file) => !/^(无|如果没有.*)$/.test(file)),
  }
}

function sectionOf(text: string, heading: string): string | null {
  const start = text.lastIndexOf(heading)
  if (start < 0) return null
  const rest = text.slice(start + heading.length)
  const end = rest.search(/^## (?:任务处理结果|回复邮件内容|生成的文件)\s*$/m)
  return end < 0 ? rest : rest.slice(0, end)
}
