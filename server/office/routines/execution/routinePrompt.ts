import { contextFilesOf, type Routine } from '../../../../contracts/routines/routine.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { ContextFiles } from '../definitions/contextFiles.ts'
import { getMailOutputConfig } from '../definitions/outputPath.ts'
import type { RoutineMemory } from '../definitions/routineMemory.ts'
import { RoutineServiceError } from '../errors.ts'

/** What earlier runs have learnt, as the memory offers it. */
export interface RoutineExperience {
  handle: string
  title: string
  summary: string
}

export interface RoutinePromptNeeds {
  memory: {
    /** What this routine may read; none where experiences are switched off. */
    listRoutineExperiences(routine: {
      /** The workspace's key: two folders can have one name. */
      workspaceId: string
      routineId: string
      runId: string
    }): RoutineExperience[] | Promise<RoutineExperience[]>
    /** Titles and handles alone: the agent fetches what it needs. Empty for none. */
    renderRoutineExperienceIndex(experiences: readonly RoutineExperience[]): string
    noteRoutineExperienceIndex(shown: {
      runId: string
      workspaceId: string
      routineId: string
      experiences: readonly RoutineExperience[]
    }): unknown
  }
}

export interface RoutinePrompt {
  prompt: string
  experienceCount: number
}

/** The same for the same definition, files and memory. */
export type BuildRoutinePrompt = (run: {
  runId: string
  projectName: string
  workspacePath: string
  task: Routine
}) => Promise<RoutinePrompt>

const MAIL_NOTE = [
  '## 关于本次结果的邮件交付\n\n',
  '你的最终回复会由系统按例行设定作为邮件正文发给固定收件人,你不需要、也不能自己发信。',
  '如果你认为这次结果有异常、数据不完整或需要人看过再发,请在最终回复末尾单独一行写 [needs-review],这封邮件会挂起等员工确认。',
  '职责没有完整做完(缺工具或输入、技能步骤没跑通、该出的成果没出)时同样必须写 [needs-review],不能把受阻说明当作正常结果发出。',
  '履职中想发给例行设定以外的人,只能用 draft_email 放进待发箱。',
].join('')
const MEMORY_HEADING = '## 你的工作记忆（来自过往履职与用户反馈）'

export function createBuildRoutinePrompt(
  { log }: Pick<Environment, 'log'>,
  needs: RoutinePromptNeeds,
  parts: Pick<ContextFiles, 'readContextFile'> & Pick<RoutineMemory, 'loadRoutineMemory'>,
): BuildRoutinePrompt {
  /** A run without what the memory adds is better than none. */
  async function orNothing<T>(what: string, work: () => T | Promise<T>, nothing: T): Promise<T> {
    try {
      return await work()
    } catch (error) {
      log.warn(`[Routines] A run begins without ${what}:`, messageOf(error))
      return nothing
    }
  }

  async function filesIn(workspacePath: string, { action }: Routine): Promise<string[]> {
    const texts: string[] = []
    for (const file of contextFilesOf(action) ?? []) {
      const content = await parts.readContextFile(workspacePath, file)
      texts.push(`## 文件: ${String(file)}\n\n\`\`\`\n${content}\n\`\`\``)
    }
    return texts
  }

  return async ({ runId, projectName, workspacePath, task }) => {
    if (!task.action?.prompt) throw new RoutineServiceError('Task prompt is required')
    const routine = { workspaceId: projectName, routineId: task.id, runId }
    const experiences = await orNothing(
      'its experiences',
      () => needs.memory.listRoutineExperiences(routine),
      [],
    )
    const index = experiences.length > 0 ? needs.memory.renderRoutineExperienceIndex(experiences) : ''
    if (index) {
      const note = () => needs.memory.noteRoutineExperienceIndex({ ...routine, experiences })
      await orNothing('a note of its experiences', note, null)
    }
    const memory = await orNothing('its memory', () => parts.loadRoutineMemory(workspacePath, task.id), null)
    const sections = [
      task.action.prompt,
      ...(await filesIn(workspacePath, task)),
      getMailOutputConfig(task.output) && MAIL_NOTE,
      index && `---\n\n${index}`,
      // The last: it ends with the clipped report of an earlier run.
      memory?.trim() && `${MEMORY_HEADING}\n\n${memory.trim()}`,
    ]
    return { prompt: sections.filter(Boolean).join('\n\n'), experienceCount: experiences.length }
  }
}
