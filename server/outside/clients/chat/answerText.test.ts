/*
 * Feeds AnswerText streamed pieces and complete messages, and compares its text with what the
 * listener was told, through restarts, a real change of answer and messages that aren't the
 * agent's own.
 */
import { expect, it } from 'vitest'
import { AnswerText } from './answerText.ts'

const message = (text: string, more = {}) => ({
  type: 'assistant',
  blockKeys: ['1'],
  message: { model: 'large', content: [{ type: 'text', text }] },
  ...more,
})

it('tells each word once, whatever the agent takes back and says anew', () => {
  const told: string[] = []
  const answer = new AnswerText((piece) => told.push(piece))
  for (const text of ['I lo', 'ok. ']) answer.stream({ blockKey: '1', text })
  // Equals the two pieces streamed under key "1", so nothing is told again.
  answer.complete(message('I look. '))
  // The connection to the model breaks, and it begins anew.
  answer.stream({ blockKey: '2', text: 'It is' })
  answer.stream({ blockKey: '2', text: '', replaces: true })
  for (const text of ['It', ' is ', 'red']) answer.stream({ blockKey: '3', text })
  answer.stream({ blockKey: '4', text: ' and blue', continues: true })
  expect(answer.text).toBe('I look. \n\nIt is red and blue')
  expect(told.join('')).toBe(answer.text)
  expect(answer.hasDiverged).toBe(false)

  answer.stream({ blockKey: '4', text: '', replaces: true })
  // "It is red" now goes on differently from the " and blue" already told, so the listener gets
  // nothing more.
  answer.stream({ blockKey: '5', text: ', or green' })
  expect(answer.hasDiverged).toBe(true)
  expect(told.join('')).toBe('I look. \n\nIt is red and blue')
})

it('knows only the agent’s own words', () => {
  const answer = new AnswerText()
  answer.complete(message('of a helper', { parent_tool_use_id: 'call' }))
  answer.complete(message('of a tool', { type: 'user' }))
  answer.complete({
    type: 'assistant',
    message: { model: '<synthetic>', content: [{ type: 'text', text: 'x' }] },
  })
  answer.complete(message('mine'))
  expect(answer.text).toBe('mine')
})
