import { extname } from 'node:path'
import type { TaskResult } from './mailTask.ts'

export interface RiskScore {
  score: number
  reasons: string[]
  flags: string[]
}

const RISKY = ['.exe', '.bat', '.sh', '.js', '.php', '.py', '.jar', '.dll']
const LONG_BODY = 4000

/** From 0 to 100, for whoever looks through what mails have done. */
export function evaluateRiskScore(
  { body }: { body: string },
  {
    attachments = [],
    warnings = 0,
    hasFailed = false,
  }: { attachments?: readonly string[]; warnings?: number; hasFailed?: boolean },
): RiskScore {
  const risk: RiskScore = { score: 10, reasons: [], flags: [] }
  const add = (score: number, reason: string, flag?: string) => {
    risk.score = Math.min(100, risk.score + score)
    risk.reasons.push(reason)
    if (flag) risk.flags.push(flag)
  }
  const { length } = attachments
  if (length > 0) add(Math.min(4 * length, 20), `包含 ${length} 个附件`)
  for (const name of attachments) {
    const extension = extname(name).toLowerCase()
    if (RISKY.includes(extension)) add(20, `检测到潜在高风险附件 ${name}`, `高风险附件(${extension})`)
  }
  if (warnings > 0) add(Math.min(5 * warnings, 20), `执行过程中触发 ${warnings} 条警告`)
  if (body.length > LONG_BODY) add(10, '邮件正文内容较长，潜在处理复杂度高')
  if (hasFailed) add(15, '任务处理失败，已触发兜底流程', '任务失败')
  return risk
}

/** What didn't go as its sender would like: it took a second try, or misses files that the answer names. */
export const countWarnings = ({ retryCount, missing }: Pick<TaskResult, 'missing' | 'retryCount'>): number =>
  retryCount - 1 + missing.length

/** How smoothly it went, for the mean of all mails. */
export const qualityOf = (result: Pick<TaskResult, 'missing' | 'retryCount'>): number =>
  Math.max(20, 100 - 20 * countWarnings(result))
