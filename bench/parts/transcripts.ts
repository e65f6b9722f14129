/*
 * Builds a transcript of about a requested size by repeating one scripted turn. `writeTranscript`
 * measures a single turn, works out how many are needed, writes them in large blocks and finally
 * dates the file. `linesOfTurn` makes each turn from local helpers that share a clock and the id
 * of the latest message, so they must be called in the order in which the entries are to stand.
 */
import { closeSync, mkdirSync, openSync, utimesSync, writeSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { createAppPaths } from '../../server/base/appPaths.ts'
import { agentFolderName } from '../../server/workspaces/sessions/transcriptFolders.ts'
import type { RunningServer } from '../../test/kit/startServer.ts'

const MINUTE_MS = 60_000
const LINE = 'The harvest of the northern fields came in late, and half of it was sold "as it stood".\n'
/**
 * Serialized three times in a turn: in the tool's answer, in `toolUseResult` and in the repeated
 * request. It makes up most of a turn's size.
 */
const FILE_TEXT = LINE.repeat(70)
const REPLY = LINE.repeat(8)

/** Writes the sessions of a workspace's first user where the agent program would, and answers the file. */
export function writeTranscript(
  server: RunningServer,
  folder: string,
  session: { id: string; bytes: number; endedAt: number },
): string {
  const projects = createAppPaths(server.variables).getUserClaudeProjectsDir('1')
  const path = join(projects, agentFolderName(folder), `${session.id}.jsonl`)
  mkdirSync(dirname(path), { recursive: true })
  const file = openSync(path, 'w')
  // One turn stands for all: ids and ISO times have a fixed width, so a start of 0 gives the same
  // length as a real one. Rounding up makes the file at least `bytes` long; 0 bytes give no turns
  // and an empty file.
  const turns = Math.ceil(session.bytes / linesOfTurn(folder, session.id, 0).length)
  // The inner loop advances `turn`. Blocks of about a million characters keep a large transcript
  // from being held in memory whole.
  for (let turn = 0; turn < turns; ) {
    let block = ''
    for (; block.length < 1_000_000 && turn < turns; turn++) {
      // Turns start a minute apart and the last one a minute before `endedAt`: three turns start
      // 3, 2 and 1 minutes before it.
      block += linesOfTurn(folder, session.id, session.endedAt - (turns - turn) * MINUTE_MS)
    }
    writeSync(file, block)
  }
  closeSync(file)
  // Comes after the writing, which would set the modification time anew. `utimesSync` takes
  // seconds, hence the division.
  utimesSync(path, session.endedAt / 1000, session.endedAt / 1000)
  return path
}

/**
 * A question for which the agent has read a file, with everything that the agent program notes about it: what it
 * sends to the model stands there once more, and so does what its tools have answered.
 */
function linesOfTurn(cwd: string, sessionId: string, startedAt: number): string {
  // Starts at null in each turn, so messages are chained within a turn but not across turns.
  let parentUuid: string | null = null
  let seconds = 0
  // Each call moves the clock on by a second. A turn makes seven calls, so it ends well before the
  // next one starts.
  const timestamp = () => new Date(startedAt + 1000 * seconds++).toISOString()
  const about = (more: object = {}) => {
    const rest = { userType: 'external', entrypoint: 'sdk-ts', cwd, sessionId, version: '2.1.300' }
    return { uuid: crypto.randomUUID(), timestamp: timestamp(), ...more, ...rest, gitBranch: 'HEAD' }
  }
  const user = (content: unknown, more?: object) => {
    const start = { parentUuid, isSidechain: false, promptId: crypto.randomUUID() }
    const entry = { ...start, type: 'user', message: { role: 'user', content }, ...about(more) }
    parentUuid = entry.uuid
    return entry
  }
  const assistant = (block: object) => {
    const message = { id: 'msg_01', type: 'message', role: 'assistant', model: 'scripted', content: [block] }
    const usage = { input_tokens: 14332, cache_read_input_tokens: 0, output_tokens: 50 }
    const start = { parentUuid, isSidechain: false, message: { ...message, stop_reason: null, usage } }
    const entry = { ...start, requestRef: crypto.randomUUID(), type: 'assistant', ...about() }
    parentUuid = entry.uuid
    return entry
  }
  const sent = (content: unknown) => ({
    type: 'api-request-blob',
    sessionId,
    hash: crypto.randomUUID(),
    message: { role: 'user', content },
  })
  const request = () => ({ type: 'api-request', sessionId, id: crypto.randomUUID(), timestamp: timestamp() })

  const words = [{ type: 'text', text: 'How was the harvest of the northern fields this year?' }]
  const filePath = join(cwd, 'harvest.txt')
  const call = { type: 'tool_use', id: 'toolu_01', name: 'Read', input: { file_path: filePath } }
  const answer = [{ tool_use_id: 'toolu_01', type: 'tool_result', content: FILE_TEXT }]
  // `numLines` has to match the number of repeats in `FILE_TEXT`.
  const toolUseResult = { type: 'text', file: { filePath, content: FILE_TEXT, numLines: 70, startLine: 1 } }
  const entries = [
    { type: 'queue-operation', operation: 'enqueue', timestamp: timestamp(), sessionId },
    user(words, { promptSource: 'sdk' }),
    sent(words),
    request(),
    assistant(call),
    user(answer, { toolUseResult }),
    sent([call]),
    sent(answer),
    request(),
    assistant({ type: 'text', text: REPLY }),
    { type: 'last-prompt', lastPrompt: words[0]!.text, sessionId },
  ]
  // Line breaks inside the texts are escaped, so each entry keeps to one line; the closing break
  // lets turns be joined directly.
  return entries.map((entry) => `${JSON.stringify(entry)}\n`).join('')
}
