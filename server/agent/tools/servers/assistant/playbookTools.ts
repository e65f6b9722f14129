/*
 * Declares three tools that list playbooks, set up an office from one, and bring an applied one up
 * to date. Applying and updating each have two passes through the same handler: without approval
 * it computes a plan and answers with a preview, and with approval it takes the agreed plan id and
 * carries the plan out. The playbook is loaded again in both passes, and the work runs inside
 * `talkingAbout`, which ties it to the current conversation. A plan that isn't ready, or that
 * leaves nothing to build, is answered without asking for confirmation.
 */
import { z } from 'zod'
import type { Academy } from '../../../../office/academy/index.ts'
import type { Assistant } from '../../../../office/assistant/index.ts'
import type { PlaybookRecord, Playbooks } from '../../../../office/playbooks/index.ts'
import type { Confirmations } from '../../../permissions/index.ts'
import type { ToolServerRun } from '../../../runs/index.ts'
import { toolAnswer } from '../../builtInTool.ts'
import { READ_ONLY } from '../frame/toolCallLog.ts'
import type { AdministrationNeeds, createAdministration } from './administration.ts'

/**
 * Extends the needs of the administration helpers, whose functions createPlaybookTools receives
 * ready-made as its second argument.
 */
export interface PlaybookToolsNeeds extends AdministrationNeeds {
  academy: Pick<Academy, 'loadClassroom'>
  assistant: AdministrationNeeds['assistant'] & Pick<Assistant, 'associateBlueprintConversation'>
  permissions: AdministrationNeeds['permissions'] & Pick<Confirmations, 'confirmationInstruction'>
  playbooks: Pick<
    Playbooks,
    | 'buildPlaybook'
    | 'describePlaybooks'
    | 'loadPlaybook'
    | 'planPlaybook'
    | 'planPlaybookUpdate'
    | 'updatePlaybook'
  >
}

const playbookId = z.string().describe('As list_org_playbooks names it')
/**
 * Optional because the first call, which asks for the preview, has no plan yet.
 */
const planId = z.string().optional().describe('Of the preview that the user has agreed to')
const NOT_READY = '请先处理预览中的冲突、缺口或基线核对事项'

/** With these the assistant sets up a whole office, and brings it up to date. */
export function createPlaybookTools(
  needs: PlaybookToolsNeeds,
  { declare, takeApproval, agreedPlanId, preview, done }: ReturnType<typeof createAdministration>,
  { actor }: Pick<ToolServerRun, 'actor'>,
) {
  const { academy, assistant, permissions, playbooks } = needs
  const { userId } = actor

  /** The assistant doesn't begin to talk about it by itself meanwhile. */
  async function talkingAbout<T>(
    playbook: PlaybookRecord,
    options: { isFirst: boolean },
    act: () => Promise<T>,
  ): Promise<T> {
    const { conversationId, projectName } = actor
    const talk = { conversationId, projectName }
    // The association is made before `act` starts, and the returned function ends it.
    const leave = assistant.associateBlueprintConversation(playbook, talk, options)
    try {
      // The `await` keeps the association up until the work is finished. With a bare `return
      // act()`, the `finally` would run as soon as the promise existed.
      return await act()
    } finally {
      // Runs after a failure as well, so a rejected plan or build doesn't leave the conversation
      // associated.
      leave()
    }
  }

  return [
    declare(
      'list_org_playbooks',
      'List the playbooks from which an office can be set up, and which of them are applied here.',
      {},
      async () => {
        const listed = await playbooks.describePlaybooks()
        // A shadowed playbook counts as neither effective, invalid nor cloud, but it stays in the
        // returned list. With five listed and two shadowed, `count` is 3 and `shadowed` is 2.
        const effective = listed.filter((playbook) => !playbook.shadowedBy)
        const summary = {
          count: effective.length,
          invalid: effective.filter(({ valid }) => !valid).length,
          cloud: effective.filter(({ source }) => source === 'cloud').length,
          shadowed: listed.length - effective.length,
        }
        return done('list_org_playbooks', 'Mivo listed org playbooks', summary, {
          playbooks: listed,
          summary,
        })
      },
      { annotations: READ_ONLY },
    ),

    declare(
      'apply_org_playbook',
      'Set up the workspaces, employees, skills and tools of a playbook. Shows first what would happen; the user approves. What stands already is used and never overwritten; after a failure it goes on from there. Afterwards tell the user the userFacingNotes word for word.',
      { playbookId, planId, manifestHash: z.string().optional().describe('Of the same preview') },
      async (input) => {
        const playbook = await playbooks.loadPlaybook(input.playbookId)
        return talkingAbout(playbook, { isFirst: true }, async () => {
          // `agreedPlanId` is asked only once the approval has been taken; everything after this
          // block belongs to the preview.
          if (takeApproval('apply_org_playbook', input)) {
            const planId = agreedPlanId('apply_org_playbook', input)
            const built = await playbooks.buildPlaybook(playbook, { planId, actor: userId, userId })
            return toolAnswer({ ok: true, executed: true, data: built })
          }
          // The measured time covers planning and the loading of the classroom, since the duration
          // is worked out when the event is put together.
          const startedAt = performance.now()
          const plan = await playbooks.planPlaybook(playbook, { userId })
          const { recordAcademyEvent } = await academy.loadClassroom()
          // A plan has three outcomes: ready with something to build is "ready", ready with
          // nothing to build is "applied", and not ready is "blocked". The event is awaited, so a
          // rejection here fails the preview too.
          await recordAcademyEvent({
            name: 'playbook_previewed',
            playbookId: playbook.id,
            outcome: plan.ready ? (plan.needsBuild ? 'ready' : 'applied') : 'blocked',
            durationMs: Math.round(performance.now() - startedAt),
          })
          const { manifestHash } = playbook
          const { name } = plan.summary.playbook
          // `planFacts` below picks `planId` and `manifestHash` out by these names, which are also
          // the names of the inputs, so they have to be renamed together.
          const data = { action: 'apply_org_playbook', plan, planId: plan.id, manifestHash }
          // Only this case asks the user to confirm. The tool programs are named in the summary
          // line when there are some; otherwise that part is left out.
          if (plan.ready && plan.needsBuild) {
            const tools = plan.summary.toolServers
            const started = tools.length > 0 ? `；会用到这些工具程序：${tools.join('；')}` : ''
            return preview({ ...data, summaryLine: `组建「${name}」：${plan.summary.scale}${started}` })
          }
          // Two cases remain: the office is already set up, or blockers stand in the way and are
          // listed. Both are answered as ok, with nothing executed and nothing to confirm.
          const message = plan.ready
            ? `「${name}」已经组建好了，没有要做的事；想恢复蓝图的设置，请预览 update_org_playbook`
            : `现在还不能组建：${plan.blockers.join('；')}`
          const nothingToConfirm = { executed: false, stage: 'preview', requiresConfirmation: false }
          return toolAnswer({ ok: true, ...nothingToConfirm, data: { ...data, message } })
        })
      },
      { planFacts: (_, { planId, manifestHash }) => ({ echo: { planId, manifestHash } }) },
    ),

    declare(
      'update_org_playbook',
      'Bring a playbook that is applied here to the release that is there now. What people have changed stays; where both have changed something, ask the user, and hand their choice in as a resolution. Shows first what would happen; the user approves.',
      {
        playbookId,
        resolutions: z
          .record(z.string(), z.enum(['local', 'target']))
          .optional()
          .describe(
            'By the path of each conflict: "local" keeps what is there, "target" takes the playbook’s',
          ),
        rebuildBaseline: z.boolean().optional().describe('Compare anew where nobody knows what was applied'),
        recovery: z.boolean().optional().describe('Go back to what stood before an update that has failed'),
        acknowledgeVersionChange: z
          .boolean()
          .optional()
          .describe('The user knows that it is an older or unnamed version'),
        planId,
      },
      async (input) => {
        const playbook = await playbooks.loadPlaybook(input.playbookId)
        return talkingAbout(playbook, { isFirst: false }, async () => {
          const { id, manifest, manifestHash } = playbook
          if (takeApproval('update_org_playbook', input)) {
            const planId = agreedPlanId('update_org_playbook', input)
            const result = await playbooks.updatePlaybook(playbook, { planId, actor: userId })
            // The status comes from the result of the update, so the metadata shows how it ended
            // and not merely that it was approved.
            const metadata = { planId, manifestHash, status: result.status }
            return done('update_org_playbook', `Updated blueprint ${id}`, metadata, result, {
              executed: true,
            })
          }
          const { resolutions = {}, rebuildBaseline, recovery, acknowledgeVersionChange } = input
          // The choices shape the plan, not the execution: the approved call passes only the plan
          // id and the actor. A changed resolution therefore needs a new preview. Comparing with
          // `true` turns flags left out into false.
          const plan = await playbooks.planPlaybookUpdate(playbook, {
            resolutions,
            rebuildBaseline: rebuildBaseline === true,
            recovery: recovery === true,
            acknowledgeVersionChange: acknowledgeVersionChange === true,
            actor: userId,
          })
          const targetVersion = manifest.meta.version
          const named = { playbookId: id, playbook: { name: manifest.meta.name }, targetVersion }
          const data = { action: 'update_org_playbook', planId: plan.id, ...named, plan }
          // The general message only says that conflicts, gaps or baseline questions must be
          // settled first; the details are in `plan`, which goes along.
          if (!plan.ready) {
            const notReady = { executed: false, stage: 'preview', requiresConfirmation: false }
            return toolAnswer({ ok: true, ...notReady, data: { ...data, message: NOT_READY } })
          }
          // The plan's id is written into the instruction so that the confirming call can name
          // this very plan; for a plan p1 it reads planId="p1".
          const way = ` Confirm with planId="${plan.id}" and dryRun=false.`
          return preview(data, permissions.confirmationInstruction() + way)
        })
      },
      { planFacts: (_, preview) => ({ echo: { planId: preview.planId } }) },
    ),
  ]
}
