import { stat } from 'node:fs/promises'
import { extname, relative, resolve, sep } from 'node:path'
import type { RoutineOutput } from '../../../../contracts/routines/routine.ts'
import type { Environment } from '../../../base/environment.ts'
import { isPathInside, resolveLinks } from '../../../base/files/pathInside.ts'
import {
  HANDED_IN_DIRS,
  isControlPlane,
  SYSTEM_STATE_DIRS,
  SYSTEM_STATE_FILES,
} from '../../../base/files/systemPaths.ts'
import { RoutineServiceError } from '../errors.ts'
import { TASK_DIR_NAME } from '../store/runStore.ts'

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

export interface OutputPaths {
  /** Fails where a result can't be saved, with words for the employee and the model alike. */
  assertRoutineOutputPath(workspacePath: string, output: RoutineOutput | null | undefined): Promise<void>
  /** Where a run writes: links and folders may have changed since the definition was accepted. */
  resolveOutputPath(workspacePath: string, path: string): Promise<string>
}

/** Whoever writes there decides what agents, routines and git do from then on, or who may write to the workspace. */
const SYSTEMS_OWN: readonly string[] = [
  ...SYSTEM_STATE_DIRS,
  ...HANDED_IN_DIRS,
  ...SYSTEM_STATE_FILES,
  '.git',
]
/** Except for these, which routines fill by themselves. */
const KEPT_RESULTS = `${TASK_DIR_NAME}/archive/`

export function createOutputPaths({ paths }: Pick<Environment, 'paths'>): OutputPaths {
  /** Why nothing may be written there; null when it may. */
  async function whyClosed(workspacePath: string, target: string): Promise<string | null> {
    const [root, real, mivo] = await Promise.all(
      [workspacePath, target, paths.getMivoDir()].map(resolveLinks),
    )
    if (!isPathInside(root!, real!)) return '不在工作空间内'
    const way = relative(root!, real!).split(sep).join('/').toLowerCase()
    if (way.startsWith(KEPT_RESULTS)) return null
    const isClosed = way.split('/').some((name) => SYSTEMS_OWN.includes(name)) || isControlPlane(mivo!, real!)
    return isClosed ? '属于系统自身的文件夹' : null
  }

  async function describeOutputPathProblem(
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
    const reason = await whyClosed(workspacePath, target)
    if (reason) return refuse(reason)
    const isFolder = await stat(target).then(
      (facts) => facts.isDirectory(),
      () => false,
    )
    return isFolder ? refuse('已经是一个文件夹') : null
  }

  return {
    async assertRoutineOutputPath(workspacePath, output) {
      const problem = await describeOutputPathProblem(workspacePath, output)
      if (problem) throw new RoutineServiceError(problem)
    },

    async resolveOutputPath(workspacePath, path) {
      const target = resolve(workspacePath, path)
      const reason = await whyClosed(workspacePath, target)
      if (reason) throw new RoutineServiceError(`保存位置「${path}」${reason}，结果没有保存。`)
      return target
    },
  }
}
