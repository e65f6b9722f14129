import { join } from 'node:path'
import { createAppPaths } from '../../base/appPaths.ts'
import { isJsonObject, recordOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, codeOf } from '../../base/errors.ts'
import type { StarterKitResult } from './starterKit.ts'

const CEREMONY_STATUSES = ['pending', 'done', 'skipped'] as const
type CeremonyStatus = (typeof CEREMONY_STATUSES)[number]

/** The welcome: whether somebody still has to get it. */
export interface Ceremony {
  status: CeremonyStatus
  at: string
  /** The user was here before, and only chooses once more. */
  reentry?: true
}

export interface Personalization {
  completed: boolean
  role: string
  primaryGoal: string
  startMode: string
  starterKit: string
}

/** How far one user has come on the way in. */
export interface OnboardingState {
  completed: boolean
  completedAt: string | null
  dismissedByUser: boolean
  providerSkipped: boolean
  capabilitiesSkipped: boolean
  personalizationDeferred: boolean
  workspacePath: string
  enabledCapabilities: string[]
  personalization: Partial<Personalization>
  starterKit: StarterKitResult | null
  /** Null is of earlier releases, which had none: then it is over. */
  ceremony: Ceremony | null
}

interface Document {
  version: number
  users: Record<string, Partial<OnboardingState>>
  /** Of whoever has chosen this data folder while the server worked on another one, which has other accounts. */
  waiting?: Partial<OnboardingState> | undefined
}

const VERSION = 2
/** Whoever works here without an account never takes what waits for somebody. */
const NOBODY = 'default'

export const userKeyOf = (user: { id?: unknown } | null | undefined) => String(user?.id ?? NOBODY)

export function buildCeremonyPatch(given: string, { reentry }: { reentry?: unknown } = {}): Ceremony {
  const status = CEREMONY_STATUSES.find((known) => known === given)
  if (status) return { status, at: new Date().toISOString(), ...(reentry === true && { reentry }) }
  throw new AppError('CEREMONY_STATUS_INVALID', '未知的仪式状态（合法值：pending|done|skipped）', {
    statusCode: 400,
    details: { retryable: false },
  })
}

export const isCeremonyPending = ({ completed, ceremony }: OnboardingState) =>
  completed && ceremony?.status === 'pending'

/** Kept in the data folder, for each of its users. */
export interface OnboardingStates {
  loadOnboardingState(userKey: string): Promise<OnboardingState>
  /** A function makes the changes out of what is there by then. */
  saveOnboardingState(
    patch: Partial<OnboardingState> | ((state: OnboardingState) => Partial<OnboardingState>),
    userKey: string,
  ): Promise<OnboardingState>
  /** For a folder on which the next server works: whoever signs in there first has come in already. */
  markOnboardingCompletedForWorkspace(root: string, patch: Partial<OnboardingState>): Promise<void>
  /** A new workspace in its place begins with nothing of it. */
  forgetWorkspace(folder: string): Promise<void>
}

export function createOnboardingStates({
  paths,
  stateFiles,
}: Pick<Environment, 'paths' | 'stateFiles'>): OnboardingStates {
  const path = (folder = paths.getSystemOnboardingDir()) => join(folder, 'state.json')
  const change = (file: string, apply: (document: Document) => void): Promise<Document> =>
    stateFiles.update(
      file,
      (stored) => {
        const document = toDocument(stored)
        apply(document)
        return document
      },
      { damaged: 'setAside' },
    )

  /** With a damaged one nobody would get in: it is set aside, and its users come in once more. */
  async function read(): Promise<Document> {
    try {
      return toDocument(await stateFiles.read(path()))
    } catch (error) {
      if (codeOf(error) !== 'STATE_FILE_DAMAGED') throw error
      return change(path(), () => {})
    }
  }

  return {
    async loadOnboardingState(userKey) {
      const document = await read()
      if (!document.waiting || userKey === NOBODY) return stateOf(document, userKey)
      const taken = await change(path(), (document) => {
        const own = stateOf(document, userKey)
        if (!own.completed) document.users[userKey] = { ...own, ...document.waiting }
        document.waiting = undefined
      })
      return stateOf(taken, userKey)
    },

    async saveOnboardingState(patch, userKey) {
      const saved = await change(path(), (document) => {
        const before = stateOf(document, userKey)
        document.users[userKey] = { ...before, ...(typeof patch === 'function' ? patch(before) : patch) }
      })
      return stateOf(saved, userKey)
    },

    async markOnboardingCompletedForWorkspace(root, patch) {
      const folder = createAppPaths({ WORKSPACE_PATH: root }).getSystemOnboardingDir()
      const completed = { completed: true, completedAt: new Date().toISOString(), workspacePath: root }
      await change(path(folder), (document) => {
        document.waiting = { ...completed, ...patch }
      })
    },

    async forgetWorkspace(folder) {
      // A damaged file leads nobody there, and must not keep the workspace.
      if (!(await stateFiles.read(path()).catch(() => null))) return
      await change(path(), ({ users }) => {
        for (const state of Object.values(users)) {
          if (state.starterKit?.targetPath === folder) state.starterKit = null
          if (state.workspacePath === folder) state.workspacePath = ''
        }
      })
    },
  }
}

function toDocument(stored: unknown): Document {
  const { version, users, waiting, ...others } = recordOf(stored)
  return {
    ...others,
    version: Math.max(Number(version) || 0, VERSION),
    users: recordOf(users) as Document['users'],
    ...(isJsonObject(waiting) && { waiting }),
  }
}

const stateOf = ({ users }: Document, userKey: string): OnboardingState => ({
  completed: false,
  completedAt: null,
  dismissedByUser: false,
  providerSkipped: false,
  capabilitiesSkipped: false,
  personalizationDeferred: false,
  workspacePath: '',
  enabledCapabilities: [],
  personalization: {},
  starterKit: null,
  ceremony: null,
  ...(Object.hasOwn(users, userKey) && users[userKey]),
})
