import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { open, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import { withStaging } from '../../../base/files/replaceFolder.ts'
import { limitAnswer } from '../../../base/http/limitAnswer.ts'

/** Where an archive lies, and the sum by which it is known. */
export interface Bundle {
  url: string
  /** The SHA-256 in small hexadecimal digits; null when the organisation names none. */
  sum: string | null
}

const MOST_BYTES = 256 * 1024 * 1024
const TIMEOUT_MS = 10 * 60_000

export function readBundle({ bundle_url, bundle_uri, checksum }: Record<string, unknown>): Bundle {
  const url = [bundle_url, bundle_uri].map(textOf).find((each) => /^https?:/i.test(each))
  if (!url || !URL.canParse(url)) throw refuse('BUNDLE_ADDRESS_MISSING', '企业没有给出安装包的下载地址')
  const given = textOf(checksum).toLowerCase()
  const sum = /^(?:sha256:)?([0-9a-f]{64})$/.exec(given)?.[1] ?? null
  if (given !== '' && !sum) throw refuse('BUNDLE_CHECKSUM_UNKNOWN', '安装包的校验值不是 SHA-256')
  return { url, sum }
}

/**
 * Fetches an archive and hands over its path and its sum. It is code that will run here: only what has the right sum, or comes
 * from where it was asked for, is ever unpacked. The address opens it for everybody, and is never repeated in words.
 */
export async function withBundle<T>(
  { paths }: Pick<Environment, 'paths'>,
  { url, sum }: Bundle,
  signal: AbortSignal,
  work: (archive: string, sum: string) => Promise<T>,
): Promise<T> {
  const assertProven = (address: string) => {
    if (sum || /^https:/i.test(address)) return
    throw refuse('BUNDLE_UNPROVEN', '没有校验值的安装包只能通过 https 下载')
  }
  assertProven(url)
  return withStaging(join(paths.getCacheDir(), 'bundle'), async (folder) => {
    const file = join(folder, 'bundle')
    const body = await download(url, signal, assertProven)
    const digest = createHash('sha256')
    await pipeline(
      body,
      async function* (chunks: AsyncIterable<Buffer>) {
        for await (const chunk of chunks) {
          digest.update(chunk)
          yield chunk
        }
      },
      createWriteStream(file, { mode: 0o600 }),
    )
    const found = digest.digest('hex')
    if (sum && found !== sum) {
      throw refuse('BUNDLE_CHECKSUM_MISMATCH', '安装包校验失败：内容与企业登记的校验值不一致')
    }
    return work(await nameByKind(file), found)
  })
}

async function download(
  url: string,
  signal: AbortSignal,
  assertProven: (address: string) => void,
): Promise<Readable> {
  let answer: Response
  try {
    // Nothing of ours goes along: the storage is somebody else's.
    answer = await fetch(url, { signal: AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]) })
  } catch {
    throw refuse('BUNDLE_UNREACHABLE', '安装包下载失败：无法连接存储服务')
  }
  try {
    // It may have sent us elsewhere.
    assertProven(answer.url || url)
    if (!answer.ok || !answer.body) {
      throw refuse('BUNDLE_REFUSED', `安装包下载失败：存储服务返回 ${answer.status}`)
    }
  } catch (error) {
    await answer.body?.cancel()
    throw error
  }
  return Readable.fromWeb(limitAnswer(answer, MOST_BYTES).body as never)
}

/** Addresses of storages rarely end in the kind of file, and its first bytes tell it. */
async function nameByKind(file: string): Promise<string> {
  const handle = await open(file, 'r')
  const { buffer } = await handle.read(Buffer.alloc(2), 0, 2, 0).finally(() => handle.close())
  const named = `${file}${buffer.toString('latin1') === 'PK' ? '.zip' : '.tgz'}`
  await rename(file, named)
  return named
}

const refuse = (code: string, words: string) => new AppError(code, words)
