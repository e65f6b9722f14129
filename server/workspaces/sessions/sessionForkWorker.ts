/*
 * Forks one session inside a worker thread and posts a single answer back; a failed fork becomes
 * an answer with its error text, not an uncaught one.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { forkSession } from '@anthropic-ai/claude-agent-sdk'
import { messageOf } from '../../base/errors.ts'
import type { ForkAnswer, ForkInput } from './sessionFork.ts'

const { sessionId, upToMessageId, title } = workerData as ForkInput

let answer: ForkAnswer
try {
  answer = { ok: true, sessionId: (await forkSession(sessionId, { upToMessageId, title })).sessionId }
} catch (error) {
  answer = { ok: false, error: messageOf(error) }
}
parentPort?.postMessage(answer)
