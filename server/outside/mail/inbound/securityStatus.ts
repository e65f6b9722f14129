/*
 * Turns two mail settings into a list of what the operator still has to do, and presents that list
 * in two forms. The check keeps nothing between calls, so the badge and the warning each judge the
 * variables afresh. The badge hands the issues on as data with counts, the warning writes them to
 * the log as text. Both only report: no mail is held back here.
 */
import type { Environment } from '../../../base/environment.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import { commaSeparated } from '../../../base/text/commaSeparated.ts'
import { isAuthRequired } from './admission/senderAuth.ts'

interface SecurityIssue {
  severity: 'CRITICAL' | 'HIGH'
  component: string
  issue: string
  description: string
  fix: string
}

/** What stands between strangers and the agent, as far as the operator has to do something for it. */
export function checkPhase0SecurityStatus(variables: Variables): {
  completed: boolean
  issues: SecurityIssue[]
} {
  const issues: SecurityIssue[] = []
  // An unset name and a list that comes out empty count alike, since only the number of names is
  // looked at.
  if (commaSeparated(variables.EMAIL_AUTH_SERVID).length === 0) {
    issues.push({
      severity: 'CRITICAL',
      component: '发件人认证',
      issue: '没有设置 EMAIL_AUTH_SERVID',
      description: '不知道哪一行认证结果是自己的邮件服务器写的，发件人可能自己写一行。',
      fix: '把 EMAIL_AUTH_SERVID 设为邮件服务器在 Authentication-Results 里写的名字。',
    })
  }
  if (!isAuthRequired(variables)) {
    issues.push({
      severity: 'CRITICAL',
      component: '发件人认证',
      issue: 'EMAIL_REQUIRE_SENDER_AUTH 已关闭',
      description: '没有认证结果的邮件也会被当作发件人本人的邮件。',
      fix: '只在封闭的网络里这样设置，否则去掉这个设置。',
    })
  }
  // An issue of either severity keeps this from being complete.
  return { completed: issues.length === 0, issues }
}

export function getSecurityStatusBadge(variables: Variables) {
  const { completed, issues } = checkPhase0SecurityStatus(variables)
  if (completed) return { status: 'secure', badge: '✅ 安全', color: 'green', issues: [] }
  // With both settings at fault this gives 2 critical and 0 high, so the summary reads "2 严重, 0
  // 高危".
  const count = (wanted: string) => issues.filter(({ severity }) => severity === wanted).length
  const [critical, high] = [count('CRITICAL'), count('HIGH')]
  return {
    status: 'insecure',
    badge: `🚨 ${critical} 个严重问题`,
    color: 'red',
    issues,
    summary: `${critical} 严重, ${high} 高危`,
  }
}

/** For a start, which goes on all the same. */
export function displaySecurityWarning({ log, variables }: Pick<Environment, 'log' | 'variables'>): void {
  const { completed, issues } = checkPhase0SecurityStatus(variables)
  if (completed) {
    log.info('✅ Phase 0 安全检查通过')
    return
  }
  const lines = [
    '🚨 SECURITY WARNING - 安全警告',
    'Phase 0 安全加固尚未完成！检测到以下安全问题：',
    ...issues.flatMap(({ severity, component, issue, description, fix }, index) => [
      `${severity === 'CRITICAL' ? '🔴' : '🟠'} 问题 ${index + 1}: [${severity}] ${component}`,
      `   ${issue}`,
      `   说明: ${description}`,
      `   修复: ${fix}`,
    ]),
    '当前系统存在安全风险，仅供内部测试使用',
    '对外发布前必须完成所有安全修复！',
  ]
  // One entry for the whole block, so that no other message falls between its lines.
  log.warn(lines.join('\n'))
}
