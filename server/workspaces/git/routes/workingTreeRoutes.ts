/*
 * Shows, commits and throws away changes that are in no commit yet. Routes for a single file start
 * in openFile, which checks the path and asks git for its status code; that code decides how a
 * diff is made and how a change is undone. Discard and delete-untracked hand their work to protect
 * as a callback. The callback gets a test for whether the file is untouched and returns false if
 * it is not, so that newer text is never removed without a protection point.
 */
import { lstat, readFile, readlink } from 'node:fs/promises'
import { dirname } from 'node:path'
import { join, normalize } from 'node:path/posix'
import type { FastifyPluginAsync, FastifyRequest } from 'fastify'
import { messageOf } from '../../../base/errors.ts'
import { entryAt } from '../../../base/files/pathExists.ts'
import { isRealPathInside } from '../../../base/files/pathInside.ts'
import type { IsUntouched } from '../../../base/files/rememberFiles.ts'
import { removeUntouchedFile } from '../../files/removeUntouched.ts'
import { badRequest, gitFailed, invalid } from '../errors.ts'
import { getCurrentBranch, hasCommits } from '../repositories/branches.ts'
import type { RunGit } from '../repositories/gitIn.ts'
import { assertSafeRepoRelativePath } from '../repositories/guards.ts'
import { parseStatus } from '../repositories/parseStatus.ts'
import type { Repositories } from '../repositories/repositories.ts'
import { ensureGitUserConfig } from '../repositories/workTree.ts'
import { fieldsOf, filesOf, GIT_PATH, telling200, textsOf } from './gitRequest.ts'
import type { Protect } from './protect.ts'

const FILE_REQUIRED = 'Project name and file path are required'
/**
 * 32 MiB, or 33,554,432 bytes. It is compared before the file is read, as the whole text is held
 * in memory and sent in one answer.
 */
const LARGEST_NEW_FILE = 32 * 1024 * 1024

/** The changes that are in no commit yet: seen, committed or thrown away. */
export function createWorkingTreeRoutes(
  { getRepoContext }: Repositories,
  protect: Protect,
): FastifyPluginAsync {
  // The code has two letters, first the index and then the working tree: " M" is changed but not
  // staged, "M " is staged. It is null when git has nothing to report, which is true for an
  // unchanged file and for one that does not exist.
  async function openFile(request: FastifyRequest) {
    const { project, file } = textsOf(request, ['project', 'file'], FILE_REQUIRED)
    const repository = await getRepoContext(project, fieldsOf(request).repoPath)
    const path = assertSafeRepoRelativePath(repository.repoRoot, file)
    const [entry] = parseStatus(await repository.git(['status', '--porcelain', '-z', '--', file]))
    return { ...repository, project, file, path, code: entry?.code ?? null }
  }

  return async (app) => {
    app.get(`${GIT_PATH}/status`, telling200, async (request) => {
      const { project } = textsOf(request, ['project'], 'Project name is required')
      try {
        const { git } = await getRepoContext(project, fieldsOf(request).repoPath)
        const branch = await getCurrentBranch(git)
        const entries = parseStatus(await git(['status', '--porcelain', '-z']))
        // A file changed, staged and changed again has the code MM and still appears once. Codes
        // named in none of the lists, such as those of conflicts, are left out of the answer.
        const withCode = (...codes: string[]) =>
          entries.filter(({ code }) => codes.includes(code)).map(({ path }) => path)
        return {
          branch,
          modified: withCode('M ', ' M', 'MM'),
          added: withCode('A ', 'AM'),
          deleted: withCode('D ', ' D'),
          untracked: withCode('??'),
        }
      } catch (error) {
        const message = messageOf(error)
        // Git's own sentence becomes the title here, so the caller can tell a folder without a
        // repository from other trouble.
        if (message.includes('not a git repository')) throw gitFailed(message, message, error)
        throw gitFailed('Git operation failed', `Failed to get git status: ${message}`, error)
      }
    })

    app.get(`${GIT_PATH}/diff`, telling200, async (request) => {
      const { git, repoRoot, file, path, code } = await openFile(request)
      // Git diff says nothing about a file it does not track, so the diff is put together by hand.
      if (code === '??') return { diff: await showAsAdded(repoRoot, path, file) }
      const staged = () => git(['diff', '--cached', '--', file])
      // Comparing with HEAD shows staged and unstaged changes together. It is empty when a change
      // was staged and the file then put back by hand; the staged change is shown in that case.
      if (await hasCommits(git))
        return { diff: (await git(['diff', 'HEAD', '--', file])) || (await staged()) }
      // Without a commit there is no HEAD to compare with. If the index has nothing either, the
      // file itself is shown, or an empty text if it cannot be read.
      return { diff: (await staged()) || (await showAsAdded(repoRoot, path, file).catch(() => '')) }
    })

    app.post(`${GIT_PATH}/commit`, async (request) => {
      const required = 'Project name, commit message, and files are required'
      const { project, message } = textsOf(request, ['project', 'message'], required)
      const files = filesOf(request, required)
      const { git, repoRoot } = await getRepoContext(project, fieldsOf(request).repoPath)
      // Git refuses to commit without a name and an e-mail address.
      await ensureGitUserConfig(git)
      const safe: string[] = []
      try {
        for (const file of files) {
          assertSafeRepoRelativePath(repoRoot, file)
          safe.push(file)
        }
      } finally {
        // What stands before a refused path stays staged.
        await stage(git, safe)
      }
      // No paths are given, so the commit takes the index as it stands, including what was staged
      // before this request.
      return { success: true, output: await git(['commit', '-m', message]) }
    })

    app.post(`${GIT_PATH}/discard`, async (request) => {
      const opened = await openFile(request)
      const { repoRoot, repoPath, project, file, path, code } = opened
      if (code === null) throw badRequest('No changes to discard for this file')
      // The point comes first, then the callback. If the callback returns false because the file
      // was saved meanwhile, another point is made before the next try.
      await protect(request, project, 'auto pre-discard', {
        path,
        relativePath: join(repoPath, file),
        discard: (isUntouched) =>
          code === '??'
            ? deleteFile(repoRoot, path, isUntouched)
            : takeBack({ ...opened, code }, isUntouched),
      })
      return { success: true, message: `Changes discarded for ${file}` }
    })

    app.post(`${GIT_PATH}/delete-untracked`, async (request) => {
      const { repoRoot, repoPath, project, file, path, code } = await openFile(request)
      // Has to come before the next check, which null would fail as well, with advice that does
      // not fit an unchanged or missing file.
      if (code === null) throw badRequest('File is not untracked or does not exist')
      if (code !== '??') throw badRequest('File is not untracked. Use discard for tracked files.')
      await protect(request, project, 'auto pre-delete file', {
        path,
        relativePath: join(repoPath, file),
        discard: (isUntouched) => deleteFile(repoRoot, path, isUntouched),
      })
      return { success: true, message: `Untracked file ${file} deleted successfully` }
    })
  }
}

/** All in one call: git would read its index anew for each of a thousand files. */
async function stage(git: RunGit, files: readonly string[]): Promise<void> {
  // Happens when the very first path was refused.
  if (files.length === 0) return
  // The names go in through standard input, each ended by a zero byte. So a long list cannot
  // exceed the limit of a command line, and a name may contain any character, even a line break.
  const add = (paths: readonly string[]) =>
    git(['add', '--pathspec-from-file=-', '--pathspec-file-nul'], { input: paths.join('\0') })
  try {
    await add(files)
  } catch (error) {
    // A file whose removal is staged already is nowhere to be found.
    const removed = (await git(['diff', '--cached', '--name-only', '-z', '--diff-filter=D'])).split('\0')
    // For a.md and b.md with the removal of b.md staged, only a.md is left to add. Normalizing
    // turns ./b.md into b.md, the form in which git lists it.
    const present = files.filter((file) => !removed.includes(normalize(file)))
    // No staged removal explains the failure, so the first error is the true one. If all files
    // were removed, nothing is left to add and the index is already right.
    if (present.length === files.length) throw error
    if (present.length > 0) await add(present)
  }
}

/**
 * file is the name as the request gave it, for git; path is the same file after the check, for
 * access to the disk.
 */
interface ChangedFile {
  git: RunGit
  repoRoot: string
  file: string
  path: string
  code: string
}

/**
 * Undoes one tracked change. A newly staged file is only taken out of the index and keeps its
 * text; a changed or removed one is written anew from the index. Returns false, with the file
 * still in place, when it was saved after the protection point.
 */
async function takeBack(
  { git, repoRoot, file, path, code }: ChangedFile,
  isUntouched: IsUntouched,
): Promise<boolean> {
  // AM counts as changed and goes back to the staged version, while "A " is only unstaged. UU, a
  // conflict, has none of these letters and is refused, so the user's merge stays as it is.
  const isChanged = /[MDT]/.test(code)
  if (!isChanged && !code.includes('A')) throw badRequest('Resolve the conflict in this file first')
  // Resetting needs a commit to go back to. Before the first one, taking the name out of the index
  // comes to the same, and the file stays on disk.
  if (!(await hasCommits(git))) await git(['rm', '--cached', '--', file])
  else if (!isChanged) await git(['reset', 'HEAD', '--', file])
  else {
    // When everything is staged, the index has the changes too.
    if (code.endsWith(' ')) await git(['restore', '--staged', '--', file])
    // The old file has to go first, because checkout-index does not write over one. If it is
    // missing or a folder stands there, there is nothing to delete.
    const entry = await entryAt(path)
    const isFile = entry !== null && !entry.isDirectory()
    if (isFile && !(await deleteFile(repoRoot, path, isUntouched))) return false
    // Writes over nothing: what somebody has saved there by now is newer.
    await git(['checkout-index', '--', file]).catch(async (error) => {
      // Both messages mean that a file has appeared since the deletion. It stays, and the discard
      // still counts as done.
      if (/already exists, no checkout|unable to create file .*: File exists/.test(messageOf(error))) return
      // It was a folder, or has to make way for one.
      await git(['restore', '--', file])
    })
  }
  return true
}

/**
 * Only the folder is resolved, not the file: if the file is a link, the link itself is to be
 * removed, wherever it points.
 */
async function deleteFile(repoRoot: string, path: string, isUntouched: IsUntouched): Promise<boolean> {
  // Git has looked at the file, but a folder above it may have become a link since.
  if (!(await isRealPathInside(repoRoot, dirname(path)))) throw invalid('file path')
  return removeUntouchedFile(path, isUntouched)
}

/** A file that git doesn't know yet, in the form of a diff. */
async function showAsAdded(repoRoot: string, path: string, file: string): Promise<string> {
  // lstat looks at the link itself, so a link to a huge file is not turned away for its target's
  // size.
  const status = await lstat(path)
  if (status.size > LARGEST_NEW_FILE) throw gitFailed('The file is too large to be shown', file)
  if (!(await isRealPathInside(repoRoot, dirname(path)))) throw invalid('file path')
  // For a link the text is the path it points to, which is also what git stores for one.
  const text = status.isSymbolicLink() ? await readlink(path) : await readFile(path, 'utf8')
  const added = text.replaceAll('\n', '\n+')
  // The text grows by one character for each line end. "one\ntwo\n" goes from 8 to 10, which gives
  // 10 - 8 + 1 = 3 lines; an empty file gives 1.
  const lines = added.length - text.length + 1
  return `--- /dev/null\n+++ b/${file}\n@@ -0,0 +1,${lines} @@\n+${added}`
}
