import { stat } from 'node:fs/promises'
import { extname, resolve } from 'node:path'
import type { RoutineOutput } from '../../../../contracts/routines/routine.ts'
import { isRealPathInside } from '../../../base/files/pathInside.ts'
import { RoutineServiceError } from '../errors.ts'

const HINT = '保存位置要写成具体的文件路径(带扩展名,可用 {{date}}),例如 outputs/daily-report/{{date}}.md'

/** The part of an output that writes a file; null when nothing is written. */
export function getFileOutputConfig(output: RoutineOutput | null | undefined): RoutineOutput | null {
  if (output?.type === 'file') return output
  return output?.type === 'both' ? (output.file ?? output) : null
}

export const getMailOutputConfig = (output: RoutineOutput | null | undefined): RoutineOutput | null => {
  if (output?.type === 'email') return output
  return output?.type === 'both' ? (output.email ?? output) : null
}

export const endsWithSeparator = (path: string) => /[/\\]$/.test(path)

/** Why a result can't be saved there, for the employee and the model alike; null when it can. */
export async function describeOutputPathProblem(
  workspacePath: string,
  output: RoutineOutput | null | undefined,
): Promise<string | null> {
  const given = getFileOutputConfig(output)?.path
  const path = typeof given === 'string' ? given.trim() : ''
  if (!path) return null
  const refuse = (reason: string) => `保存位置「${given}」${reason}。${HINT}。`
  if (endsWithSeparator(path)) return refuse('是一个文件夹')
  if (!extname(path)) return refuse('没有文件扩展名,看起来是文件夹')
  const target = resolve(workspacePath, path)
  if (!(await isRealPathInside(workspacePath, target))) return refuse('不在工作空间内')
  const isFolder = await stat(target).then(
    (facts) => facts.isDirectory(),
    () => false,
  )
  return isFolder ? refuse('已经是一个文件夹') : null
}

export async function assertRoutineOutputPath(
  workspacePath: string,
  output: RoutineOutput | null | undefined,
): Promise<void> {
  const problem = await describeOutputPathProblem(workspacePath, output)
  if (problem) throw new RoutineServiceError(problem)
}
