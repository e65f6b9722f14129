/*
 * Declares one tool whose handler has two outcomes. Without an approval it asks playbooks for a
 * preview and distils nothing; with one it has the playbook made, and done records it. Both ways
 * use the same request, built from the input, so that what is shown and what is made rest on the
 * same fields. The access check and the approval come from createAdministration.
 */
import { z } from 'zod'
import type { Playbooks } from '../../../../office/playbooks/index.ts'
import type { ToolServerRun } from '../../../runs/index.ts'
import type { createAdministration } from './administration.ts'

export interface DistillingToolNeeds {
  playbooks: Pick<Playbooks, 'distillPlaybook' | 'previewDistillation'>
}

/** With it the assistant makes a playbook of a workspace that has proved itself. */
export function createDistillingTool(
  { playbooks }: DistillingToolNeeds,
  { declare, takeApproval, preview, findWorkspace, done }: ReturnType<typeof createAdministration>,
  { actor: { userId } }: Pick<ToolServerRun, 'actor'>,
) {
  return declare(
    'distill_org_playbook',
    'Make a playbook of a workspace in which people have worked, with its knowledge, rules, skills, tool servers and employees, so that the same office can be set up elsewhere. Shows first what it would hold and how ready it is; go through the warnings and the review notice with the user, who then approves.',
    {
      workspaceId: z.string().describe('The key of a workspace'),
      employeeIds: z.array(z.string()).optional().describe('All who work there, unless some are named'),
      basePlaybookId: z
        .string()
        .optional()
        .describe('To make the next version of the playbook from which this workspace was set up'),
      playbookId: z.string().optional().describe('Small letters, digits and hyphens'),
      name: z.string().optional(),
      version: z.string().optional().describe('Such as 1.0.0; each one is packed once'),
      description: z.string().optional(),
      author: z.string().optional(),
      teaching: z
        .object({
          teacher: z.string().optional().describe('The id or name of an employee who is taken along'),
          helloWorld: z.string().optional().describe('The first small task for newcomers'),
          materials: z.array(z.object({ skill: z.string(), path: z.string() })).optional(),
        })
        .optional()
        .describe('Who shows newcomers around'),
      sinceDays: z.number().int().positive().optional().describe('How far back the figures go'),
      overwrite: z
        .boolean()
        .optional()
        .describe('Takes the place of a playbook of the same id, which is kept'),
    },
    async (input) => {
      // The user may have given an id or a display name; from here on the key is used, and
      // displayName serves only the sentence shown to the user. An unknown or ambiguous name
      // throws before anything is previewed.
      const { name: workspaceId, displayName } = await findWorkspace(input.workspaceId)
      // The fields are written out one by one, so a new field in the schema has no effect until it
      // is added here. The userId comes from the run and can't be set by the model.
      const request = {
        workspaceId,
        userId,
        employeeIds: input.employeeIds,
        basePlaybookId: input.basePlaybookId,
        playbookId: input.playbookId,
        name: input.name,
        version: input.version,
        description: input.description,
        author: input.author,
        teaching: input.teaching,
        sinceDays: input.sinceDays,
        overwrite: input.overwrite,
      }
      // The approval is looked up with the input as it came, not with the request, in which the
      // workspace is already resolved.
      if (!takeApproval('distill_org_playbook', input)) {
        const previewed = await playbooks.previewDistillation(request)
        const { playbook } = previewed
        // Name and version are taken from the preview, since the input may leave both open.
        const summaryLine = `把「${displayName}」整理成蓝图「${playbook.name}」${playbook.version}`
        // The summaryLine stands last, so a field of that name in the preview can't replace it.
        return preview({ action: 'distill_org_playbook', distilled: false, ...previewed, summaryLine })
      }
      // The release is split off, so that only the three fields picked below get into the answer,
      // whatever else it holds.
      const { release, ...written } = await playbooks.distillPlaybook(request)
      const { zipPath, sizeBytes, sha256 } = release
      // The log gets the resolved key and the manifest hash, by which an entry can be matched to
      // the playbook that was written.
      const metadata = { workspaceId, playbookId: written.playbookId, manifestHash: written.manifestHash }
      const summary = `Distilled blueprint ${written.playbookId}`
      return done('distill_org_playbook', summary, metadata, {
        ...written,
        release: { zipPath, sizeBytes, sha256 },
      })
    },
  )
}
