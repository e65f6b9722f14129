import type { StoreParts } from './runRows.ts'

export interface ScheduleState {
  task_id: string
  /** The last occurrence that was fired, caught up or recorded as missed: later ones are found from here. */
  last_fired_at: string | null
  next_fire_at: string | null
  updated_at: string
}

/** What isn't given stays; null clears a time. */
export interface ScheduleTimes {
  lastFiredAt?: string | null
  nextFireAt?: string | null
}

export interface ScheduleStates {
  getScheduleState(taskId: string): ScheduleState | undefined
  listScheduleStates(): ScheduleState[]
  upsertScheduleState(taskId: string, times: ScheduleTimes): boolean
  /** A routine that gets the id of a deleted one must not begin with its past. */
  deleteScheduleState(taskId: string): void
}

export function createScheduleStates({ prepare, now }: StoreParts): ScheduleStates {
  return {
    getScheduleState: (taskId) =>
      prepare<ScheduleState>('SELECT * FROM task_schedule_state WHERE task_id = ?').get(taskId),
    listScheduleStates: () => prepare<ScheduleState>('SELECT * FROM task_schedule_state').all(),

    upsertScheduleState(taskId, { lastFiredAt, nextFireAt }) {
      if (!taskId) return false
      const { changes } = prepare(`
        INSERT INTO task_schedule_state (task_id, last_fired_at, next_fire_at, updated_at)
        VALUES (@taskId, @lastFiredAt, @nextFireAt, @at)
        ON CONFLICT (task_id) DO UPDATE SET
          last_fired_at = CASE WHEN @setsLast THEN excluded.last_fired_at ELSE last_fired_at END,
          next_fire_at = CASE WHEN @setsNext THEN excluded.next_fire_at ELSE next_fire_at END,
          updated_at = excluded.updated_at
      `).run({
        taskId,
        at: now(),
        lastFiredAt: lastFiredAt ?? null,
        nextFireAt: nextFireAt ?? null,
        setsLast: lastFiredAt === undefined ? 0 : 1,
        setsNext: nextFireAt === undefined ? 0 : 1,
      })
      return changes > 0
    },

    deleteScheduleState(taskId) {
      prepare('DELETE FROM task_schedule_state WHERE task_id = ?').run(taskId)
    },
  }
}
