import type { UserId } from './installation/userId.ts'

type Part<News> = (news: News) => unknown

/** What everybody has to hear who keeps something of it. */
export interface Occasion<News> {
  /** For a room, while it is being created. After a kill it is told again: what is done already is no error. */
  add(part: Part<News>): void
  /** For the owner of what comes or goes. Every room hears of it; then the first failure is thrown, so that a later try goes on. */
  tell(news: News): Promise<void>
}

/** What is gone, for whoever has to let go of the rest. */
export interface Departures {
  /** Conversations were deleted; their transcripts are gone. */
  conversation: Occasion<{ projectName: string; sessionIds: readonly string[]; userId: UserId }>
  /**
   * A workspace was deleted for good. A new one in its place must begin with nothing of it, whoever had something there.
   */
  workspace: Occasion<{ projectName: string; folder: string; users: readonly string[] }>
  /** The installation leaves the person or the organisation to whom it belonged; their binding is still there. */
  owner: Occasion<{ orgId: string | null; sub: string | null }>
}

export interface Arrivals {
  /**
   * A workspace is new, or back from the archive, from another place or with its disk. Where people have only renamed its
   * folder, it is told what it was before, once for each name that somebody may know: all that is stored by its path or key
   * has followed already.
   */
  workspace: Occasion<{
    projectName: string
    folder: string
    formerly?: { projectName: string; folder: string }
  }>
}

export const createDepartures = (): Departures => ({
  conversation: createOccasion(),
  workspace: createOccasion(),
  owner: createOccasion(),
})

export const createArrivals = (): Arrivals => ({ workspace: createOccasion() })

function createOccasion<News>(): Occasion<News> {
  const parts: Part<News>[] = []
  return {
    add: (part) => void parts.push(part),
    async tell(news) {
      const failures: unknown[] = []
      for (const part of parts) {
        try {
          await part(news)
        } catch (error) {
          failures.push(error)
        }
      }
      if (failures.length > 0) throw failures[0]
    },
  }
}
