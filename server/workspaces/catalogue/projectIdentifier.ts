import { randomUUID } from 'node:crypto'

export interface ProjectIdentifier {
  id: string
  /** The new folder directly below the workspace root. */
  folderName: string
  displayName: string
}

const LONGEST_PART = 20

/** Only the name itself means the assistant's workspace; "Mivo 报表" is a person's own. */
export function isMivoName(name: unknown): boolean {
  return typeof name === 'string' && name.trim().toLowerCase() === 'mivo'
}

/** What a new workspace is called, on disk and on screen. */
export function createProjectIdentifier(
  name: string | null | undefined,
  id: string = randomUUID().slice(0, 8),
): ProjectIdentifier {
  const displayName = name?.trim()
  if (!displayName) return { id, folderName: `project-${id}`, displayName: `Project ${id.toUpperCase()}` }
  if (isMivoName(displayName)) return { id, folderName: 'mivo', displayName }
  return { id, folderName: `${folderPart(displayName)}-${id}`, displayName }
}

/** The letters that every file system and shell takes. The cut comes last and may leave a "-" at the end. */
function folderPart(name: string): string {
  const part = name
    .replace(/[^A-Za-z0-9_\s]/g, '')
    .replace(/\s+/g, '-')
    .replace(/^-+|-+$/g, '')
    .toLowerCase()
    .slice(0, LONGEST_PART)
  return part || 'project'
}
