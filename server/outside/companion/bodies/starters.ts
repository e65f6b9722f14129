import type { Now } from '../../../../contracts/body/now.ts'
import type { Starter } from '../say/routing.ts'
import type { CompanionStore } from '../store/index.ts'

export interface StartersNeeds {
  onboarding: {
    /** The first thing that a newcomer is shown how to do. */
    describeStarterTask(): Promise<{ taskId: string; label: string; opener: string } | null>
  }
}

const FIRST_DAYS_MS = 7 * 24 * 3_600_000
const MOST = 3

type Offered = Starter & { id: string }

const plain = (id: string, route: Starter['route'], text: string): Offered => ({
  id,
  route,
  text,
  command: text,
})

const FIXED = [
  plain('ask-help', 'answer', '你能帮我做哪些事？'),
  plain('task-recent', 'task', '看看我最近在忙的工作，列一张接下来要做的清单'),
  plain('note-desk', 'note', '回电脑提醒我看一眼今天的安排'),
]

export type Starters = ReturnType<typeof createStarters>

/** Examples of what can be said, for whoever has just paired their first phone. */
export function createStarters(
  { onboarding }: StartersNeeds,
  { prepare }: Pick<CompanionStore, 'prepare'>,
  now: () => number,
) {
  let own: Offered | null = null
  const list = () => [...(own ? [own] : []), ...FIXED].slice(0, MOST)

  function isInFirstDays(ownerUserId: string): boolean {
    const { first } = prepare<{ first: string | null }>(
      'SELECT min(created_at) AS first FROM tp_bodies WHERE owner_user_id = ?',
    ).get(ownerUserId)!
    return first !== null && now() - Date.parse(first) < FIRST_DAYS_MS
  }

  return {
    isInFirstDays,
    /** What a newcomer is shown first comes first; it is looked up before somebody asks. */
    async refresh(): Promise<void> {
      const task = await onboarding.describeStarterTask()
      own = task && { id: `task:${task.taskId}`, route: 'task', text: task.label, command: task.opener }
    },
    /** It was the last owner's organisation that has given it. */
    forget(): void {
      own = null
    },
    startersOf: (ownerUserId: string): Now['starters'] | null =>
      isInFirstDays(ownerUserId) ? list().map(({ id, text, route }) => ({ id, text, route })) : null,
    findStarter: (id: string): Starter | null =>
      (own?.id === id ? own : FIXED.find((starter) => starter.id === id)) ?? null,
  }
}
