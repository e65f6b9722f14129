import { mkdir, open } from 'node:fs/promises'
import { dirname } from 'node:path'
import { codeOf } from '../errors.ts'

/** Adds a line to a file that only grows. Whoever has several writers in one process lets them take turns. */
export async function appendLine(path: string, line: string): Promise<void> {
  const file = await open(path, 'a+').catch(async (error) => {
    if (codeOf(error) !== 'ENOENT') throw error
    await mkdir(dirname(path), { recursive: true })
    return open(path, 'a+')
  })
  try {
    const { size } = await file.stat()
    const { buffer: last } = await file.read(Buffer.alloc(1), 0, 1, Math.max(0, size - 1))
    // Where a power cut has torn the last line, this one would be lost with it.
    const isTorn = size > 0 && last.toString() !== '\n'
    await file.appendFile(`${isTorn ? '\n' : ''}${line}\n`)
  } finally {
    await file.close()
  }
}
