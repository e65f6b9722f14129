/*
 * Makes the tools with which agents look at lessons and record what comes of them.
 * createAcademyServer returns a function that builds the list for one run: the assistant gets the
 * lesson state and the triage, any other actor the state and the two reports. All of them are made
 * by declare, which turns a result or an error into a tool answer and has note write the call to
 * the audit log. The classroom is loaded anew within a call, so no lesson data is kept here
 * between calls.
 */
import { z } from 'zod'
import { messageOf } from '../../../../base/errors.ts'
import type { Academy } from '../../../../office/academy/index.ts'
import type { MivoAuditLogger } from '../../../../office/assistant/index.ts'
import type { Onboarding } from '../../../../office/onboarding/index.ts'
import type { MakeTools, Runs } from '../../../runs/index.ts'
import { type BuiltInTool, defineBuiltInTool, type ToolAnnotations, toolAnswer } from '../../builtInTool.ts'
import { getSystemToolMetadata } from '../../registry/systemToolRegistry.ts'
import { isUsersTurn } from '../frame/isUsersTurn.ts'
import { READ_ONLY } from '../frame/toolCallLog.ts'

export interface AcademyServerNeeds {
  academy: Pick<Academy, 'loadClassroom'>
  onboarding: Pick<Onboarding, 'saveOnboardingPersonalization'>
  assistant: { mivoAuditLogger: Pick<MivoAuditLogger, 'note'> }
  runs: Pick<Runs, 'clearAllTriageScriptDecisions'>
}

const SERVER = 'academy'
/**
 * The default of declare: such a tool writes, but destroys nothing, and says that the same call
 * may be repeated.
 */
const RECORDS: ToolAnnotations = { readOnlyHint: false, destructiveHint: false, idempotentHint: true }

const lessonId = z.string().describe('课程 id')
const Check = z.object({ key: z.string(), passed: z.boolean(), evidence: z.string().optional() })

/** The classroom for agents: whoever teaches reports what the user has done, and the assistant how they want to begin. */
export function createAcademyServer(needs: AcademyServerNeeds): MakeTools {
  return ({ actor, turnRef }) => {
    const isAssistant = actor.type === 'mivo'
    // A function and not a value, so that the request is looked up at the time of the call and not
    // when the tools are made.
    const requestId = () => turnRef.request?.runId ?? null

    // Input is inferred from the schema, so act gets its fields typed without a second
    // declaration.
    const declare = <Input extends z.ZodRawShape>(
      name: string,
      description: string,
      inputSchema: Input,
      act: (input: z.infer<z.ZodObject<Input>>) => Promise<object>,
      annotations = RECORDS,
    ): BuiltInTool =>
      defineBuiltInTool(SERVER, {
        name,
        description,
        inputSchema,
        annotations,
        async handler(input) {
          try {
            const answer = toolAnswer({ ...(await act(input)) })
            await note(name, input)
            return answer
          } catch (error) {
            // A failure is written down before it is answered. It isn't thrown on: the agent gets
            // a refusal that it can read, with a general sentence if the error has no message.
            await note(name, input, messageOf(error))
            const refusal = { ok: false, error: messageOf(error) || '课堂工具执行失败' }
            return toolAnswer(refusal, { textOnly: true, isError: true })
          }
        },
      })

    // Only the lesson, the act and the choice go into the log, where given; the role, the goal and
    // the evidence stay out. A triage with the choice fresh gives "课堂：record_triage_choice fresh",
    // and a failed one ends in "（未成功）".
    async function note(tool: string, input: Record<string, unknown>, error?: string): Promise<void> {
      const { lessonId, act, choice } = input
      const about = [lessonId, act, choice].filter((part) => part !== undefined)
      // A tool that the registry doesn't know counts as one that writes.
      const operationImpact = getSystemToolMetadata(SERVER, tool)?.audit.operationImpact ?? 'read_write'
      await needs.assistant.mivoAuditLogger.note({
        action: `academy_${tool}`,
        actor: actor.userId || actor.type,
        scope: SERVER,
        summary: `课堂：${[tool, ...about].join(' ')}${error ? '（未成功）' : ''}`,
        metadata: { operationImpact, ...(about.length > 0 && { about }), ...(error && { error }) },
      })
    }

    const state = declare(
      'get_lesson_state',
      '查看课程的内容和进度。不给 lessonId 时列出所有课程。开始、继续或恢复上课时先调用。',
      { lessonId: lessonId.optional() },
      async ({ lessonId }) => {
        const classroom = await needs.academy.loadClassroom()
        const found = await classroom.getLessonState(lessonId)
        // Only whoever teaches opens a lesson.
        if (!isAssistant) {
          // Without a lessonId the state is a list of lessons, with one it is a single lesson;
          // both are brought to a list.
          const read = 'lessons' in found ? found.lessons : [found]
          // Lessons that have been started already aren't marked again. The state was read before
          // the marking.
          const ids = read.filter(({ status }) => status === 'not_started').map((lesson) => lesson.lessonId)
          await classroom.markLessonsOpened(ids, requestId())
        }
        return found
      },
      READ_ONLY,
    )
    if (isAssistant) {
      const triage = declare(
        'record_triage_choice',
        '记下用户想怎么开始：fresh 从零组建团队，direct 先自己看看；也记下用户说到的职务和眼下的目标。只按用户自己说的记。',
        {
          choice: z
            .string()
            .optional()
            .describe('fresh、diff 或 direct；只记职务或目标时不填，否则开场会重来'),
          role: z.string().optional().describe('用户做什么工作'),
          primaryGoal: z.string().optional().describe('用户眼下最想做成的事'),
        },
        async ({ choice = '', role, primaryGoal }) => {
          // Empty texts count as not given here, too.
          const isAboutUser = Boolean(role || primaryGoal)
          const answer: { triage?: object; personalization?: object } = {}
          // Models write an empty text for what they leave open.
          if (choice.trim() !== '' || !isAboutUser) {
            // A role without a choice leaves the triage alone. If nothing at all is given, the
            // empty choice still goes to recordTriage, which has to deal with it.
            const classroom = await needs.academy.loadClassroom()
            // Recorded first: if this throws, the earlier decisions aren't cleared and nothing
            // about the user is saved below.
            answer.triage = await classroom.recordTriage(choice, { via: 'model' })
            // Of the former choice nothing is left in any conversation.
            needs.runs.clearAllTriageScriptDecisions()
          }
          if (isAboutUser) {
            const user = { id: actor.userId }
            const said = { role, primaryGoal }
            answer.personalization = await needs.onboarding.saveOnboardingPersonalization(said, user)
          }
          return answer
        },
      )
      return [state, triage]
    }
    return [
      state,
      declare(
        'report_lesson_progress',
        '用户做完课程的一步、并且你核实过之后，上报这一步。用户的每条消息最多上报一个新步骤。',
        { lessonId, act: z.string().describe('这一步的 key'), evidence: z.string().optional() },
        async (input) => {
          const classroom = await needs.academy.loadClassroom()
          // Whose turn it is comes from the run, not from the model. These fields stand after the
          // input in the spread and so win over fields of the same name.
          const turn = { isUsersTurn: isUsersTurn(turnRef), requestId: requestId() }
          return classroom.reportProgress({ ...input, ...turn, binding: bindingOf() })
        },
      ),
      declare(
        'report_lesson_completion',
        '上报课程的完成检查。所有检查都通过时，课程就完成了。',
        { lessonId, checks: z.array(Check) },
        async (input) => {
          const classroom = await needs.academy.loadClassroom()
          // Unlike a report of progress, this one carries no request id.
          return classroom.reportCompletion({
            ...input,
            isUsersTurn: isUsersTurn(turnRef),
            binding: bindingOf(),
          })
        },
      ),
    ]

    /** Whoever reports is the teacher. */
    function bindingOf() {
      // Without both an employee and a project there is no binding, and null is passed. The
      // function can stand below the return because function declarations are hoisted.
      const { employeeId, employeeName, projectName } = actor
      if (!employeeId || !projectName) return null
      return {
        workspaceId: projectName,
        teacherEmployeeId: employeeId,
        ...(employeeName && { teacherName: employeeName }),
      }
    }
  }
}
