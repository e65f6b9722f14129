import { rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { parseJson, recordOf, stringOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { UserId } from '../../base/installation/userId.ts'
import { readJsonlLines } from '../../base/transcript/readJsonlLines.ts'
import type { Artifacts } from '../../records/artifacts/index.ts'
import type { Deliveries } from '../../records/deliveries/index.ts'
import { type AssistantSessionsNeeds, currentSessionId } from './assistantSessions.ts'
import { forkError } from './errors.ts'
import { findCommonPart } from './failedTurns.ts'
import type { SessionHistory } from './sessionHistory.ts'
import { isBound } from './sessionIdentity.ts'
import type { SessionMetadataStore } from './sessionMetadata.ts'
import type { SessionTranscripts } from './sessionTranscripts.ts'

const FORK_TIMEOUT_MS = 30_000

export interface ForkInput {
  sessionId: string
  /** The last message that the branch has in common with the session. */
  upToMessageId: string
  title: string
}

export type ForkAnswer = { ok: true; sessionId: string } | { ok: false; error: string }

type ForkSessionTranscript = (
  input: ForkInput & { transcriptFile: string },
  options?: { timeoutMs?: number },
) => Promise<{ sessionId: string }>

/**
 * Lets the agent SDK branch a transcript. It finds transcripts only through a variable of its process: a
 * thread has variables of its own, so that other requests never see the folder of this one.
 */
export function createForkSessionTranscript(
  env: Environment,
  workerFile = new URL('./sessionForkWorker.ts', import.meta.url),
): ForkSessionTranscript {
  return async (
    { transcriptFile, sessionId, upToMessageId, title },
    { timeoutMs = FORK_TIMEOUT_MS } = {},
  ) => {
    const worker = new Worker(workerFile, {
      workerData: { sessionId, upToMessageId, title } satisfies ForkInput,
      env: { ...env.variables, CLAUDE_CONFIG_DIR: configDirOfTranscript(transcriptFile) },
    })
    const forget = env.closing.add('the branching of a session', async () => void (await worker.terminate()))
    let timer: NodeJS.Timeout | undefined
    try {
      const answer = await new Promise<ForkAnswer>((resolve, reject) => {
        const fail = (message: string, cause?: unknown) =>
          reject(forkError('SESSION_FORK_FAILED', message, cause))
        timer = setTimeout(() => {
          fail(`会话分支超过 ${Math.round(timeoutMs / 1000)} 秒，已中止`)
        }, timeoutMs).unref()
        let given: ForkAnswer | undefined
        worker.once('message', (message) => {
          given = message
        })
        worker.once('error', (error) => fail(messageOf(error) || '会话分支失败', error))
        // A thread that is ended while it closes a transcript leaves it open for good.
        worker.once('exit', (code) => (given ? resolve(given) : fail(`会话分支进程提前退出（${code}）`)))
      })
      if (answer.ok) return { sessionId: answer.sessionId }
      const isMissing = /^Message .+ not found in session/s.test(answer.error)
      throw forkError(
        isMissing ? 'SESSION_FORK_POINT_NOT_FOUND' : 'SESSION_FORK_FAILED',
        answer.error || '会话分支失败',
      )
    } finally {
      clearTimeout(timer)
      forget()
      await worker.terminate()
    }
  }
}

/** The agent's configuration folder: transcripts lie two folders below it. */
function configDirOfTranscript(transcriptFile: string): string {
  return dirname(dirname(dirname(transcriptFile)))
}

interface Parts
  extends Pick<SessionMetadataStore, 'getSessionMetadata' | 'updateSessionMetadata'>,
    Pick<SessionHistory, 'getSessionMessages'>,
    Pick<SessionTranscripts, 'getSessionTranscriptFiles'> {
  forkSessionTranscript: ForkSessionTranscript
}

export interface BranchingNeeds extends AssistantSessionsNeeds {
  artifacts: Pick<Artifacts, 'branchSessionArtifacts' | 'forgetSessionArtifacts'>
  deliveries: Pick<Deliveries, 'branchSessionDeliveries'>
}

export interface Branching {
  /** A new session that has everything up to a message in common with this one, and goes its own way. */
  forkProjectSession(
    projectName: string,
    sessionId: string,
    branch: { upToMessageId: string; title: string },
    userId?: UserId,
  ): Promise<{ sessionId: string }>
}

export function createBranching(needs: BranchingNeeds, parts: Parts): Branching {
  return {
    async forkProjectSession(projectName, givenId, { upToMessageId, title }, userId) {
      const sessionId = currentSessionId(needs, projectName, givenId)
      const files = await parts.getSessionTranscriptFiles(projectName, sessionId, userId)
      const transcriptFile = files.find((file) => basename(file) === `${sessionId}.jsonl`)
      if (!transcriptFile) throw forkError('SESSION_FORK_SOURCE_NOT_FOUND', 'Session transcript not found')

      const source = await parts.getSessionMetadata(projectName, sessionId, userId)
      const { failedTurns = [] } = source ?? {}
      const history =
        failedTurns.length > 0 ? await parts.getSessionMessages(projectName, sessionId, userId) : []
      const common = findCommonPart(history, failedTurns, upToMessageId)
      const { lastStoredId } = common
      const cut = { transcriptFile, sessionId, upToMessageId: lastStoredId, title }
      const branch = await parts.forkSessionTranscript(cut)
      // The last message of a branch is as old as the branch. What stood behind it comes later, and is told there anew.
      const now = new Date().toISOString()
      const untold = { isUnheard: true, startedAt: now, completedAt: now }
      const stoppedTurns = [
        ...common.stoppedBefore,
        ...common.stoppedBehind.map((turn) => ({ ...turn, ...untold })),
      ]
      // What a run has changed and delivered is told after its last word, perhaps when the next one has begun.
      const before = await findNextReplyTime(transcriptFile, lastStoredId)
      const runChangeSummaries = (source?.runChangeSummaries ?? [])
        .filter(({ createdAt }) => before === null || createdAt < before)
        .map((summary) => ({ ...summary, sessionId: branch.sessionId }))
      const branchFile = join(dirname(transcriptFile), `${branch.sessionId}.jsonl`)
      try {
        await needs.artifacts.branchSessionArtifacts(projectName, {
          from: sessionId,
          to: branch.sessionId,
          transcriptFile: branchFile,
        })
        await parts.updateSessionMetadata(
          projectName,
          branch.sessionId,
          {
            displayName: title,
            displayNameSource: 'fork',
            forkedFrom: { sessionId, messageUuid: upToMessageId },
            // Otherwise the branch's first message would bind it anew.
            ...(isBound(source) && {
              employeeId: source!.employeeId ?? null,
              employeeName: source!.employeeName ?? null,
            }),
            ...(source?.model && { model: source.model }),
            ...(runChangeSummaries.length > 0 && { runChangeSummaries }),
            ...(stoppedTurns.length > 0 && { failedTurns: stoppedTurns }),
          },
          userId,
        )
        needs.deliveries.branchSessionDeliveries(projectName, {
          from: sessionId,
          to: branch.sessionId,
          before,
        })
      } catch (error) {
        // It would stand in the list under the words of the first, beside the one that the next try makes.
        await rm(branchFile, { force: true })
        needs.artifacts.forgetSessionArtifacts(projectName, [branch.sessionId])
        throw error
      }
      return branch
    },
  }
}

/** When the agent has said something after a message; null when it hasn't. */
async function findNextReplyTime(transcriptFile: string, messageId: string): Promise<string | null> {
  let isFound = false
  for await (const lines of readJsonlLines(transcriptFile)) {
    for (const line of lines) {
      if (!isFound && !line.includes(messageId)) continue
      const { uuid, type, timestamp } = recordOf(parseJson(line))
      if (isFound && type === 'assistant') return stringOf(timestamp) || null
      isFound ||= uuid === messageId
    }
  }
  return null
}
