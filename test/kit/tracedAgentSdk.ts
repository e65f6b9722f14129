import * as sdk from '@anthropic-ai/claude-agent-sdk'
import { noteHands } from './traceMessage.ts'

/** The agent SDK as the server gets it under `traceMessage.ts`: whoever hands it words is noted. */
export * from '@anthropic-ai/claude-agent-sdk'

type Prompt = Parameters<typeof sdk.query>[0]['prompt']

export const query: typeof sdk.query = (request) => sdk.query({ ...request, prompt: watch(request.prompt) })

export const startup: typeof sdk.startup = async (params) => {
  const warm = await sdk.startup(params)
  const ask = warm.query.bind(warm)
  return Object.assign(warm, { query: (prompt: Prompt) => ask(watch(prompt)) })
}

/** The server keeps the other end of the stream, into which it pushes each message. */
function watch(prompt: Prompt): Prompt {
  if (typeof prompt === 'string') return prompt
  const input = prompt as Exclude<Prompt, string> & { push(message: unknown): void }
  const push = input.push.bind(input)
  input.push = (message) => {
    noteHands('prompt')
    push(message)
  }
  return input
}
