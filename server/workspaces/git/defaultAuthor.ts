import type { RunGit } from './repositories/gitIn.ts'

export interface GitAuthor {
  name: string
  email: string
}

export const DEFAULT_AUTHOR: Readonly<GitAuthor> = { name: 'Kavro User', email: 'user@localhost' }

/** Lets a repository take commits where nobody has said who makes them. The person's own settings stay. */
export async function ensureGitUserConfig(git: RunGit): Promise<void> {
  for (const [key, value] of Object.entries(DEFAULT_AUTHOR)) {
    // Git fails for a key that nobody has set.
    await git(['config', `user.${key}`]).catch(() => git(['config', `user.${key}`, value]))
  }
}
