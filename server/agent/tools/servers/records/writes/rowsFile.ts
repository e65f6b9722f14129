import { createHash } from 'node:crypto'
import { readFile, realpath, stat } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import { messageOf } from '../../../../../base/errors.ts'
import { isJsonObject } from '../../../../../base/jsonValues.ts'
import { isPathInside } from '../../../../../base/pathInside.ts'
import { parseRowsJson } from '../../../../../records/datasets/writes/parseRowsJson.ts'
import { rejection } from '../rejections.ts'

/** Rows that stand in a file below one of the folders, with the hash by which the file is known again. */
export async function readRowsFromFile(
  filePath: string,
  folders: readonly string[],
): Promise<{ rows: unknown[]; sha256: string }> {
  if (!isAbsolute(filePath)) throw rejection('FILE_PATH_INVALID', '只接受绝对路径。本次未导入。')
  const path = await realpath(filePath).catch(() => null)
  if (path === null) throw notFound(filePath)
  const roots = await Promise.all(folders.map((folder) => realpath(folder).catch(() => null)))
  if (!roots.some((root) => root !== null && root !== path && isPathInside(root, path))) {
    throw rejection('FILE_OUT_OF_SCOPE', '文件不在当前场所目录或主数据目录内，拒绝读取。本次未导入。')
  }
  const contents = await readPlainFile(path)
  if (contents === null) throw notFound(filePath)
  return { rows: parseRows(contents.toString()), sha256: createHash('sha256').update(contents).digest('hex') }
}

/** Null for what can't be read, also for a pipe, which might never end. */
async function readPlainFile(path: string): Promise<Buffer | null> {
  try {
    return (await stat(path)).isFile() ? await readFile(path) : null
  } catch {
    return null
  }
}

function parseRows(text: string): unknown[] {
  const parsed = parse(text)
  const rows = isJsonObject(parsed) ? parsed.records : parsed
  if (Array.isArray(rows)) return rows
  throw rejection('FILE_SHAPE_INVALID', '文件里应当是一个对象数组（或 {records: [...]}）。本次未导入。')
}

function parse(text: string): unknown {
  try {
    // Some programs begin their files with a byte order mark.
    return parseRowsJson(text.replace(/^\uFEFF/, ''))
  } catch (error) {
    throw rejection('FILE_UNREADABLE', `文件不是合法 JSON：${messageOf(error)}。本次未导入。`)
  }
}

const notFound = (filePath: string) => rejection('FILE_NOT_FOUND', `读不到文件 "${filePath}"。本次未导入。`)
