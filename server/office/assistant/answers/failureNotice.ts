/*
 * Turns the reason why an answer ended into a Chinese sentence that says what happened and what to
 * do next. Reasons with an HTTP status go through the shared classification of upstream failures;
 * the others are looked up by name, first in the members' wording, and an unknown one gets a
 * general sentence.
 */
import {
  classifyUpstreamFailure,
  describeUpstreamFailure,
} from '../../../../contracts/models/upstreamFailure.ts'

const NOTICES: Readonly<Record<string, string>> = {
  'first-token-timeout': '模型超时，一直没有开始回答。请稍后再问。',
  'total-timeout': '模型超时，这次没有答完。请稍后再问。',
  'max-tokens': '已达到生成长度上限，回答到这里为止。可以把问题拆小一点再问。',
  'output-limit': '回答太长，到这里为止。可以把问题拆小一点再问。',
  'empty-response': '模型这次未生成正文。请再问一次。',
  'incomplete-stream': '回答中断了，没有说完。请再问一次。',
  'incomplete-response': '回答中断了，没有说完。请再问一次。',
  interrupted: '服务在回答时停止了，回答中断在这里。请再问一次。',
  'upstream-error': '模型服务异常，这次没有答完。请稍后再问。',
  'invalid-response': '模型响应格式异常。请稍后再问。',
  'context-limit': '内容太长，超出了模型一次能读的量。可以少引用几个文件再问。',
  'network-error': '连接 AI 服务失败。请检查网络后再问。',
  'no-credentials': '还没有配置 AI 服务。在设置里填好后就能问了。',
  'no-model': '还没有选定模型。在设置里选好后就能问了。',
  'bound-user-unavailable': '这台机器绑定的企业账号还没有在这里登录过，暂时答不了。',
}

/** Only the organisation can change the provider of its members. An unreadable one counts as a failed connection. */
const MEMBER_NOTICES: Readonly<Record<string, string>> = {
  'network-error': '连接企业的 AI 服务失败。请检查网络后再问，仍然不行就联系管理员。',
  'no-credentials': '企业还没有配置 AI 服务。请联系管理员。',
  'no-model': '企业还没有选定模型。请联系管理员。',
}

/** Tells the user why an answer has ended early. */
export function failureNotice(reason: string, isMember: boolean): string {
  // Exactly three digits count: `http-401` gives 401, while `http-4010` goes to the tables like
  // any other name.
  const status = /^http-(\d{3})$/.exec(reason)?.[1]
  if (!status) {
    // Members have wording of their own only for what they can't mend themselves; `max-tokens`,
    // for one, reads the same for everybody.
    return (isMember && MEMBER_NOTICES[reason]) || (NOTICES[reason] ?? '这次没能答完。请稍后再问。')
  }
  const failure = classifyUpstreamFailure({ status: Number(status) })
  const whoHelps = isMember ? '请联系管理员。' : '请在设置里检查 AI 服务。'
  // Only an explicit `false` sends the user for help. A failure that isn't classified counts as
  // passing, and the user is told to ask again later.
  return `${describeUpstreamFailure(failure)}。${failure?.retryable === false ? whoHelps : '请稍后再问。'}`
}
