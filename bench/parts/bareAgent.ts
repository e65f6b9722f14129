import type { Options, Query, SDKUserMessage } from '@anthropic-ai/claude-agent-sdk'
import { type BareGit, createBareGit } from './bareGit.ts'

/** The agent SDK without anything around it. */
export interface BareAgent {
  /** What the server does before every turn, by hand: is there anything to protect? */
  lookForChanges(): Promise<void>
  /** Begins a conversation, and resolves with the first text. */
  converse(words: string): Promise<BareConversation>
}

export interface BareConversation {
  /** Says something more, and resolves with the first text of the reply. */
  say(words: string): Promise<void>
  /** Resolves when the reply is complete. */
  replied(): Promise<void>
  end(): void
}

/** How many tools each of the servers has that a turn about nothing special gets. */
const TOOL_SERVERS = { interaction: 1, workspace: 2, snapshot: 4 }

/** Programs that the agent starts, by the names under which it calls them. */
export type ToolPrograms = Record<string, { command: string; args: string[] }>

export async function createBareAgent(
  folder: string,
  home: string,
  modelUrl: string,
  programs: ToolPrograms = {},
): Promise<BareAgent> {
  const { createSdkMcpServer, query, tool } = await import('@anthropic-ai/claude-agent-sdk')
  const git: BareGit = await createBareGit(`${home}/bare-repository`, folder)

  /** The options that a turn of the server has; tool servers and callbacks serve one process each. */
  function options(): Options {
    const mcpServers = Object.entries(TOOL_SERVERS).map(([name, count]) => {
      const does = `Does something with the ${name}`
      const tools = Array.from({ length: count }, (_, index) =>
        tool(`${name}_${index}`, does, {}, async () => ({ content: [] })),
      )
      return [name, createSdkMcpServer({ name, version: '1.0.0', tools })]
    })
    return {
      cwd: folder,
      env: {
        PATH: process.env.PATH,
        HOME: home,
        ANTHROPIC_BASE_URL: modelUrl,
        ANTHROPIC_API_KEY: 'any',
        CLAUDE_CODE_ENABLE_TASKS: 'true',
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      },
      permissionMode: 'default',
      settingSources: ['project', 'local'],
      systemPrompt: {
        type: 'preset',
        preset: 'claude_code',
        append: 'You work in a workspace.\n'.repeat(40),
      },
      effort: 'medium',
      includePartialMessages: true,
      mcpServers: { ...Object.fromEntries(mcpServers), ...programs },
      hooks: { PreToolUse: [{ hooks: [async () => ({})] }] },
      canUseTool: async (_name, input) => ({ behavior: 'allow', updatedInput: input }),
    }
  }

  return {
    async lookForChanges() {
      await git.run('add', '-A')
      await git.run('diff', '--cached', '--quiet')
    },
    async converse(words) {
      const input = openInput()
      const conversation = follow(query({ prompt: input.messages, options: options() }), input)
      await conversation.say(words)
      return conversation
    },
  }
}

function follow(reply: Query, input: ReturnType<typeof openInput>): BareConversation {
  async function readUntil(isWanted: (message: { type: string; event?: { type: string } }) => boolean) {
    for (;;) {
      const { value, done } = await reply.next()
      if (done) throw new Error('The agent has ended')
      if (isWanted(value)) return
    }
  }
  return {
    async say(words) {
      input.push(words)
      await readUntil(({ event }) => event?.type === 'content_block_delta')
    },
    replied: () => readUntil(({ type }) => type === 'result'),
    end: () => input.end(),
  }
}

/** An input stream that stays open between two messages. */
function openInput() {
  let waiting = Promise.withResolvers<string | null>()
  async function* messages(): AsyncGenerator<SDKUserMessage> {
    for (;;) {
      const words = await waiting.promise
      if (words === null) return
      waiting = Promise.withResolvers()
      yield { type: 'user', message: { role: 'user', content: words }, parent_tool_use_id: null }
    }
  }
  return {
    messages: messages(),
    push: (words: string) => waiting.resolve(words),
    end: () => waiting.resolve(null),
  }
}
