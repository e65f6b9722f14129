import { join } from 'node:path'
import { isJsonObject, parseJson, stringOf } from '../../../base/data/jsonValues.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'

/** Tells a copy of the platform's, which it may renew and remove, from a folder that belongs to the user. */
export const MANAGED_COPY_MARKER = '.kavro-skill-managed.json'
/** The same for copies that lie in a workspace because an employee carries the skill. */
export const EMPLOYEE_PROJECTION_MARKER = '.kavro-employee-skill.json'
/** Where a workspace got its skill from. */
export const ORIGIN_STAMP = '.kavro-origin.json'

/** Whether a name stands for one of these, also where file names ignore case. */
export const isMarker = (name: string) => /^\.kavro/i.test(name)

export interface ManagedCopy extends Record<string, unknown> {
  /** The folder that was copied, as seen from the data folder. */
  source: string
}

/** Null for what isn't a copy of the platform's that could be renewed. */
export async function readManagedCopyMarker(folder: string): Promise<ManagedCopy | null> {
  const marker = await readMarker(folder, MANAGED_COPY_MARKER)
  const source = stringOf(marker?.source)
  return marker?.managedBy === 'kavro-tembry' && source !== '' ? { ...marker, source } : null
}

/** Enough to take a copy away again: the marker is there, whatever it says. */
export async function isManagedCopy(folder: string): Promise<boolean> {
  const marker = await readSmallFile(join(folder, MANAGED_COPY_MARKER)).catch(() => null)
  return marker !== null && marker.length > 0
}

export async function readMarker(folder: string, file: string): Promise<Record<string, unknown> | null> {
  const text = await readSmallFile(join(folder, file)).catch(() => '')
  const marker = parseJson(text)
  return isJsonObject(marker) ? marker : null
}
