import { join } from 'node:path'
import type { AppPaths } from '../../../base/appPaths.ts'

/** Whose master data is meant. The folder, when it is given, stands in for that user's own. */
export interface MasterDataPlace {
  userId?: string | null | undefined
  masterRoot?: string | undefined
}

/** The folder in which a user's skills keep master data, and in which the system leaves its datasets as files. */
export function masterDataRoot(paths: AppPaths, { userId, masterRoot }: MasterDataPlace): string {
  return masterRoot ?? join(paths.getUserDataDir(userId ?? undefined), 'master-data')
}
