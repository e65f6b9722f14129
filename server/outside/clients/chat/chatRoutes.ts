/*
 * Offers the workspace of a key as a chat model and answers chat completions, whole or as a stream
 * of events. A request is parsed and made into a prompt, converse runs the turn and keeps its task
 * record, and one of two answer functions writes the result. What is wrong with the request is
 * thrown before an answer is opened; later failures are reported through the open answer. The
 * handlers rely on request.client being set before they run.
 */
import { randomUUID } from 'node:crypto'
import type { FastifyPluginAsync, FastifyReply, FastifyRequest } from 'fastify'
import { z } from 'zod'
import { messageOf } from '../../../base/errors.ts'
import { errorAnswer } from '../../../base/http/errorAnswers.ts'
import { parseInput } from '../../../base/http/parseInput.ts'
import { type Client, type ClientAccess, MAX_CONCURRENT_TASKS, MODEL_PREFIX } from '../access.ts'
import { refusal } from '../errors.ts'
import {
  type FileStorage,
  MAX_FILE_REFS,
  MAX_FILE_SIZE_MB,
  MAX_TOTAL_ATTACHMENT_MB,
} from '../files/fileStorage.ts'
import type { ClientAnswer, RunClaudeCommand } from '../runClaudeCommand.ts'
import type { ClientTasks } from '../store/tasks.ts'
import { BUILTIN_TASK_TYPES } from '../tasks/taskTypes.ts'
import { getClientMetadata } from './metadata.ts'
import { answerPatiently, openEventStream } from './patientAnswer.ts'
import { composePrompt, extractFileIdsFromRequest, withFiles } from './prompt.ts'

interface Parts {
  access: ClientAccess
  files: Pick<FileStorage, 'requireFiles'>
  tasks: ClientTasks
  runClaudeCommand: RunClaudeCommand
}

/**
 * Loose objects let through fields that aren't listed. The nullish ones take null as well as
 * nothing, so a program may send its unset options.
 */
const chatRequest = z.looseObject({
  messages: z.array(z.looseObject({ role: z.string(), content: z.unknown().optional() })).min(1),
  stream: z.boolean().nullish(),
  stream_options: z.looseObject({ include_usage: z.boolean().nullish() }).nullish(),
  session_id: z.string().nullish(),
  metadata: z.looseObject({ session_id: z.string().nullish() }).nullish(),
  file_ids: z.unknown().optional(),
  attachments: z.unknown().optional(),
})

type ChatRequest = z.infer<typeof chatRequest>

interface Chat {
  prompt: string
  /** The conversation to go on with. */
  sessionId: string | null
}

type ConversedAnswer = ClientAnswer & { taskId: string }

const seconds = () => Math.floor(Date.now() / 1000)
/**
 * A workspace called "sales" becomes the model "workspace:sales". The creation time is simply the
 * moment of asking.
 */
const modelOf = ({ workspace }: Client) => ({
  id: MODEL_PREFIX + workspace.name,
  object: 'model',
  created: seconds(),
  owned_by: 'workspace',
})

/** A workspace as a chat model, in the words that other programs know from elsewhere. */
export function createChatRoutes({ access, files, tasks, runClaudeCommand }: Parts): FastifyPluginAsync {
  const capabilitiesOf = (client: Client) => ({
    workspace_id: client.workspace.name,
    supports: { chat: true, files: true, tasks: true, tools: false, sse: true },
    limits: {
      max_file_size_mb: MAX_FILE_SIZE_MB,
      max_file_refs: MAX_FILE_REFS,
      max_total_attachment_mb: MAX_TOTAL_ATTACHMENT_MB,
      max_concurrent_tasks: MAX_CONCURRENT_TASKS,
    },
    task_types: BUILTIN_TASK_TYPES,
    models: [modelOf(client).id],
    updated_at: new Date().toISOString(),
  })

  function readChat({ client }: FastifyRequest, body: ChatRequest): Chat {
    // An empty id counts as none, and the one at the top level wins over that in metadata.
    const sessionId = body.session_id || body.metadata?.session_id || null
    const prompt = composePrompt(body.messages, sessionId !== null)
    if (!prompt) throw refusal('missing_prompt')
    // Files are looked up in the client's own place, and before any task is recorded, so a refusal
    // here leaves no failed task behind.
    const attached = files.requireFiles(client.place, extractFileIdsFromRequest(body))
    return { sessionId, prompt: withFiles(prompt, attached) }
  }

  /** The turn behind a chat; its record outlives a program that has hung up. */
  async function converse(
    request: FastifyRequest,
    chat: Chat,
    signal: AbortSignal,
    onChunk?: (piece: string) => void,
  ): Promise<ConversedAnswer> {
    const { client } = request
    const taskId = `task_${randomUUID()}`
    // The source is set after the spread and so can't be overridden by the request's metadata. The
    // task's id serves as the client session id too.
    const metadata = { ...getClientMetadata(request), source: 'chat', client_session_id: taskId }
    // Recorded before the run starts, since the updates below need a task to act on.
    tasks.createClientTask({ ...client.place, taskId, stage: 'chat', metadata })
    try {
      const answer = await runClaudeCommand({
        ...client,
        ...chat,
        signal,
        clientSessionId: taskId,
        clientInstanceId: metadata.client_instance_id,
        // Stored as soon as it is known, so a turn that fails later still shows its conversation.
        onSession: (sessionId) => tasks.updateRunningTask(taskId, { sessionId }),
        ...(onChunk && { onChunk }),
      })
      tasks.updateRunningTask(taskId, { status: 'completed', sessionId: answer.sessionId })
      return { ...answer, taskId }
    } catch (error) {
      // The signal decides, not the error: whatever is thrown after the program has hung up counts
      // as cancelled.
      const status = signal.aborted ? 'cancelled' : 'failed'
      tasks.updateRunningTask(taskId, { status, failureReason: messageOf(error) })
      // Thrown on after it is recorded, because only the caller knows how to tell the program in
      // the form already begun.
      throw error
    }
  }

  async function answerWhole(request: FastifyRequest, reply: FastifyReply, chat: Chat): Promise<void> {
    const answering = answerPatiently(reply)
    try {
      const answer = await converse(request, chat, hangUpOf(reply))
      answering.end({
        id: `chatcmpl-${randomUUID()}`,
        object: 'chat.completion',
        created: seconds(),
        model: modelOf(request.client).id,
        choices: [
          {
            index: 0,
            message: { role: 'assistant', content: answer.text, refusal: null },
            logprobs: null,
            finish_reason: 'stop',
          },
        ],
        usage: usageOf(answer),
        metadata: metadataOf(answer),
      })
    } catch (error) {
      // The answer was opened before the turn began, so the error goes through it rather than up
      // to the route.
      answering.fail(error)
    }
  }

  async function answerInPieces(
    request: FastifyRequest,
    reply: FastifyReply,
    chat: Chat,
    withUsage: boolean,
  ): Promise<void> {
    const stream = openEventStream(reply)
    // Every chunk of an answer carries the same id. If usage was asked for, it is null in each
    // chunk until the last one replaces it.
    const common = {
      id: `chatcmpl-${randomUUID()}`,
      object: 'chat.completion.chunk',
      model: modelOf(request.client).id,
      ...(withUsage && { usage: null }),
    }
    // The extra fields are spread last so that the real usage overwrites that null.
    const send = (choices: object[], more: object = {}) =>
      stream.send({ ...common, created: seconds(), choices, ...more })
    const choice = (delta: object, finish_reason: 'stop' | null = null, more = {}) =>
      send([{ index: 0, delta, logprobs: null, finish_reason }], more)
    // The role is sent once, before the turn starts; the chunks after it carry content only.
    choice({ role: 'assistant', content: '' })
    try {
      const answer = await converse(request, chat, hangUpOf(reply), (content) => choice({ content }))
      // The order matters to readers of the stream: the finish reason, then usage with no choices
      // if it was asked for, then the end mark.
      choice({}, 'stop', { metadata: metadataOf(answer) })
      if (withUsage) send([], { usage: usageOf(answer) })
      stream.end('data: [DONE]\n\n')
    } catch (error) {
      // The stream is already open, so the failure travels as an event of its own, and the end
      // mark is left out.
      stream.send(errorAnswer('client', error).body)
      stream.end()
    }
  }

  return async (app) => {
    // Only completions ask for this scope; capabilities and models are open to any authenticated
    // key.
    const chat = access.requireScope('chat')
    app.get('/capabilities', async ({ client }) => capabilitiesOf(client))
    app.get('/workspaces/:workspaceId/capabilities', async ({ client }) => capabilitiesOf(client))
    app.get('/models', async ({ client }) => ({ object: 'list', data: [modelOf(client)] }))
    app.get<{ Params: { id: string } }>('/models/:id', async ({ client, params }) => {
      const model = modelOf(client)
      if (params.id !== model.id) throw refusal('model_not_found')
      return model
    })

    app.post('/chat/completions', chat, async (request, reply) => {
      const body = parseInput(chatRequest, request.body)
      // The work is done by then, or half of it.
      reply.header('x-should-retry', 'false')
      // Has to come before either answer function, so that a missing prompt or file is still
      // refused as an ordinary error.
      const read = readChat(request, body)
      // Null or a missing value means a whole answer.
      if (!body.stream) await answerWhole(request, reply, read)
      else await answerInPieces(request, reply, read, body.stream_options?.include_usage === true)
      // Tells Fastify that the reply was written here and that there is no value to send.
      return reply
    })
  }
}

/** A program that hangs up doesn't want the answer any more. */
function hangUpOf({ raw }: FastifyReply): AbortSignal {
  const controller = new AbortController()
  // "close" also comes after an answer that was fully written, so the turn is aborted only if
  // writing hadn't finished.
  raw.once('close', () => raw.writableFinished || controller.abort())
  return controller.signal
}

/**
 * Refused operations appear only when there are some, so their absence means none.
 */
const metadataOf = ({ taskId, sessionId, refusedOperations }: ConversedAnswer) => ({
  task_id: taskId,
  session_id: sessionId,
  ...(refusedOperations.length > 0 && { refused_operations: refusedOperations }),
})

/**
 * With 120 tokens in and 30 out, the total is 150.
 */
const usageOf = ({ usage: { inputTokens, outputTokens } }: ClientAnswer) => ({
  prompt_tokens: inputTokens,
  completion_tokens: outputTokens,
  total_tokens: inputTokens + outputTokens,
})
