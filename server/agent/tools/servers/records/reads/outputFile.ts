/*
 * Settles whether a path named by the model may take a file, then writes text there and answers
 * with its size and hash. The check has to come first, because saveText writes to whatever path it
 * is handed.
 */
import { createHash } from 'node:crypto'
import { lstat } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { writeFileAtomic } from '../../../../../base/atomicFile.ts'
import { isPathInside, resolveLinks } from '../../../../../base/pathInside.ts'
import { isProtectedSegment } from '../../../../permissions/paths/pathScope.ts'
import { rejection } from '../rejections.ts'

/** Where a file that the model names really lies, when it may be written there. Makes nothing. */
export async function resolveOutputFile(outputFile: string, workspacePath: string): Promise<string> {
  const named = resolve(outputFile)
  const standing = await lstat(named).catch(() => null)
  // resolve() makes a relative name absolute, so the raw outputFile is tested; lstat sees a link
  // as itself, even a dangling one.
  if (!isAbsolute(outputFile) || !named.endsWith('.json') || (standing && !standing.isFile())) {
    throw rejection(
      'OUTPUT_PATH_INVALID',
      'outputFile 必须是以 .json 结尾的绝对路径，也不能是已有的链接或文件夹。本次未落盘。',
    )
  }
  const workspace = await resolveLinks(workspacePath)
  // Links are followed in the folder alone, since the name itself was found not to be a link.
  const path = join(await resolveLinks(dirname(named)), basename(named))
  const way = relative(workspace, path).split(sep)
  if (!isPathInside(workspace, path) || way.some(isProtectedSegment)) {
    throw rejection(
      'OUTPUT_OUT_OF_SCOPE',
      'outputFile 必须在当前场所目录之内，并且不在 .sorvane、.system、.claude、.git 这些受保护目录里。本次未落盘。',
    )
  }
  return path
}

/** Writes the text, and answers by what its reader recognises it. */
export async function saveText(path: string, text: string): Promise<{ bytes: number; sha256: string }> {
  const contents = Buffer.from(text)
  await writeFileAtomic(path, contents)
  return { bytes: contents.length, sha256: createHash('sha256').update(contents).digest('hex') }
}
