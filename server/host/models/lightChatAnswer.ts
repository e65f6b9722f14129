/*
 * Folds the events of a streamed answer into one object and then judges whether that answer is
 * complete. The caller owns the object and hands the same one to takeEvent for each event, in
 * order of arrival; findShortcoming comes after the last. Changes are made in place, so whatever
 * arrived before a thrown Degradation is still there to return.
 */
import { z } from 'zod'
import { Degradation } from './stoppableCall.ts'

const MAX_TEXT = 100_000

/** What has arrived of a streamed answer. */
export interface LightChatAnswer {
  text: string
  reasoningContent: string
  usage: Record<string, unknown>
  model: string | null
  stopReason: string | null
  /** The model said that it has finished. */
  ended: boolean
}

/**
 * A field of the wrong type counts as absent and doesn't fail the event: {"type":5} parses, and
 * takeEvent passes over it.
 */
const text = z.string().optional().catch(undefined)
const usage = z.record(z.string(), z.unknown()).optional().catch(undefined)
const block = z.object({ type: text, text, thinking: text, stop_reason: text }).optional().catch(undefined)
const eventSchema = z.object({
  type: text,
  message: z.object({ model: text, usage }).optional().catch(undefined),
  usage,
  delta: block,
  content_block: block,
})

/** Takes one event into the answer and tells which text or thinking it has brought. */
export function takeEvent(answer: LightChatAnswer, data: string): { text?: string; thinking?: string } {
  const event = parseEvent(data)
  switch (event.type) {
    case 'error':
      throw new Degradation('upstream-error')
    case 'message_start':
      // Later counts replace those of the same name and leave the others: {a: 5, b: 1} and then
      // {b: 9} give {a: 5, b: 9}.
      answer.usage = { ...answer.usage, ...event.message?.usage }
      answer.model = event.message?.model || answer.model
      return {}
    case 'message_delta':
      answer.usage = { ...answer.usage, ...event.usage }
      answer.stopReason = event.delta?.stop_reason ?? answer.stopReason
      return {}
    case 'message_stop':
      answer.ended = true
      return {}
    case 'content_block_start':
    case 'content_block_delta':
      return takeContents(answer, event.delta ?? event.content_block)
    default:
      return {}
  }
}

/** Why an answer whose stream has ended is not a complete one; null when it is. */
export function findShortcoming({ ended, stopReason, text }: LightChatAnswer): string | null {
  // The order decides the reason: an answer cut at max_tokens before any visible text is
  // "max-tokens", not "empty-response".
  if (!ended) return 'incomplete-stream'
  if (stopReason === 'max_tokens') return 'max-tokens'
  if (stopReason === 'model_context_window_exceeded') return 'context-limit'
  if (stopReason !== null && stopReason !== 'end_turn' && stopReason !== 'stop_sequence') {
    return 'incomplete-response'
  }
  return text.trim() === '' ? 'empty-response' : null
}

function takeContents(answer: LightChatAnswer, piece: z.infer<typeof block>) {
  if (piece?.type === 'thinking' || piece?.type === 'thinking_delta') {
    // Thinking beyond the limit is dropped silently: with 99,990 characters held, a piece of 25
    // adds 10, and later ones add nothing.
    const thinking = (piece.thinking ?? '').slice(0, MAX_TEXT - answer.reasoningContent.length)
    answer.reasoningContent += thinking
    return { thinking }
  }
  if (piece?.type === 'text' || piece?.type === 'text_delta') {
    const text = piece.text ?? ''
    // Checked before appending, so the text held stays equal to what earlier events reported.
    if (answer.text.length + text.length > MAX_TEXT) throw new Degradation('output-limit')
    answer.text += text
    return { text }
  }
  return {}
}

function parseEvent(data: string): z.infer<typeof eventSchema> {
  try {
    return eventSchema.parse(JSON.parse(data))
  } catch {
    throw new Degradation('invalid-response')
  }
}
