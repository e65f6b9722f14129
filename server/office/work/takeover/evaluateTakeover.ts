/*
 * Decides whether the job named by an answer's marker may be taken over in a room and, if not,
 * which sentence is said instead. Follow, revise and handoff are checked against the room's
 * snapshot, and the first obstacle found becomes the note. Resume depends on the running takeover
 * alone; no marker, or a delegate, is refused without words.
 */
import type { RoomTakeover } from '../../../agent/rooms/index.ts'
import type { RoomWorkSnapshot } from '../service/index.ts'
import type { TakeoverMarkerKind } from './takeoverMarker.ts'

export interface TakeoverVerdict {
  ok: boolean
  /** What the assistant says in place of taking the job over; null when it just goes on talking. */
  note: string | null
}

const FULL = '在跟的工作已经满了，等有工作结束再来。'

export function evaluateTakeover(request: {
  kind: TakeoverMarkerKind | null
  snapshot: RoomWorkSnapshot | null | undefined
  activeTakeover: Pick<RoomTakeover, 'state'> | null | undefined
}): TakeoverVerdict {
  const { kind, snapshot, activeTakeover } = request
  if (kind === null || kind === 'delegate') return { ok: false, note: null }
  if (kind === 'resume') return { ok: activeTakeover?.state === 'awaiting_user', note: null }
  const note = findObstacle(kind, snapshot, activeTakeover)
  return { ok: note === null, note }
}

function findObstacle(
  kind: 'follow' | 'revise' | 'handoff',
  snapshot: RoomWorkSnapshot | null | undefined,
  activeTakeover: object | null | undefined,
): string | null {
  if (!snapshot?.available) return '这里暂时接不了这件事，可以到 Oza 那里说。'
  if (!snapshot.hostingAvailable) return '委托工作只在云端工作台运行，这里接不了。'
  if (activeTakeover) return '我还在办这个会话里的上一件事，办完再说这件。'

  const { isMivoRoom, manualPreset, activeWorksFull, boundWork, recentFinishedWork } = snapshot
  // Revise returns before the manual preset and the full list are looked at: with `manualPreset`
  // true and a recently finished work it is still accepted, where a follow would be refused.
  if (kind === 'revise') {
    return boundWork || recentFinishedWork ? null : '这个会话没有在跟、或刚交付还能改的工作。'
  }
  if (kind === 'handoff') {
    if (isMivoRoom) return '要交给别的空间，请在专业空间的会话里说。'
    if (manualPreset) return '当前履职档位是“手动”：你不在场时没人审批，交不出去。'
    return activeWorksFull ? FULL : null
  }
  if (isMivoRoom) return '这是 Oza 自己的会话，不用跟进；要交代工作直接说就好。'
  if (boundWork)
    return `这个会话已经有一件在跟的工作：「${boundWork.title}」，现在${boundWork.displayLabel}。`
  if (manualPreset) return '当前履职档位是“手动”：你不在场时没人审批，Oza 接不了跟进。'
  return activeWorksFull ? FULL : null
}
