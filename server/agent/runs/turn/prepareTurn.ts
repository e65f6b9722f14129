import { cp, mkdir, open, readdir, readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { prependInjectedPromptContext } from '../../../../contracts/conversation/injectedPromptContext.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { pathExists } from '../../../base/files/pathExists.ts'
import { isPlainName } from '../../../base/files/pathInside.ts'
import { isMultiUserMode } from '../../../base/installation/multiUserMode.ts'
import type { Models } from '../../../host/models/index.ts'
import type { Artifacts } from '../../../records/artifacts/index.ts'
import type { FailedTurn } from '../../../workspaces/sessions/index.ts'
import type { Live } from '../../live/index.ts'
import { isUntrustedExternalChannel } from '../../permissions/actors/untrustedChannel.ts'
import type { Permissions } from '../../permissions/index.ts'
import type { Rooms, WhenTold } from '../../rooms/index.ts'
import { appendMediaAttachmentPromptHint } from '../hooks/attachments.ts'
import type { ConversationRegistry } from '../request/conversationRegistry.ts'
import { isResumed, type RunRequest } from '../request/runRequest.ts'
import type { BuildClaudeOptions } from '../types.ts'
import { throwIfRunAborted } from './errors.ts'
import type { MemoryContext, OpenRun, Turn } from './openRun.ts'
import type { RunReports } from './runReports.ts'
import { prependUnheard, saysAgain, type UnheardWords } from './unheardWords.ts'

/** A look into the memory that is under way; only the memory looks inside. */
export type MemoryRetrieval = object

export interface PrepareNeeds {
  models: Pick<Models, 'assertNoRedirect'>
  permissions: Pick<Permissions, 'runPreflight'>
  memory: {
    /** Begins to look for what is remembered about the user's words. */
    startOpenVikingPromptRetrieval(request: {
      normalized: RunRequest
      areOthersWords: boolean
      conversationId: string
      projectName: string | null
      signal: AbortSignal
    }): MemoryRetrieval
    /** The user's words with what was found in front. Never fails. */
    commitOpenVikingPromptContext(
      retrieval: MemoryRetrieval,
      options: { onWaitStart: () => void },
    ): Promise<MemoryContext>
  }
}

export interface PreparedTurn {
  turn: Turn
  /** What the user said, with what is remembered about it. */
  words(): Promise<string>
}

const FOLDER_UNREADABLE = '工作空间的文件夹无法读取，它可能已被移动或删除。'

/** Finds out whether a run may begin and what it works with. */
export type PrepareTurn = (run: OpenRun) => Promise<PreparedTurn>

export function createPrepareTurn(
  needs: PrepareNeeds,
  parts: { buildClaudeOptions: BuildClaudeOptions; reports: RunReports },
): PrepareTurn {
  const { reports } = parts

  async function checkAhead({ request, runtime30 }: OpenRun): Promise<void> {
    const workspacePath = request.cwd || request.projectPath
    const preflight = await needs.permissions.runPreflight({ ...request, workspacePath, engine: 'claude' })
    runtime30.preflight = preflight
    const { nextAction, blockedCapabilities, systemChecks } = preflight
    // Which runtimes a run needs is guessed from its words: without one, only the commands that call it are refused.
    if (nextAction !== 'abort') return
    const blocked = [
      ...systemChecks.flatMap(({ status }) => (status === 'ok' ? [] : FOLDER_UNREADABLE)),
      ...blockedCapabilities.map(({ capability }) => capability),
    ]
    const message = `这次运行不能开始：${blocked.join('；') || '所需的权限被拒绝。'}`
    throw new AppError('PREFLIGHT_BLOCKED', message, { statusCode: 409, details: { nextAction } })
  }

  return async (run) => {
    const { request, conversationId, runtime30, meta } = run
    reports.emitPrepStatus(run, '正在准备')
    await checkAhead(run)
    reports.emitRuntimeStage(run, 'preflight')
    throwIfRunAborted(run)
    run.projectName ??= runtime30.preflight?.trustedActorContext.matchedProject?.name ?? null
    const retrieval = needs.memory.startOpenVikingPromptRetrieval({
      normalized: request,
      areOthersWords: request.isFromProgram === true || isUntrustedExternalChannel(request),
      conversationId,
      projectName: run.projectName,
      signal: run.handle.abortController.signal,
    })
    const built = await parts.buildClaudeOptions(request)
    const turn = Object.assign(run, { built })
    throwIfRunAborted(run)

    const addressChecked = needs.models.assertNoRedirect(built.options.env)
    // Whoever stops the run before the agent gets the words doesn't wait for it.
    addressChecked.catch(() => {})
    const { employeeContext: employee, employeeRequest, turnRef } = built
    Object.assign(meta, {
      employeeId: employee?.employeeId ?? null,
      employeeName: employee?.name ?? null,
      employeeInjectedBy: employeeRequest.injectedBy,
      employeeDirectiveVersion: employee?.directiveVersion ?? null,
      requestedEmployeeId: employeeRequest.requested,
    })
    turnRef.projectName ??= run.projectName
    return {
      turn,
      async words() {
        const onWaitStart = () => reports.emitPrepStatus(run, '正在查找相关记忆')
        run.memoryContext = await needs.memory.commitOpenVikingPromptContext(retrieval, { onWaitStart })
        reports.emitRuntimeStage(run, 'memory_ready')
        await addressChecked
        return run.memoryContext.prompt
      },
    }
  }
}

export interface RoomCatchupNeeds {
  rooms: Pick<Rooms, 'prependEmployeeRoomCatchup' | 'prependMivoWorkResultCatchup'>
}

export interface RunPromptNeeds extends RoomCatchupNeeds {
  artifacts: Pick<Artifacts, 'guideGatedArtifacts'>
  assistant: {
    /**
     * The prompt with what the user wants the assistant to keep to, as far as the conversation hasn't been told. Only
     * what has reached the model counts as told. Never fails.
     */
    prepareOzaStandingTurn(
      prompt: string,
      turn: { eligible: boolean; conversationId: string; ownerUserId: string },
      marks: { getMark(id: string): object | null; setMark(id: string, mark: object): void },
    ): Promise<{ prompt: string; onPromptDelivered(aliases: Iterable<string>): boolean }>
  }
}

type Parts = Pick<ConversationRegistry, 'getStandingContextMark' | 'setStandingContextMark'> &
  Pick<UnheardWords, 'noteHeard'>

/** The user's words with what happened in the conversation's room since its participants last looked, each told once. */
export function prependRoomCatchups(
  needs: RoomCatchupNeeds,
  run: OpenRun,
  prompt: string,
  whenTold: WhenTold,
): string {
  const { request, projectName, userId, built } = run
  // Whoever writes from outside would get it told.
  if (isUntrustedExternalChannel(request)) return prompt
  const room = { projectName, userId, conversationId: idOf(run) }
  const employeeId = built?.employeeContext?.employeeId
  const told = needs.rooms.prependEmployeeRoomCatchup(prompt, { ...room, employeeId }, whenTold)
  return needs.rooms.prependMivoWorkResultCatchup(told, { ...room, isMivo: isAssistants(run) }, whenTold)
}

/** What rooms have found for the user's message. */
interface RoomFindings {
  /** What the user said, with what is remembered about it. */
  words: string
  guidance: string
  /** What the user has said before, and the agent never got. */
  unheard: readonly FailedTurn[]
}

/**
 * Here rooms look up what they add to the user's message, side by side, while the agent program starts: nothing but the
 * prompt waits for them. Whoever is asked while the options are built holds up every start.
 */
export async function askRoomsBesideStart(
  needs: Pick<RunPromptNeeds, 'artifacts'>,
  { findUnheard }: Pick<UnheardWords, 'findUnheard'>,
  turn: Turn,
  lookUpWords: PreparedTurn['words'],
): Promise<RoomFindings> {
  const { built } = turn
  const [words, guidance, unheard] = await Promise.all([
    lookUpWords(),
    // Not with the tool, of which a process that lives on would never hear anything new.
    needs.artifacts.guideGatedArtifacts(built.workingDir, built.turnRef.artifactTriggerFacts),
    findUnheard(turn),
  ])
  return { words, guidance, unheard }
}

/** Whether the assistant itself speaks in the run: no employee works in its own workspace. */
const isAssistants = ({ runtime30 }: OpenRun) => runtime30.preflight?.trustedActorContext.actorType === 'mivo'

/** The agent program carries it out itself, but only where nothing stands before it. */
const TYPED_COMMAND = /^\/[\w:-]+(?:\s|$)/

/** What the agent gets as the user's message. */
export async function composePrompt(
  needs: RunPromptNeeds,
  { getStandingContextMark, setStandingContextMark, noteHeard }: Parts,
  run: Turn,
  { words, guidance, unheard }: RoomFindings,
): Promise<string> {
  const { request, userId: ownerUserId } = run
  const asked = appendMediaAttachmentPromptHint(words, request.images)
  if (TYPED_COMMAND.test(words)) {
    run.onPromptDelivered = () => noteHeard(run, unheard.filter(saysAgain(request.userMessage)))
    return asked
  }
  const notes: (() => unknown)[] = [() => noteHeard(run, unheard)]
  const inFull = prependUnheard(asked, request.userMessage, unheard)
  const told = prependRoomCatchups(needs, run, inFull, (note) => notes.push(note))
  const eligible = isAssistants(run) && !isUntrustedExternalChannel(request)
  const { prompt, onPromptDelivered } = await needs.assistant.prepareOzaStandingTurn(
    told,
    { eligible, ownerUserId, conversationId: idOf(run) },
    {
      // A conversation that begins anew remembers nothing.
      getMark: (id) => (isResumed(request) ? getStandingContextMark(id) : null),
      setMark: setStandingContextMark,
    },
  )
  run.onPromptDelivered = (aliases) => {
    onPromptDelivered(aliases)
    return Promise.all(notes.map((note) => note()))
  }
  return prependInjectedPromptContext(prompt, guidance)
}

const idOf = ({ sessionId, conversationId }: OpenRun) => sessionId ?? conversationId

export interface LostSessionNeeds {
  live: Pick<Live, 'sessionRuntimeRegistry'>
}

/**
 * Lets a turn begin anew when the agent has kept nothing of the session that it resumes, because it ended too early:
 * every attempt to go on there would fail. Only the end of the turn before tells.
 */
export type LeaveLostSession = (turn: Turn) => Promise<void>

export function createLeaveLostSession(
  env: Pick<Environment, 'log' | 'paths' | 'variables'>,
  needs: LostSessionNeeds,
): LeaveLostSession {
  return async (turn) => {
    const { request, userId, conversationId, built, sessionId } = turn
    if (!sessionId || !isResumed(request)) return
    if (await findAgentTranscript(env, userId, sessionId)) return
    if (await adoptUnattendedSession(env, userId, sessionId)) return
    if (needs.live.sessionRuntimeRegistry.peekLive(sessionId)) return
    env.log.warn('[AgentDiag] The session has no transcript and begins anew:', { conversationId, sessionId })
    delete built.options.resume
    Object.assign(request, { resumeMode: 'new', resume: false })
    turn.sessionId = null
  }
}

/**
 * The file in which the agent program keeps a session of this user; null when it has none. It writes the first words
 * a while after it has named the session.
 */
async function findAgentTranscript(
  { paths }: Pick<Environment, 'paths'>,
  userId: string,
  sessionId: string,
): Promise<string | null> {
  if (!isPlainName(sessionId)) return null
  paths.ensureUserClaudeHomeStructure(userId)
  const folder = paths.getUserClaudeProjectsDir(userId)
  for (const workspace of await readdir(folder)) {
    const path = join(folder, workspace, `${sessionId}.jsonl`)
    if (await holdsWords(path)) return path
  }
  return null
}

const BEFORE_FIRST_WORDS = 64 * 1024

/** It begins with entries about itself; ended right then, the program finds no conversation in it. */
async function holdsWords(path: string): Promise<boolean> {
  const file = await open(path).catch(() => null)
  if (!file) return false
  try {
    const { bytesRead, buffer } = await file.read(Buffer.alloc(BEFORE_FIRST_WORDS))
    const start = buffer.toString('utf8', 0, bytesRead)
    return bytesRead === BEFORE_FIRST_WORDS || /"type":"(?:user|assistant)"/.test(start)
  } finally {
    await file.close()
  }
}

/**
 * Lets a user go on in a session that the workspace has held by itself, in the home of nobody: the agent program only
 * knows what lies in the user's own. False when there is none.
 */
async function adoptUnattendedSession(
  env: Pick<Environment, 'paths' | 'variables'>,
  userId: string,
  sessionId: string,
): Promise<boolean> {
  if (userId === 'default' || isMultiUserMode(env.variables)) return false
  const path = await findAgentTranscript(env, 'default', sessionId)
  if (!path) return false
  const folder = join(env.paths.getUserClaudeProjectsDir(userId), basename(dirname(path)))
  await mkdir(folder, { recursive: true })
  // What its helpers and tools have said lies beside it.
  const beside = path.replace(/\.jsonl$/, '')
  if (await pathExists(beside)) await cp(beside, join(folder, sessionId), { recursive: true })
  // Last and as a whole: whoever finds it goes on with it.
  await writeFileAtomic(join(folder, basename(path)), await readFile(path), { mode: 0o600 })
  return true
}
