/*
 * Passes questions about review workbenches on to the artifact types, which hold the state and do
 * the work. Each method first has its input read and its workspace checked, then asks the named
 * type, or the types one after another until one answers. Where none answers, the caller gets a
 * plain result with a notice or a reason, not an exception; exceptions are for input that cannot
 * be used.
 */
import { textOf } from '../../../base/data/jsonValues.ts'
import { normalizeWorkspacePath, refusal } from '../gateway/workspacePaths.ts'
import type { ArtifactTypeManifest, VerdictSource } from '../types/manifest.ts'
import type { ArtifactTypes } from '../types/registry.ts'

interface Named {
  workspacePath: string
  artifactId?: string | null | undefined
  dedupeKey?: string | null | undefined
  artifactType?: string | undefined
}

/** The workbenches on which people decide something, whichever type they are of. */
export interface Reviews {
  getReviewState(named: Named): Promise<object>
  /** Refused where no open workbench takes them, so that whoever has them keeps them. */
  recordReviewVerdicts(
    submission: Omit<Named, 'dedupeKey'> &
      VerdictSource & {
        verdicts: unknown
        /** In which the person has decided. */
        interactionId?: string | null | undefined
        projectName?: string | null | undefined
      },
  ): Promise<{ ok: boolean }>
  /** Closes a batch: what was decided stays, and its key is free again. */
  archiveReview(named: Named): Promise<{ ok: boolean }>
}

/**
 * Used when an id or key was given and nothing matched; NO_BOARDS is for a question about the
 * workspace as a whole.
 */
const NO_BOARD =
  'No review workbench matches this artifact id / dedupeKey in this workspace. It was never created here, it was created before review state was tracked, or it has been archived — create it (passing dedupeKey) if the user still needs the review.'
const NO_BOARDS = 'No review workbench has been created in this workspace yet.'
const NOTHING_TO_ARCHIVE =
  'No open review workbench matches this artifact id / dedupeKey in this workspace (never created here, created before review state was tracked, or already archived). Nothing to archive — creating with this dedupeKey will build a new workbench.'

export function createReviews({ getArtifactTypeModule, listArtifactTypeModules }: ArtifactTypes): Reviews {
  /** The first answer of a type, or of the one that is named. */
  async function ask<Answer extends object>(
    artifactType: string | undefined,
    question: (module: ArtifactTypeManifest) => Promise<Answer | null> | undefined,
  ): Promise<{ artifactType: string; answer: Answer } | null> {
    // A named type is the sole one asked, even if another would have an answer. An unknown name
    // gives no answer, like a type that does not know the workbench.
    const modules = artifactType ? [getArtifactTypeModule(artifactType)] : listArtifactTypeModules()
    for (const module of modules) {
      // The types are asked in turn and not at once: the first answer ends the loop, so later
      // types are not asked to record or archive the same thing.
      const answer = (module && (await question(module))) ?? null
      // An empty list is no answer, or the first type without open workbenches would hide those of
      // the next.
      if (module && answer && !(Array.isArray(answer) && answer.length === 0)) {
        return { artifactType: module.artifactType, answer }
      }
    }
    return null
  }

  async function read({ workspacePath, artifactId, dedupeKey }: Named) {
    // Called for its refusal alone; the types get the path as the caller wrote it. Empty ids
    // become undefined, so that the checks below treat them as not given.
    await normalizeWorkspacePath(workspacePath)
    return {
      workspacePath,
      artifactId: textOf(artifactId) || undefined,
      dedupeKey: textOf(dedupeKey) || undefined,
    }
  }

  return {
    async getReviewState(named) {
      const asked = await read(named)
      const found = await ask(named.artifactType, (module) => module.readReviewState?.(asked))
      if (!found) {
        const notice = asked.artifactId || asked.dedupeKey ? NO_BOARD : NO_BOARDS
        return { ok: true, state: null, items: [], notice }
      }
      const { artifactType, answer } = found
      // A type answers with a list or with a single state, and the shape of the answer decides
      // under which name it is returned.
      return { ok: true, artifactType, ...(Array.isArray(answer) ? { items: answer } : { state: answer }) }
    },

    async recordReviewVerdicts({ verdicts, artifactType, interactionId, projectName, ...submission }) {
      const { workspacePath, artifactId } = await read(submission)
      if (!artifactId) throw refusal('artifactId is required')
      // An interactionId goes before a confirmationRef, while projectName is used just where no
      // workspaceId is given. Empty texts count as missing in both.
      const found = await ask(artifactType, (module) =>
        module.recordVerdicts?.({
          workspacePath,
          artifactId,
          payload: { verdicts },
          confirmedBy: submission.confirmedBy ?? null,
          confirmationRef: interactionId || submission.confirmationRef || null,
          workspaceId: submission.workspaceId || projectName || null,
          sessionActor: submission.sessionActor ?? null,
        }),
      )
      if (!found) return { ok: false, reason: 'unknown_artifact', artifactId }
      // The type's answer is spread last, so its own fields can replace ok and artifactType.
      return { ok: true, artifactType: found.artifactType, ...found.answer }
    },

    async archiveReview(named) {
      const asked = await read(named)
      const { artifactId, dedupeKey } = asked
      // Without either of them a type could not tell which batch is meant, and closing one is not
      // to be left to a guess.
      if (!artifactId && !dedupeKey) throw refusal('artifactId or dedupeKey is required')
      const found = await ask(named.artifactType, (module) => module.archiveReview?.(asked))
      if (found) return { ok: true, artifactType: found.artifactType, state: found.answer }
      // Repeats just what was given, so that no empty field appears in the answer.
      const about = { ...(artifactId && { artifactId }), ...(dedupeKey && { dedupeKey }) }
      return { ok: false, reason: 'unknown_artifact', ...about, notice: NOTHING_TO_ARCHIVE }
    },
  }
}
