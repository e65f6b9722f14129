import { basename } from 'node:path'
import { createAppPaths } from '../../base/appPaths.ts'
import { agentFolderName } from '../sessions/transcriptFolders.ts'

const paths = createAppPaths({ WORKSPACE_PATH: '/' })

/** The folder names under which the state of one workspace is filed, each kind at its own place. */
export type IdentityNames = [agent: string, dashed: string, key: string, state: string]

/** Without the folder, the key gives the same names, except for paths of more than 200 characters. */
export function identityNames(key: string, folder = `/${key}`): IdentityNames {
  return [agentFolderName(folder), `-${key}`, key, basename(paths.getProjectStateDir(key))]
}

const LONGEST_NAME_BYTES = 255

/**
 * Where the system itself files what it keeps of a workspace, from the folder above. What is a plain key at one place
 * may have characters at another that not every folder can have.
 */
export function stateFolders(key: string): [state: string, conversations: string] {
  const state = basename(paths.getProjectStateDir(key))
  const isTooLong = Buffer.byteLength(key) > LONGEST_NAME_BYTES
  return [`.system/projects/${state}`, `.claude/projects/${isTooLong ? state : key}`]
}

/** A key is stored in two forms, and the dash in front says nothing. */
export function stripLeadingDash(key: string): string {
  return key.startsWith('-') ? key.slice(1) : key
}
