import { createHash } from 'node:crypto'

export interface PromptImage {
  mediaType: string
  /** Base64. */
  data: string
}

const ACCEPTED_TYPES = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp'])

/** The images that the Messages API takes; the others are left out. */
export function normalizeImages(images: unknown): PromptImage[] {
  if (!Array.isArray(images)) return []
  return images.flatMap((image: Partial<PromptImage> | null) => {
    const mediaType = String(image?.mediaType ?? '')
      .trim()
      .toLowerCase()
    const data = String(image?.data ?? '').trim()
    return ACCEPTED_TYPES.has(mediaType) && /^[A-Za-z0-9+/]+={0,2}$/.test(data) ? [{ mediaType, data }] : []
  })
}

export function digestImages(images: readonly PromptImage[]): string {
  const text = images.map(({ mediaType, data }) => `${mediaType}\0${data}`).join('\u0001')
  return createHash('sha256').update(text).digest('hex')
}

export function toImageBlock({ mediaType, data }: PromptImage) {
  return { type: 'image', source: { type: 'base64', media_type: mediaType, data } }
}
