/*
 * Declares the git tools of an agent: thin wrappers that check the input, hand it to the gateway
 * with the workspace of the run, and give back what that answers. The calls go through declare,
 * which ties them to the log; the two functions given to it pick what a log line holds. Nothing is
 * kept between calls.
 */
import { z } from 'zod'
import type { Log } from '../../../../base/log.ts'
import type { GitGateway } from '../../../../workspaces/git/index.ts'
import type { MakeTools } from '../../../runs/index.ts'
import { createDeclareTool, createToolCallLog } from '../frame/toolCallLog.ts'

export interface GitServerNeeds {
  git: GitGateway
}

const SERVER = 'git'

/**
 * Shared by the summary and the diff; where it is absent, no limit is set here and the gateway
 * decides.
 */
const maxFiles = z.number().int().min(1).max(200).optional()

/** Lets an agent look at the repository of its workspace, in lists that fit into a conversation. */
export function createGitServer(log: Log, needs: GitServerNeeds): MakeTools {
  return (run) => {
    const { workspacePath } = run.scope
    const declare = createDeclareTool(SERVER, createToolCallLog(log, SERVER, run), {
      input: ({ limit = null, maxFiles = null, staged = null }) => ({ limit, maxFiles, staged }),
      // Takes the first number of the three: two commits make [undefined, 2, undefined] and give
      // 2. A count of 0 is kept, as only the type is tested.
      end: ({ changedFileCount, commits, fileCount }) => ({
        resultSize: [changedFileCount, Array.isArray(commits) && commits.length, fileCount].find(
          (size) => typeof size === 'number',
        ),
      }),
    })
    // In each call below workspacePath is spread last, so that no input can point git at another
    // folder.
    return [
      declare(
        'get_git_summary',
        'Get a bounded read-only summary of the current git branch, HEAD, working tree status, and changed files. Use this instead of reading raw .git files.',
        { maxFiles },
        (input) => needs.git.getGitSummary({ ...input, workspacePath }),
      ),
      declare(
        'get_recent_commits',
        'Get recent git commits as bounded structured metadata. This does not read git object files or return patch contents.',
        { limit: z.number().int().min(1).max(50).optional() },
        (input) => needs.git.getRecentCommits({ ...input, workspacePath }),
      ),
      declare(
        'get_diff_summary',
        'Get a bounded file-level summary and shortstat for staged or unstaged git diff. This intentionally does not return full patch content.',
        { staged: z.boolean().optional(), maxFiles },
        (input) => needs.git.getDiffSummary({ ...input, workspacePath }),
      ),
    ]
  }
}
