import { createReadStream } from 'node:fs'
import { basename, extname, join } from 'node:path'
import { Readable } from 'node:stream'
import type { Environment } from '../../../base/environment.ts'
import { refusal } from '../errors.ts'
import { moveToFreeName } from './moveToFreeName.ts'
import { createUploadParser, type StoredUpload, type UploadParser } from './receiveUploads.ts'
import { toImageName } from './uploadNames.ts'

const MAX_IMAGE_FILES = 5

export interface UploadedImage {
  name: string
  /** Relative to the workspace, at the top of which pictures land. */
  path: string
  size: number
  mimeType: string
}

/** Takes pictures of every kind that a client calls one. */
export function createImageUploadMiddleware(env: Environment, projectRoot: string): UploadParser {
  return createUploadParser(env, projectRoot, {
    maxFiles: MAX_IMAGE_FILES,
    check({ fieldname, mimetype }) {
      if (fieldname !== 'images') throw refusal('UNEXPECTED_FIELD')
      if (!mimetype.toLowerCase().startsWith('image/')) throw refusal('NOT_AN_IMAGE')
    },
  })
}

/** One after the other, so that two pictures of one name get a name each. */
export async function finalizeUploadedImages(
  projectRoot: string,
  files: readonly StoredUpload[],
): Promise<UploadedImage[]> {
  const images: UploadedImage[] = []
  for (const { temporaryPath, fileName, mimeType, size } of files) {
    const wanted = toImageName(fileName) || `image-${Date.now()}${extname(temporaryPath)}`
    const name = basename(await moveToFreeName(projectRoot, wanted, temporaryPath))
    images.push({ name, path: name, size, mimeType })
  }
  return images
}

/**
 * The answer to an upload, in which each picture comes back as a data URL. It is written while the pictures
 * are read: as one text, a few large ones would be longer than any text can be.
 */
export function streamUploadedImages(projectRoot: string, images: readonly UploadedImage[]): Readable {
  async function* answer() {
    yield '{"images":['
    for (const [index, image] of images.entries()) {
      const start = JSON.stringify({ ...image, data: `data:${image.mimeType};base64,` }).slice(0, -2)
      yield (index === 0 ? '' : ',') + start
      yield* createReadStream(join(projectRoot, image.path), { encoding: 'base64' })
      yield '"}'
    }
    yield ']}'
  }
  return Readable.from(answer())
}
