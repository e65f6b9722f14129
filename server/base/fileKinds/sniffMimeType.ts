import { open } from 'node:fs/promises'

const SNIFF_BYTES = 16

/** The first that matches counts. Each text is compared byte by byte at its place. */
const SIGNATURES: readonly { type: string; at: Readonly<Record<number, readonly string[]>> }[] = [
  { type: 'application/pdf', at: { 0: ['%PDF-'] } },
  { type: 'image/png', at: { 0: ['\x89PNG\r\n\x1a\n'] } },
  { type: 'image/jpeg', at: { 0: ['\xff\xd8\xff'] } },
  { type: 'image/gif', at: { 0: ['GIF87a', 'GIF89a'] } },
  { type: 'image/webp', at: { 0: ['RIFF'], 8: ['WEBP'] } },
  { type: 'image/bmp', at: { 0: ['BM'] } },
  { type: 'image/tiff', at: { 0: ['II*\0', 'MM\0*'] } },
  { type: 'image/heic', at: { 4: ['ftypheic', 'ftypheix', 'ftypheif', 'ftypmif1'] } },
]

/** The type that the first bytes of a file give away, whatever its name says; null when they don't. */
export function sniffBufferMimeType(bytes: Uint8Array | null | undefined): string | null {
  if (!bytes || bytes.length < 4) return null
  const start = Buffer.from(bytes.subarray(0, SNIFF_BYTES)).toString('latin1')
  const signature = SIGNATURES.find(({ at }) =>
    Object.entries(at).every(([offset, texts]) =>
      texts.some((text) => start.startsWith(text, Number(offset))),
    ),
  )
  return signature?.type ?? null
}

/** Fails when the file can't be opened or read. */
export async function sniffFileMimeType(filePath: string): Promise<string | null> {
  const file = await open(filePath, 'r')
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(SNIFF_BYTES), 0, SNIFF_BYTES, 0)
    return sniffBufferMimeType(buffer.subarray(0, bytesRead))
  } finally {
    await file.close()
  }
}
