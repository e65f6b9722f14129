/*
 * Keeps a log of failed or doubtful creations inside the workspace, one JSON object per line, and
 * reads it back. Writing appends at the end and cuts the file to its last lines once it has grown
 * too large; reading takes the tail and turns it round. Both therefore rely on the oldest entry
 * standing first.
 */
import { appendFile, mkdir, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { type JsonRecord, parseJson, recordOf, textOf } from '../../../base/data/jsonValues.ts'
import { writeFileAtomic } from '../../../base/files/atomicFile.ts'
import { isRealPathInside } from '../../../base/files/pathInside.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import { normalizePreferredPrimitive } from './vocabulary.ts'

/** A refused card leaves no file and no run behind; here stands what was wrong with it. */
const GATEWAY_ISSUE_LOG_RELATIVE = '.mivo/artifact-gateway-issues.jsonl'
/**
 * Bytes, measured after an append. The line limit applies only once this is passed: entries of 300
 * bytes would reach some 870 lines before the file is cut to 200.
 */
const LARGEST_LOG = 256 * 1024
const GATEWAY_ISSUE_LOG_MAX_LINES = 200

export interface GatewayIssue {
  level?: 'warning' | 'error'
  code?: string
  message: string
  primitive?: string | null
  artifactId?: string | null
}

/** Never fails: the log doesn't decide how a creation ends. */
export async function recordGatewayIssue(
  call: {
    workspacePath?: string | undefined
    artifactType?: string | null | undefined
    preferredPrimitive?: string | undefined
    source?: unknown
    runId?: string | null | undefined
  },
  issue: GatewayIssue,
): Promise<void> {
  if (!call.workspacePath || !issue.message) return
  // A missing preference would come out as "auto", so the entry uses this value only where the
  // call named one; "excel" is logged as "spreadsheet".
  const primitive = normalizePreferredPrimitive(call.preferredPrimitive)
  const entry = {
    at: new Date().toISOString(),
    level: issue.level === 'warning' ? 'warning' : 'error',
    code: issue.code || 'CREATE_FAILED',
    message: firstCharacters(issue.message, 600),
    artifactType: textOf(call.artifactType) || null,
    primitive: issue.primitive ?? (call.preferredPrimitive ? primitive : null),
    sourceKind: textOf(recordOf(call.source).kind) || null,
    artifactId: issue.artifactId ?? null,
    runId: call.runId ?? null,
  }
  try {
    const path = join(call.workspacePath, GATEWAY_ISSUE_LOG_RELATIVE)
    // Checked before the folder is made, because a link within the workspace could lead the log
    // out of it.
    if (!(await isRealPathInside(call.workspacePath, path))) return
    await mkdir(dirname(path), { recursive: true })
    // JSON escapes line breaks, so a message of several lines still takes one line here.
    await appendFile(path, `${JSON.stringify(entry)}\n`)
    if ((await stat(path)).size <= LARGEST_LOG) return
    const kept = (await linesOf(path)).slice(-GATEWAY_ISSUE_LOG_MAX_LINES)
    await writeFileAtomic(path, kept.map((line) => `${line}\n`).join(''))
  } catch {}
}

/** The newest first. */
export async function readGatewayIssues(workspacePath: string, most: number): Promise<JsonRecord[]> {
  const lines = await linesOf(join(workspacePath, GATEWAY_ISSUE_LOG_RELATIVE)).catch(() => [])
  // Entries without a message drop out after the cut, so fewer than `most` may come back.
  return lines
    .slice(-most)
    .reverse()
    .map((line) => recordOf(parseJson(line)))
    .filter((entry) => entry.message !== undefined)
}

const linesOf = async (path: string) =>
  (await readSmallFile(path)).split('\n').filter((line) => line.trim() !== '')
