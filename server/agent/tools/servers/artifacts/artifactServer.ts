import { z } from 'zod'
import {
  isJsonObject,
  type JsonRecord,
  listOf,
  recordOf,
  stringOf,
  textOf,
} from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import type { Artifacts } from '../../../../records/artifacts/index.ts'
import type { MakeTools, ToolServerRun } from '../../../runs/index.ts'
import { sessionIdOf } from '../frame/sessionIdOf.ts'
import { createDeclareTool, createToolCallLog, READ_ONLY } from '../frame/toolCallLog.ts'
import { fittingArtifactAnswer } from './fittingArtifactAnswer.ts'

export interface ArtifactServerNeeds {
  artifacts: Pick<
    Artifacts,
    | 'archiveReview'
    | 'createArtifact'
    | 'getArtifactMediaSummary'
    | 'getRecentArtifactErrors'
    | 'getReviewState'
    | 'keepArtifact'
    | 'listArtifacts'
  >
}

const SERVER = 'artifact'

const CREATE = [
  'Publish a user-facing deliverable or inspectable output to the artifact workbench: generated files, large tables, reports, images, PDFs, spreadsheets, HTML previews.',
  'Do not use it for short answers, plans, small snippets, progress notes or transient diagnostics: those are plain text replies.',
  'With source.kind "data", source.data must be renderable: a complete self-contained HTML string (preferredPrimitive "html"), {columns, rows} or an array (preferredPrimitive "table"), or a Markdown string (preferredPrimitive "report"); other structured objects are rejected.',
  'A finished workspace file (source.kind "file", source.path) or a finished output directory (source.kind "directory", source.root, optional source.entry, default index.html or the entry named in the directory\'s mivo.deliverable.json) is submitted as one formal delivery: the host freezes the exact bytes, versions them and returns a receipt (delivery status published, pending, or failed with a reason).',
  'Call it only when the output is complete: later edits do not change the published version, a new submission publishes a new version. A multi-file deliverable lives in its own directory with relative paths between its files. Never write a version number or a final/draft status into the title or summary.',
].join(' ')

const source = z.object({
  kind: z.enum(['data', 'file', 'directory', 'artifact_json', 'data_ref']),
  data: z.unknown().optional().describe('For "data" and "artifact_json"'),
  path: z.string().optional().describe('Workspace-relative, for "file" and "artifact_json"'),
  root: z.string().optional().describe('Workspace-relative, for "directory"'),
  entry: z.string().optional().describe('The file with which a directory opens'),
  dataRef: z.string().optional().describe('For "data_ref", such as mivo-data://query/…'),
})

const limits = {
  limit: z.number().int().min(1).max(100).optional(),
  runId: z.string().optional().describe('Only of this routine run'),
  maxDepth: z.number().int().min(1).max(8).optional().describe('How deep folders are searched'),
}

const board = {
  artifactId: z.string().optional(),
  dedupeKey: z.string().optional().describe('The key with which the batch was created'),
  artifactType: z.string().optional(),
}

/** Lets an agent put its results in front of its user, and learn what became of them. */
export function createArtifactServer(
  { log }: Pick<Environment, 'log'>,
  needs: ArtifactServerNeeds,
): MakeTools {
  return (run) => {
    const { artifacts } = needs
    const { actor, scope, turnRef } = run
    const { workspacePath } = scope
    const { userId } = actor
    const declare = createDeclareTool(SERVER, createToolCallLog(log, SERVER, run), {
      input: ({
        source: given,
        artifactType = null,
        purpose = null,
        runId = null,
        limit = null,
        maxDepth = null,
      }) => ({
        sourceKind: textOf(recordOf(given).kind) || null,
        sourcePath: textOf(recordOf(given).path) || null,
        artifactType,
        purpose,
        runId,
        limit,
        maxDepth,
        contractContext: scope.artifactContractContext ? 'provided' : null,
      }),
      end: ({ items, mediaRefs, errors, contractValidation }) => {
        const list = [items, mediaRefs, errors].find(Array.isArray)
        return {
          resultSize: list ? list.length : null,
          contractValidation: summarizeValidation(contractValidation),
        }
      },
      failure: (error) => ({
        contractValidation: summarizeValidation(
          (error as { contractValidation?: unknown }).contractValidation,
        ),
      }),
    })

    /** Everything that decides what may be made, and to what it belongs, comes from the present turn. */
    async function create(input: JsonRecord): Promise<object> {
      const result = await artifacts.createArtifact({
        ...input,
        workspacePath,
        projectName: actor.projectName,
        actor: { userId, employeeId: actor.employeeId },
        runId: storedRunOf(turnRef),
        deliveryRun: scope.deliveryRun,
        contractContext: scope.artifactContractContext,
        triggerFacts: scope.artifactTriggerFacts,
      })
      if (!result.artifact) return result
      const { artifact, isKept } = await artifacts.keepArtifact(result.artifact, {
        projectName: actor.projectName,
        sessionId: sessionIdOf(turnRef),
        sourceTool: `mcp__${SERVER}__create_artifact`,
        isRenewed: result.refreshed !== undefined,
      })
      const created = textOf(artifact.artifactType) || textOf(input.artifactType)
      if (result.ok && created) scope.artifactRunLedger?.created.push(created)
      const fileNote = buildArtifactFileNote(artifact)
      const { ok, artifact: _, ...answer } = result
      const artifactId = artifact.id
      const whole = { ok, artifactId, ...answer, ...(fileNote && { fileNote }), artifact }
      return fittingArtifactAnswer(whole, { isKept })
    }

    return [
      declare(
        'create_artifact',
        CREATE,
        {
          source,
          artifactType: z.string().optional().describe('A business type that a skill or the user has named'),
          purpose: z.enum(['deliverable', 'review', 'progress', 'diagnostic']).optional(),
          preferredPrimitive: z.string().optional().describe('auto, report, table, html, image, file, …'),
          title: z.string().optional().describe('In the language of the conversation'),
          summary: z.string().optional().describe('One sentence'),
        },
        create,
        { readOnlyHint: false, destructiveHint: false, idempotentHint: false },
      ),
      declare(
        'list_artifacts',
        'List the artifacts of this workspace, newest first: those of its routine runs, and those that lie in it as files.',
        limits,
        (input) => artifacts.listArtifacts({ ...input, workspacePath, userId }),
      ),
      declare(
        'get_recent_artifact_errors',
        'Tell what went wrong lately with artifacts of this workspace: refused calls, missing pictures, failed runs.',
        limits,
        (input) => artifacts.getRecentArtifactErrors({ ...input, workspacePath, userId }),
      ),
      declare(
        'get_review_state',
        'Read how far the user is with a review workbench, with all verdicts. Name it by artifactId or dedupeKey; without either, all open workbenches of this workspace are listed.',
        board,
        (input) => artifacts.getReviewState({ ...input, workspacePath }),
      ),
      declare(
        'get_artifact_media_summary',
        'Summarise the pictures and films of the artifacts in this workspace, and which of them are missing.',
        { limit: limits.limit, maxDepth: limits.maxDepth },
        (input) =>
          artifacts.getArtifactMediaSummary({
            ...input,
            workspacePath,
            userId,
            projectName: actor.projectName,
          }),
      ),
      declare(
        'archive_review',
        'Close a review workbench for good, when the user is done with the batch or wants to begin it anew. Its verdicts stay readable by artifactId.',
        board,
        (input) => artifacts.archiveReview({ ...input, workspacePath }),
        { ...READ_ONLY, readOnlyHint: false, idempotentHint: true },
      ),
    ]
  }
}

function summarizeValidation(validation: unknown): JsonRecord | undefined {
  if (!isJsonObject(validation)) return undefined
  const { decision, mode, contractVersions, artifactType, purpose, issues } = validation
  const issueCodes = listOf(issues).map((issue) => recordOf(issue).code)
  return { decision, mode, contractVersions, artifactType, purpose, issueCodes }
}

/** The run whose results the workspace keeps; a conversation has none. */
function storedRunOf({ request }: ToolServerRun['turnRef']): string | null {
  if (request?.routineContext) return request.routineContext.runId
  return (request?.triggerType === 'delegated' && request.clientRequestId) || null
}

/** What the agent says of the files on a card: a title may name a version that isn't the one shown. */
function buildArtifactFileNote({ title, summary, fileRefs }: JsonRecord): string | null {
  const refs = listOf(fileRefs)
    .filter(isJsonObject)
    .filter(({ cite, version }) => stringOf(cite) !== '' && Number.isInteger(version))
  if (refs.length === 0) return null
  const versions = new Set(refs.map(({ version }) => Number(version)))
  const written = `${stringOf(title)} ${stringOf(summary)}`.matchAll(/第\s*(\d+)\s*版/g)
  const wrong = [...new Set([...written].map(([, number]) => Number(number)))].filter(
    (number) => !versions.has(number),
  )
  return [
    ...refs.map(
      ({ name, path, version, cite }) =>
        `这张卡引用的是「${stringOf(name) || stringOf(path)}」第 ${version} 版，向用户提到它时原样粘贴 ${cite}。`,
    ),
    wrong.length > 0
      ? `标题或摘要里写的是${wrong.map((number) => `第 ${number} 版`).join('、')}，与卡片引用的版本不符：向用户汇报时以上面的版本为准，并说明标题里的版本写错了。`
      : '',
    '不要向用户复述 source.kind、路径参数、校验和这类技术字段。',
  ].join('')
}
