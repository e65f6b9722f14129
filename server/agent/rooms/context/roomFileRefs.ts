import { open, realpath, stat } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { isRecord } from '../../../../contracts/isRecord.ts'
import { firstCharacters } from '../../../base/clipText.ts'
import { isPathInside } from '../../../base/pathInside.ts'

const MAX_FILES = 10
const MAX_CHARS = 20_000
const MAX_FILE_BYTES = 80_000
const READABLE = /\.(txt|md|csv|tsv|json|ya?ml|xml|html|jsx?|tsx?|py|css|sql|log)$/i

/** The text of the files that a question names, as far as they lie in its workspace and can be read. */
export async function readRoomFileRefs(projectPath: string, refs: readonly unknown[]): Promise<string> {
  const workspace = await realpath(projectPath)
  const parts: string[] = []
  let left = MAX_CHARS
  for (const ref of refs.slice(0, MAX_FILES)) {
    const part = await readRef(workspace, isRecord(ref) ? ref.path : ref, left)
    left -= part.chars
    parts.push(part.text)
  }
  return parts.join('\n\n')
}

interface Part {
  text: string
  /** How much of the budget it takes. */
  chars: number
}

async function readRef(workspace: string, ref: unknown, left: number): Promise<Part> {
  if (typeof ref !== 'string') return note('文件引用无效')
  const name = basename(ref)
  try {
    // Links are followed first: one inside the workspace may lead out of it.
    const path = await realpath(resolve(workspace, ref))
    const file = await stat(path)
    if (path === workspace || !isPathInside(workspace, path) || !file.isFile()) return outOfReach(name)
    if (!READABLE.test(path) || file.size > MAX_FILE_BYTES || left <= 0) {
      return note(`${name}（${file.size} 字节；未读取正文）`)
    }
    const text = await readStart(path)
    if (text.includes('\0')) return note(`${name}（非文本，未读取正文）`)
    const kept = firstCharacters(text, left)
    return { text: `文件 ${name}（引用资料）\n${kept}`, chars: kept.length }
  } catch {
    return outOfReach(name)
  }
}

const note = (text: string): Part => ({ text, chars: 0 })

const outOfReach = (name: string) => note(`${name}（不可读取或路径超出场所）`)

/** The file may have grown since its size was asked for. */
async function readStart(path: string): Promise<string> {
  const file = await open(path, 'r')
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(MAX_FILE_BYTES))
    return buffer.toString('utf8', 0, bytesRead)
  } finally {
    await file.close()
  }
}
