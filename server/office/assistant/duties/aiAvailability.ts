/*
 * Finds out why a member can't use the AI and supplies the fixed words of the notice for it. The
 * function from createAiUnavailableReason checks an open login block, then the configuration, then
 * failing authentication, and the first hit wins. The duty itself wakes nobody: it turns the
 * reason code kept on a notice into text and a link. Nothing is cached here, so a repaired cause
 * shows at the next call.
 */
import type { Settings } from '../../../host/settings/index.ts'
import type { AiHealth } from '../aiHealth.ts'
import type { NoticeWords, QuietDuty } from './duty.ts'
import type { ProactiveDatabase } from './proactiveDatabase.ts'

export interface AiAvailabilityNeeds {
  settings: Pick<Settings, 'getKavroAiStatus'>
}

type AiUnavailableReason = 'ai_config_missing' | 'ai_config_invalid' | 'ai_auth_failed' | 'login_expired'

export const AI_AVAILABILITY_DUTY = 'ai-availability'
export const aiNoticeKey = (localEpoch: string) => `${localEpoch}/ai/${AI_AVAILABILITY_DUTY}`

const toSettings = (text: string): NoticeWords => ({
  text,
  actionLabel: '查看设置',
  action: { kind: 'navigate', href: '/app/global/settings/providers' },
})

const WORDS: Record<AiUnavailableReason, NoticeWords> = {
  ai_config_missing: toSettings('公司还没有为你开通 AI，暂时无法对话，请联系管理员'),
  ai_config_invalid: toSettings('企业 AI 配置读取失败，暂时无法对话，请联系管理员'),
  ai_auth_failed: toSettings('AI 服务认证失败，暂时无法对话，请联系管理员'),
  login_expired: {
    text: '企业登录已过期，请重新登录后继续',
    actionLabel: '去登录',
    action: { kind: 'location', href: '/api/auth/kavro/login' },
  },
}

/** Without its model the assistant can't speak, so that only a notice can say so. */
export const aiAvailabilityDuty: QuietDuty = {
  id: AI_AVAILABILITY_DUTY,
  version: 'ai-availability/1.0',
  displayName: 'AI 可用性',
  promptFile: null,
  eventTypes: [],
  wake: 'never',
  mustReason: () => null,
  inspect: () => ({}),
  subjectName: () => null,
  // A notice carries its reason as a plain string, so a code without an entry in the table gets
  // the words for a missing configuration instead of undefined.
  noticeView: ({ reasonCode }) => WORDS[reasonCode as AiUnavailableReason] ?? WORDS.ai_config_missing,
}

/** Why the member can't use the AI of their organisation; null while they can. */
export function createAiUnavailableReason(
  { prepare }: ProactiveDatabase,
  needs: AiAvailabilityNeeds,
  { isAiAuthFailing }: Pick<AiHealth, 'isAiAuthFailing'>,
): (identity: { localEpoch: string; orgId: string | null }) => AiUnavailableReason | null {
  return ({ localEpoch, orgId }) => {
    // Comes first, so that a member whose login has expired is sent to the login even if the
    // configuration would fail too.
    const loginBlock = prepare(
      `SELECT 1 FROM mivo_identity_blocks
       WHERE code = 'ENTITLEMENTS_AUTH_REQUIRED' AND localEpoch = ? AND resolvedAt IS NULL`,
    ).get(localEpoch)
    if (loginBlock) return 'login_expired'
    const status = needs.settings.getKavroAiStatus({ auth_mode: 'kavro-cloud', kavro_org_id: orgId })
    if (!status.configured) {
      // Whatever code other than this one comes with an unconfigured status is told as a missing
      // configuration.
      return status.code === 'KAVRO_AI_CONFIG_INVALID' ? 'ai_config_invalid' : 'ai_config_missing'
    }
    return isAiAuthFailing() ? 'ai_auth_failed' : null
  }
}
