import type { ProgressProjection } from './projectProgress.ts'

/**
 * A turn that ended with its process has told nobody of its end. Without this it would be shown as working for
 * ever. Only for a turn that runs nowhere.
 */
export function showCutOff<Shown extends ProgressProjection>(turn: Shown): Shown {
  if (turn.endedAt !== null || turn.scope.currentRunId === null) return turn
  const block = { id: 'cut-off', source: 'recovery', toolUseId: null, stepId: null }
  return {
    ...turn,
    semantic: 'blocked',
    waits: [],
    blocks: [...turn.blocks, { ...block, line: '服务在处理这条消息时停止了' }],
    endedAt: turn.runtime.updatedAt ?? turn.startedAt,
  }
}
