import { isRecord } from '../../../../../contracts/isRecord.ts'

/** Where a record that stands for a picture may say where it is, the bytes themselves first. */
const REFERENCE_FIELDS = [
  ...['data', 'url', 'href', 'src', 'imageUrl', 'image_url'],
  ...['localPath', 'path'],
]

/** The fields in which tools take their pictures, each way in the order in which they are looked for. */
export const MEDIA_ARRAY_FIELDS: readonly string[] = Object.freeze([
  ...['images', 'referenceImages', 'reference_images', 'inputImages', 'input_images'],
  ...['sourceImages', 'source_images', 'imageUrls', 'image_urls', 'mediaUrls', 'media_urls'],
])
export const MEDIA_SINGLE_FIELDS: readonly string[] = Object.freeze([
  ...['image', 'referenceImage', 'reference_image', 'inputImage', 'input_image'],
  ...['sourceImage', 'source_image', 'imageUrl', 'image_url', 'initImage', 'init_image'],
])

const DATA_URL = /^data:[^,;]+(;base64)?,/i
const ADDRESS = /^(https?|file):\/\//i

/** Empty for anything that names no picture. */
export function extractImageReferenceValue(attachment: unknown): string {
  const texts = isRecord(attachment) ? REFERENCE_FIELDS.map((field) => attachment[field]) : [attachment]
  return texts.map((text) => (typeof text === 'string' ? text.trim() : '')).find(Boolean) ?? ''
}

/** The name of a file alone finds nothing. */
export function isUsableImageReference(reference: string): boolean {
  return DATA_URL.test(reference) || ADDRESS.test(reference) || /[\\/]/.test(reference)
}

/** Whether a tool's input already carries a picture to work from. */
export function hasReferenceImages(input: Readonly<Record<string, unknown>>): boolean {
  const given = [...MEDIA_ARRAY_FIELDS, ...MEDIA_SINGLE_FIELDS].flatMap((field) => input[field])
  return given.some((image) => isUsableImageReference(extractImageReferenceValue(image)))
}
