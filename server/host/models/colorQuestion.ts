import { createHash } from 'node:crypto'
import { crc32, deflateSync } from 'node:zlib'
import type { GeneratorPrompt } from './oneShotGenerator.ts'

/**
 * A question that only a model that sees can answer: a picture of two colours, and which they are. Models
 * that don't see guess, and rarely guess both.
 */

interface NamedColor {
  name: string
  rgb: Rgb
}

interface ColorPair<T> {
  left: T
  right: T
}

const PALETTE: readonly NamedColor[] = [
  { name: 'red', rgb: [255, 0, 0] },
  { name: 'green', rgb: [0, 160, 0] },
  { name: 'blue', rgb: [0, 0, 255] },
  { name: 'yellow', rgb: [255, 230, 0] },
  { name: 'purple', rgb: [128, 0, 160] },
  { name: 'orange', rgb: [255, 128, 0] },
  { name: 'black', rgb: [0, 0, 0] },
  { name: 'white', rgb: [255, 255, 255] },
]

/** Two different colours, the same ones for the same key. */
export function pickColors(key: string): ColorPair<NamedColor> {
  const digest = createHash('sha256').update(key).digest()
  const left = digest[0]! % PALETTE.length
  const distance = 1 + (digest[1]! % (PALETTE.length - 1))
  return { left: PALETTE[left]!, right: PALETTE[(left + distance) % PALETTE.length]! }
}

export function buildProbePrompt({
  left,
  right,
}: Partial<ColorPair<NamedColor>>): GeneratorPrompt<ColorPair<string>> | null {
  if (!left || !right) return null
  const names = PALETTE.map((color) => color.name).join(', ')
  return {
    prompt: [
      'The attached image is split into a left half and a right half; each half is one solid color.',
      `Name each half's color using exactly one of: ${names}.`,
      'Output: {"seen": true, "left": "<color>", "right": "<color>"}.',
      'If you cannot see any image, output {"seen": false}. Do not guess.',
    ].join(' '),
    images: [{ mediaType: 'image/png', data: encodeSplitColorPng(left.rgb, right.rgb).toString('base64') }],
    context: { left: left.name, right: right.name },
  }
}

/** What an answer says about the model's eyes; null when there is nothing to compare. */
export function judgeProbeAnswer(
  parsed: unknown,
  expected: Partial<ColorPair<string>> | null | undefined,
): { supportsVision: boolean; reason: string } | null {
  if (typeof parsed !== 'object' || parsed === null || !expected?.left || !expected.right) return null
  const answer = parsed as Record<string, unknown>
  if (answer.seen === false) return { supportsVision: false, reason: 'model-reported-unseen' }
  const left = toName(answer.left)
  const right = toName(answer.right)
  if (!left || !right) return { supportsVision: false, reason: 'colors-missing' }
  const matches = left === toName(expected.left) && right === toName(expected.right)
  return { supportsVision: matches, reason: matches ? 'colors-matched' : 'colors-mismatched' }
}

function toName(value: unknown): string {
  return typeof value === 'string' ? value.trim().toLowerCase() : ''
}

type Rgb = readonly [red: number, green: number, blue: number]

/** A PNG picture whose left and right halves are of one colour each. */
export function encodeSplitColorPng(left: Rgb, right: Rgb, { width = 96, height = 48 } = {}): Buffer {
  const row = [0]
  for (let column = 0; column < width; column++) row.push(...(column < width / 2 ? left : right))
  const rows = Buffer.concat(Array.from({ length: height }, () => Buffer.from(row)))
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  // Eight bits a channel, red-green-blue, the only compression and filtering, not interlaced.
  header.set([8, 2, 0, 0, 0], 8)
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
  return Buffer.concat([
    ...[signature, chunk('IHDR', header), chunk('IDAT', deflateSync(rows)), chunk('IEND', Buffer.alloc(0))],
  ])
}

function chunk(type: string, data: Buffer): Buffer {
  const typed = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const length = Buffer.alloc(4)
  length.writeUInt32BE(data.length)
  const checksum = Buffer.alloc(4)
  checksum.writeUInt32BE(crc32(typed))
  return Buffer.concat([length, typed, checksum])
}
