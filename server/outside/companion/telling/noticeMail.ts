import { ASSISTANT_NAME } from '../../../../contracts/assistantName.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import { localTime } from '../localTime.ts'
import type { Notice, NoticeProjection } from './channel.ts'

const SUBJECT_MAX = 200
const INVITATION = `下次不用回电脑，手机上就能看到：在手机上装 ${ASSISTANT_NAME}，用企业账号登录就能连上。`

const ENDINGS: Record<string, string> = {
  failed: '没做成',
  done_review: '要你看一眼',
  done: '办妥了',
  expired: '过时了',
  cancelled: '停下了',
}

interface Setting {
  purpose?: Notice['purpose']
  /** Of the workbench; without one the mail has no link, since it would lead nowhere. */
  baseUrl?: string
  invite?: boolean
}

/** A notice as a mail in plain text. Nothing in it acts on the item, and neither does an answer to it. */
export function composeMail(
  projection: NoticeProjection,
  { purpose = 'primary', baseUrl = '', invite = false }: Setting = {},
): { subject: string; body: string } {
  const { ozaLine, speaker, gist, brief = [], promise, decideBy } = projection
  const title = projection.title?.trim() || '一件事'
  const from = [speaker?.workspace, speaker?.employee].filter(Boolean).join(' · ')
  const address = baseUrl.replace(/\/+$/, '')
  const lines = [
    ...(ozaLine ? [ozaLine, ''] : []),
    `事项：${title}`,
    ...(from ? [`来自：${from}`] : []),
    ...(gist ? [`要点：${gist}`] : []),
    ...brief.map((entry) => `· ${entry}`),
    ...(promise?.state === 'open' ? [`回音：${promise.label}`] : []),
    ...(decideBy ? ['', deadlineLine(decideBy)] : []),
    '',
    address ? `回电脑看：${address}` : '打开工作台查看详情。',
    '',
    '——',
    ...(invite ? [INVITATION] : []),
    `这是 ${ASSISTANT_NAME} 发给你本人的提醒。回复这封邮件不会有任何操作。`,
  ]
  // A title may have lines of its own, and a subject has one.
  const subject = `【${tagOf(projection, purpose)}】${title.replace(/\s+/g, ' ')}`
  return { subject: firstCharacters(subject, SUBJECT_MAX), body: lines.join('\n') }
}

function tagOf(
  { phase, outcome, waitingFor, promise }: NoticeProjection,
  purpose: Notice['purpose'],
): string {
  if (purpose === 'reminder') return '提醒'
  if (purpose === 'late') return promise?.state === 'broken' ? '没能按时' : '要晚了'
  if (phase === 'waiting') return waitingFor === 'material' ? '等你补材料' : '等你点头'
  return (phase === 'closed' && ENDINGS[outcome ?? '']) || ASSISTANT_NAME
}

function deadlineLine({ at, ifNot }: { at: string; ifNot: string }): string {
  const ms = Date.parse(at)
  if (!Number.isFinite(ms)) return ifNot
  return `请在 ${localTime(ms).toFormat('L月d日 HH:mm')} 前处理。${ifNot}`
}
