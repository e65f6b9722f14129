import { dirname } from 'node:path'
import { GitError, type GitRunOptions, runGit } from '../../../base/git/runGit.ts'
import type { Processes } from '../../../base/processes/processes.ts'

/** Runs git in one repository and answers what it printed. */
export type RunGit = (args: readonly string[], options?: GitRunOptions) => Promise<string>

/** No page shows a diff beyond this. */
const MAX_OUTPUT_BYTES = 32 * 1024 * 1024

/** Git for a folder that holds a repository of its own. */
export function gitIn(processes: Processes, repoRoot: string): RunGit {
  return async (args, options) => {
    try {
      // A file called `report[1].md` or `*` is that one file, and no page wants the colours of a terminal.
      const { stdout } = await runGit(processes, ['--literal-pathspecs', '-c', 'color.ui=false', ...args], {
        maxOutputBytes: MAX_OUTPUT_BYTES,
        cwd: repoRoot,
        // A repository remembers its folder, and would change the old one after the folder was moved or copied.
        workTree: repoRoot,
        ...options,
        variables: {
          // A damaged repository must not be answered for by the one around it.
          GIT_CEILING_DIRECTORIES: dirname(repoRoot),
          // A mere look must not get in the way of a commit that somebody makes at the same time.
          GIT_OPTIONAL_LOCKS: '0',
          ...options?.variables,
        },
      })
      return stdout
    } catch (error) {
      throw error instanceof GitError && error.exitCode ? withWholeMessage(error) : error
    }
  }
}

/** Some reasons, a conflict or that there is nothing to commit, are printed where results belong. */
function withWholeMessage({ exitCode, stdout, stderr, message }: GitError): GitError {
  const printed = [stderr, stdout].map((text) => text.trim()).filter(Boolean)
  return new GitError(printed.join('\n') || message, exitCode, stdout, stderr)
}
