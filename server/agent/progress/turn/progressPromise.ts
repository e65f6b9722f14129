import { AWAY_HINT_MS, awayHintCopy, longByHistory } from '../../../../contracts/conversation/awayHint.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { isUnderDesktopShell } from '../../../base/installation/desktopShell.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import type { ProgressSession } from '../sessions/progressSession.ts'
import type { ProgressEventType } from '../state/progressEvent.ts'

export interface ProgressPromiseNeeds {
  companion: {
    /** How the user can be told away from the screen: "body", "mail" or "none". */
    reachOf(userId: string): string | null
  }
  sessions: Pick<Sessions, 'getSessionMetadata'>
}

/**
 * Watches an interactive turn that takes long, and promises its user once that the page may be closed and
 * that they will be told. Null for every other turn.
 */
export type AttachProgressPromise = (
  session: ProgressSession,
  turn: { trigger: string | null; startedAt: number },
) => { onEvent(type: ProgressEventType): void; stop(): void } | null

const PROMISE_TRIGGER = 'interactive'
const REACH_RECHECK_MS = 30_000
const REASONS_TO_LOOK: readonly ProgressEventType[] = ['runtime', 'wait.end', 'block.end']
const REASONS_TO_STOP: readonly ProgressEventType[] = ['run.end', 'run.promise']

export function createAttachProgressPromise(
  env: Environment,
  needs: ProgressPromiseNeeds,
  aliasesOf: (id: string) => string[],
  now: () => number,
): AttachProgressPromise {
  /** Results of a conversation with the companion reach its user there anyway. */
  async function isCompanion({ conversationId, owner }: ProgressSession): Promise<boolean> {
    const { projectName, userId } = owner
    if (projectName === null) return false
    try {
      for (const id of [conversationId, ...aliasesOf(conversationId)]) {
        const metadata = await needs.sessions.getSessionMetadata(projectName, id, userId)
        if (metadata?.origin?.kind === 'companion') return true
      }
      return false
    } catch {
      return false
    }
  }

  return (session, { trigger, startedAt }) => {
    if (trigger !== PROMISE_TRIGGER) return null
    let stopped = false
    let isLooking = false
    let reachAskedAt = Number.NEGATIVE_INFINITY

    async function look(): Promise<void> {
      const { state, owner } = session
      if (session.disposed || state.promise || state.endedAt !== null) return stop()
      const isLong = longByHistory(state.runtime.typical) || now() - startedAt >= AWAY_HINT_MS
      if (!isLong || session.snapshot().waits.length > 0 || state.blocks.length > 0) return
      if (now() - reachAskedAt < REACH_RECHECK_MS) return
      reachAskedAt = now()
      const reach = needs.companion.reachOf(owner.userId)
      if (!reach || reach === 'none') return
      const isTheirs = !(await isCompanion(session))
      if (stopped) return
      stop()
      // Closing the desktop application ends its server, and the turn with it.
      const desktop = isUnderDesktopShell(env.variables)
      if (isTheirs)
        session.dispatch('run.promise', { reach, copy: awayHintCopy({ reach, desktop }), desktop })
    }

    /** After the event that gave the reason, never within it. */
    function lookSoon(): void {
      if (stopped || isLooking) return
      isLooking = true
      setImmediate(() => {
        void (stopped ? Promise.resolve() : look())
          .catch((error) => env.log.warn('[TaskProgress] promise evaluation failed', messageOf(error)))
          .finally(() => {
            isLooking = false
          })
      })
    }

    const timer = setTimeout(lookSoon, Math.max(0, startedAt + AWAY_HINT_MS - now()))
    timer.unref()
    function stop(): void {
      stopped = true
      clearTimeout(timer)
    }

    return {
      onEvent(type) {
        if (REASONS_TO_STOP.includes(type)) stop()
        else if (REASONS_TO_LOOK.includes(type)) lookSoon()
      },
      stop,
    }
  }
}
