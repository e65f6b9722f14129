import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { assertSafeRef } from '../../../base/git/safeRef.ts'
import { hasCommits } from '../repositories/branches.ts'
import type { Repositories } from '../repositories/repositories.ts'
import { generateSimpleCommitMessage } from './commitMessage.ts'
import { fieldsOf, filesOf, GIT_PATH, telling200, textsOf } from './gitRequest.ts'

const DEFAULT_COMMITS = 10
const MAX_COMMITS = 500
/** A command line takes no more on every system. */
const FILES_AT_ONCE = 200

/** One commit begins with the first sign, and its fields are parted by the second: names may hold any other. */
const COMMIT_SIGN = '\x1e'
const FIELD_SIGN = '\x1f'
const COMMIT_FORMAT = `%x1e${['%H', '%an', '%ae', '%ad', '%s'].join('%x1f')}`

/** What was committed, and a proposal for what to call the next commit. */
export function createHistoryRoutes(
  { log }: Pick<Environment, 'log'>,
  { getRepoContext }: Repositories,
): FastifyPluginAsync {
  return async (app) => {
    app.get(`${GIT_PATH}/commits`, telling200, async (request) => {
      const { project } = textsOf(request, ['project'], 'Project name is required')
      const { repoPath, limit } = fieldsOf(request)
      const { git } = await getRepoContext(project, repoPath)
      // A merge is counted against the branch that it went into.
      const shape = [
        '--cc',
        '--shortstat',
        '--no-show-signature',
        '--date=relative',
        `--format=${COMMIT_FORMAT}`,
      ]
      const output = await git(['log', ...shape, '-n', String(limitOf(limit))])
      return { commits: output.split(COMMIT_SIGN).slice(1).map(describeCommit) }
    })

    app.get(`${GIT_PATH}/commit-diff`, telling200, async (request) => {
      const { project, commit } = textsOf(
        request,
        ['project', 'commit'],
        'Project name and commit hash are required',
      )
      const { git } = await getRepoContext(project, fieldsOf(request).repoPath)
      return { diff: await git(['show', assertSafeRef(commit, 'commit hash'), '--']) }
    })

    app.post(`${GIT_PATH}/generate-commit-message`, async (request) => {
      const required = 'Project name and files are required'
      const { project } = textsOf(request, ['project'], required)
      const files = filesOf(request, required)
      const { git } = await getRepoContext(project, fieldsOf(request).repoPath)
      const against = (await hasCommits(git)) ? 'HEAD' : '--cached'
      /** Git is started as seldom as possible: only around a file that it refuses the others are asked for in parts. */
      async function diffOf(part: readonly string[]): Promise<string> {
        try {
          if (part.length <= FILES_AT_ONCE) return await git(['diff', against, '--', ...part])
        } catch (error) {
          if (part.length === 1) {
            log.warn('A commit message was proposed without', part[0], messageOf(error))
            return ''
          }
        }
        const half = Math.ceil(part.length / 2)
        return (await diffOf(part.slice(0, half))) + (await diffOf(part.slice(half)))
      }
      return { message: generateSimpleCommitMessage(files, await diffOf(files)) }
    })
  }
}

function limitOf(value: unknown): number {
  const wanted = Number.parseInt(String(value), 10) || DEFAULT_COMMITS
  return Math.min(Math.max(wanted, 1), MAX_COMMITS)
}

function describeCommit(record: string) {
  const [fields = '', ...statistics] = record.split('\n')
  const [hash, author, email, date, message] = fields.split(FIELD_SIGN)
  return { hash, author, email, date, message, stats: statistics.join('\n').trim() }
}
