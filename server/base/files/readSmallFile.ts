import { closeSync, fstatSync, openSync, readFileSync, type Stats } from 'node:fs'
import { open } from 'node:fs/promises'
import { AppError } from '../errors.ts'
import { WITHOUT_WAITING } from './openMode.ts'

interface SmallFileOptions {
  encoding?: BufferEncoding
  mostBytes?: number
}

/** More than anybody writes by hand, and gone through in a moment. */
const MOST_BYTES = 2 * 1024 * 1024

/**
 * Reads what is small by its kind, settings, rules or descriptions, in a folder that others fill. Hundreds of megabytes
 * in its place fail, instead of holding up everybody. A pipe or a device, which may have no end, reads as empty.
 */
export async function readSmallFile(
  path: string,
  { encoding = 'utf8', mostBytes = MOST_BYTES }: SmallFileOptions = {},
): Promise<string> {
  const file = await open(path, WITHOUT_WAITING)
  try {
    return isReadable(path, await file.stat(), mostBytes) ? await file.readFile(encoding) : ''
  } finally {
    await file.close()
  }
}

/** The same for callers that can't wait. */
export function readSmallFileSync(path: string): string {
  const file = openSync(path, WITHOUT_WAITING)
  try {
    return isReadable(path, fstatSync(file), MOST_BYTES) ? readFileSync(file, 'utf8') : ''
  } finally {
    closeSync(file)
  }
}

function isReadable(path: string, status: Stats, mostBytes: number): boolean {
  if (status.isFile() && status.size > mostBytes) {
    throw new AppError('FILE_TOO_LARGE', `${path} is too large`, { statusCode: 409 })
  }
  // Reading a folder fails by itself, with the code that callers know.
  return status.isFile() || status.isDirectory()
}
