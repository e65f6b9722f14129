import { mkdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { textOf } from '../../base/data/jsonValues.ts'
import { writeFileAtomic } from '../../base/files/atomicFile.ts'
import { entryAt } from '../../base/files/pathExists.ts'
import type { Routines } from '../routines/index.ts'
import type { OnboardingState, Personalization } from './onboardingState.ts'
import { starterFilesOf, starterRoutinesOf } from './starterKitTexts.ts'

export interface StarterKitNeeds {
  routines: Pick<Routines, 'addStarterRoutines' | 'isRoutineHostingAvailable'>
}

/** What a workspace got to begin with, or why it got nothing. */
export interface StarterKitResult {
  applied: boolean
  skipped: boolean
  kitId: string
  targetPath: string
  generatedFiles: { relativePath: string; absolutePath: string; created: boolean }[]
  /** Of the routines that weren't there yet. */
  createdTaskIds: string[]
  appliedAt?: string
  startMode?: string
  role?: string
  primaryGoal?: string
}

export const DEFAULT_KIT = 'workspace-guide'

/** Gives a folder two texts to begin with, and a workspace two routines. What is there already stays as it is. */
export async function applyOnboardingStarterKit(
  { routines }: StarterKitNeeds,
  kit: {
    folder: string
    isWorkspace: boolean
    /** Where it is written down, once for an installation. */
    manifestDir: string
    personalization: Partial<Personalization>
    previous: OnboardingState['starterKit']
  },
): Promise<StarterKitResult> {
  const { folder, isWorkspace, manifestDir, previous } = kit
  const { role, primaryGoal, startMode, starterKit } = kit.personalization
  const facts = {
    kitId: textOf(starterKit) || DEFAULT_KIT,
    startMode: textOf(startMode) || 'chat',
    role: textOf(role),
    primaryGoal: textOf(primaryGoal),
  }
  const { kitId } = facts
  if (previous?.applied && previous.kitId === kitId && previous.targetPath === folder) return previous

  await mkdir(folder, { recursive: true })
  const generatedFiles = []
  const files = starterFilesOf({ ...facts, workspaceName: basename(folder) || 'Workspace' })
  for (const [relativePath, content] of files) {
    const absolutePath = join(folder, relativePath)
    const created = await writeOnce(absolutePath, content)
    generatedFiles.push({ relativePath, absolutePath, created })
  }
  // Elsewhere they would show as something that this machine doesn't do.
  const hasRoutines = isWorkspace && routines.isRoutineHostingAvailable()
  const createdTaskIds = hasRoutines
    ? await routines.addStarterRoutines(folder, starterRoutinesOf(kitId))
    : []
  const result: StarterKitResult = {
    applied: true,
    skipped: false,
    ...facts,
    targetPath: folder,
    appliedAt: new Date().toISOString(),
    generatedFiles,
    createdTaskIds,
  }
  await writeOnce(join(manifestDir, 'starter-kit.json'), JSON.stringify(result, null, 2))
  return result
}

/**
 * False where something stands already, be it a link that leads nowhere. Half a text would be taken for the user's own
 * from then on.
 */
async function writeOnce(path: string, content: string): Promise<boolean> {
  if (await entryAt(path)) return false
  await writeFileAtomic(path, content)
  return true
}
