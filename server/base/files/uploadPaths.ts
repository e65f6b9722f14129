import { join, parse } from 'node:path'
import { AppError } from '../errors.ts'
import { ensurePathWithinProject } from './ensurePathWithinProject.ts'
import { pathExists } from './pathExists.ts'

const NUMBERED_ATTEMPTS = 500

/**
 * The name of an uploaded file. Some multipart parsers hand over one character for each byte of the header;
 * a name that is no such reading, because the parser has decoded it already, stays as it is.
 */
export function decodeUploadName(name = ''): string {
  if (/[^\0-\xff]/.test(name)) return name
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(Buffer.from(name, 'latin1'))
  } catch {
    return name
  }
}

/**
 * A path in the workspace at which nothing exists yet: `photo-1.png` when `photo.png` is taken. Nothing is
 * reserved, so whoever writes there must be ready to find it taken after all.
 */
export async function resolveNonConflictingUploadPath(
  projectRoot: string,
  fileName: string,
): Promise<string> {
  const relative = String(fileName ?? '')
    .replaceAll('\\', '/')
    .replace(/^\/+/, '')
    .trim()
  if (relative === '') {
    throw new AppError('UPLOAD_NAME_REQUIRED', 'Upload file name is required', { statusCode: 400 })
  }
  const wanted = ensurePathWithinProject(projectRoot, join(projectRoot, relative))
  const { dir, name, ext } = parse(wanted)
  let free = wanted
  for (let attempt = 1; await pathExists(free); attempt++) {
    const suffix = attempt <= NUMBERED_ATTEMPTS ? attempt : `${Date.now()}-${randomLetters()}`
    free = ensurePathWithinProject(projectRoot, join(dir, `${name}-${suffix}${ext}`))
  }
  return free
}

const randomLetters = () => Math.random().toString(36).slice(2, 8).padEnd(6, '0')
