import { type Script, simpleConversation } from './scriptedModel.ts'

/**
 * Does what a conversation asks for in plain words: runs a command given in backticks, asks a question, writes
 * slowly, fails with a status, or writes a file. It also names conversations when the server asks for that.
 */
export const obedientModel: Script = (request) => {
  const { toolResults, body } = request
  // After a failure or a stop the agent program sends the words of both messages as one.
  const said = request.said.includes('<conversation_data>')
    ? request.said
    : (request.said.split('\n').at(-1) ?? '')
  if (said.includes('<conversation_data>')) {
    const title = '一次试验'
    return body.tools?.some((tool) => tool.name === 'StructuredOutput')
      ? { toolCalls: [{ name: 'StructuredOutput', input: { title } }] }
      : JSON.stringify({ progress: '已经按要求完成了试验', title })
  }
  if (toolResults.length > 0) return simpleConversation(request)

  const command = /`(.+?)`/s.exec(said)?.[1]
  if (command)
    return {
      text: 'I run it.',
      toolCalls: [{ name: 'Bash', input: { command, run_in_background: /background|后台/.test(said) } }],
    }
  if (/\bask\b|问我/i.test(said)) {
    const question = {
      question: 'Which colour?',
      header: 'Colour',
      options: [{ label: 'Red' }, { label: 'Blue', recommended: true }],
    }
    return { toolCalls: [{ name: 'mcp__interaction__ask_user_question', input: { questions: [question] } }] }
  }
  if (/\bslowly\b|慢慢/i.test(said)) return { text: 'One word after the other. '.repeat(400), pauseMs: 50 }
  const status = Number(/\bfail with (\d+)/i.exec(said)?.[1])
  if (status) return { error: { status, message: 'Refused as asked' } }
  return simpleConversation({ ...request, said })
}
