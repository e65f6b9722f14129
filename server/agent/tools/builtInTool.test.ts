/*
 * Calls a tool through a real MCP client and server joined in memory, so that the input schema and
 * the answer's form are tested together, then checks what a definition takes from the registry.
 */
import { createSdkMcpServer } from '@anthropic-ai/claude-agent-sdk'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { expect, it } from 'vitest'
import { z } from 'zod'
import { defineBuiltInTool, toolAnswer } from './builtInTool.ts'

it('runs as a tool of a server in this process', async () => {
  const commits = defineBuiltInTool('git', {
    name: 'get_recent_commits',
    description: 'Recent commits',
    inputSchema: { limit: z.number().int().min(1).optional() },
    handler: async ({ limit = 10 }) => toolAnswer({ ok: true, limit }),
  })
  const { instance } = createSdkMcpServer({ name: 'git', version: '1.0.0', tools: [commits] })
  const [here, there] = InMemoryTransport.createLinkedPair()
  const client = new Client({ name: 'test', version: '1.0.0' })
  // Both ends connect at once, because the client's connect waits for the server's reply to its
  // handshake.
  await Promise.all([instance.connect(here), client.connect(there)])
  try {
    expect(await client.callTool({ name: 'get_recent_commits', arguments: { limit: 3 } })).toMatchObject({
      content: [{ type: 'text', text: '{\n  "ok": true,\n  "limit": 3\n}' }],
      structuredContent: { ok: true, limit: 3 },
    })
    // Zero is below the schema's minimum of 1. The call still resolves, with an error result
    // instead of a rejection.
    expect(await client.callTool({ name: 'get_recent_commits', arguments: { limit: 0 } })).toMatchObject({
      isError: true,
    })
  } finally {
    await client.close()
  }
})

it('takes from the registry whether a tool is gated, and refuses one that is not listed', () => {
  // The definition says nothing about gating, so the differing flags below can come only from the
  // server and tool names.
  const definition = { description: '', inputSchema: {}, handler: async () => toolAnswer({}) }
  expect(defineBuiltInTool('mail', { ...definition, name: 'send_email' }).gated).toBe(true)
  expect(defineBuiltInTool('mail', { ...definition, name: 'draft_email' }).gated).toBe(false)
  // One letter short of a listed name is enough to throw, already at definition.
  expect(() => defineBuiltInTool('mail', { ...definition, name: 'send_mail' })).toThrow('send_mail')
})
