import type { SayReason } from '../../../../contracts/body/say.ts'
import { clipLetters } from '../../../base/text/clipText.ts'

/** What a device is told about something said on it. */
export const SAY_LINES = {
  thinking: '还在想。',
  writing: '正在写。',
  restartLost: '刚才那句我没接住，再说一次？',
  aiDown: '现在答不了，这句我记下了。',
  noted: '记下了。',
  notedWhere: '你回到电脑时我第一个说。',
  answerDone: '写好了，点开看。',
  answerMore: '点这页纸看全文 ›',
  roomBusy: 'Oza 还在回答上一条，等一下再问。',
  received: '收到。',
  failed: '这次没办成，稍后再说一次。',
  noOwner: '工作台暂时没空，稍后再说一次。',
  deleted: '这段对话已经删除了。',
} as const

/** Who can help when the assistant can't answer. */
export const AI_DOWN_LINE2: Readonly<Record<SayReason, string>> = {
  login_expired: '企业登录过期了，在电脑上打开一次 Kavro 就好。',
  ai_config_missing: '公司还没给你开通 AI，找管理员开通。',
  ai_config_invalid: '企业 AI 配置读不出来，找管理员看看。',
  ai_auth_failed: 'AI 服务认证失败，找管理员看看。',
}

const LINE_MAX = 120

/** One line as a small screen shows it; null for nothing. */
export function toLine(text: string | null | undefined): string | null {
  const line = text?.replace(/\s+/g, ' ').trim()
  return line ? clipLetters(line, LINE_MAX) : null
}
