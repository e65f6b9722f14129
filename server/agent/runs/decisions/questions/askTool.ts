/*
 * Defines the tool with which an agent asks its user: a schema for the questions, and a handler
 * that gives them to the bridge and wraps what comes back as the tool's result. The tool can exist
 * before a turn has bound its ask function, because the handler looks it up at each call.
 */
import { z } from 'zod'
import type { SdkMcpToolDefinition } from '../../../live/agentSdk.ts'
import type { AskAnswer, SessionBridges } from '../../../live/index.ts'
import { toolAnswer } from '../../../tools/builtInTool.ts'
import { ASK_TOOL } from './interactiveTools.ts'

const option = z.object({
  label: z.string(),
  value: z.string().optional().describe('What you get back; the label without it'),
  description: z.string().optional().describe('What choosing it means'),
  recommended: z.boolean().optional(),
})

const inputSchema = {
  questions: z
    .array(
      z.object({
        question: z.string().min(1),
        header: z.string().optional().describe('A word or two, different for each question'),
        options: z.array(option).min(1),
        multiSelect: z.boolean().optional(),
        allowOther: z.boolean().optional().describe('Lets the user answer in words of their own'),
      }),
    )
    .min(1),
}

/** The only tool of the interaction server. It asks through whichever turn runs when it is called. */
export function createAskTool(
  bridge: SessionBridges['interaction'],
): SdkMcpToolDefinition<typeof inputSchema> {
  return {
    name: ASK_TOOL,
    description:
      'Asks the user and waits for the answer. For decisions that only the user can make; put questions that belong together into one call.',
    inputSchema,
    // Questions don't change anything, so that several calls may wait side by side.
    annotations: { readOnlyHint: true },
    async handler({ questions }) {
      // With no ask bound, or one that yields nothing, the agent still gets a regular answer that
      // tells it to go on. An ask that rejects is not caught here.
      const { answer, instruction } = (await bridge.ask?.({ questions })) ?? NOBODY_THERE
      // The instruction is left out when empty, and stands last so that no field of the answer
      // replaces it.
      return toolAnswer({ ...answer, ...(instruction && { instruction }) })
    },
  }
}

const NOBODY_THERE: AskAnswer = {
  answer: { declined: true, reason: 'request_unavailable' },
  instruction: '现在没有人能回答问题，请基于现有信息做合理假设后继续。',
}
