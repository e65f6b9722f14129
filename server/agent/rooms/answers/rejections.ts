const MESSAGES = {
  disabled: '会话问答暂未开启',
  'no-room': '请先发送一条普通消息，建立会话后再 @Oza',
  'not-owner': '无法访问这个场所或会话',
  'founder-target': '请直接向当前员工发送消息',
  'not-participant': '该参与者暂不可加入',
  'no-executor': '该参与者暂不可用',
  capacity: '当前问答请求较多，请稍后重试',
  busy: 'Oza 还在回答上一条，等它说完再问',
  'store-unavailable': '这条消息暂时无法保存，请稍后重试',
  'invalid-request': '消息或请求标识无效',
  'request-conflict': '请求标识已被使用，请重新发送',
} as const

/** What the page shows when a question is not taken; the store has reasons of its own. */
export function rejectionMessage(reason: string): string {
  return Object.hasOwn(MESSAGES, reason)
    ? MESSAGES[reason as keyof typeof MESSAGES]
    : MESSAGES['invalid-request']
}
