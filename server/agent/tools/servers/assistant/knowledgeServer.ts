/*
 * Lets the assistant see how a workspace is used, suggest a skill from that, and publish a drafted
 * skill. The first two tools only read: they combine the workspace record with session summaries
 * and, for the analysis, the descriptions of installed skills. Publishing needs an approval and is
 * bound to a draft revision: `planFacts` supplies the hash of the draft tree, and the approved
 * handler reads it back through `planOf` and passes it to `publishSkill`.
 */
import { z } from 'zod'
import type { Assistant } from '../../../../office/assistant/index.ts'
import type { Skills } from '../../../../office/skills/index.ts'
import type { Sessions } from '../../../../workspaces/sessions/index.ts'
import type { Confirmations } from '../../../permissions/index.ts'
import type { MakeTools } from '../../../runs/index.ts'
import { READ_ONLY } from '../frame/toolCallLog.ts'
import { type AdministrationNeeds, createAdministration } from './administration.ts'

/**
 * Each member is joined with its administration counterpart, so one object can serve both
 * `createAdministration` and the tools here.
 */
export interface KnowledgeServerNeeds extends AdministrationNeeds {
  assistant: AdministrationNeeds['assistant'] & Pick<Assistant, 'mivoSkillService'>
  permissions: AdministrationNeeds['permissions'] & Pick<Confirmations, 'confirmationInstruction'>
  sessions: Pick<Sessions, 'getSessionsSummary'>
  skills: Pick<Skills, 'listInstalledSkills'>
}

/**
 * Caps the skills that are listed, not the count: with 30 installed, the answer lists 20 and the
 * metadata says 30.
 */
const SKILLS_SHOWN = 20
const workspaceId = z.string().describe('The key of a workspace')

/** Lets the assistant learn how a workspace is used, never what is in its files, and make skills of it. */
export function createKnowledgeServer(needs: KnowledgeServerNeeds): MakeTools {
  return (run) => {
    // Passed to the session and skill lookups, so that they are made for the user of this run.
    const { userId } = run.actor
    const { mivoSkillService: drafts } = needs.assistant
    const { declare, takeApproval, planOf, preview, by, findWorkspace, done } = createAdministration(
      needs,
      { server: 'knowledge', kind: 'knowledge' },
      run,
    )

    return [
      declare(
        'analyze_workspace_activity',
        'Analyze workspace activity from session metadata and installed skill summaries. Does not read Memory or business file contents.',
        { workspaceId, limit: z.number().int().min(1).max(50).optional() },
        async ({ workspaceId, limit = 10 }) => {
          // Sessions are looked up by `name` and skills by `fullPath`. The path is used only for
          // that lookup and is left out of the answer.
          const { id, name, displayName, type, fullPath } = await findWorkspace(workspaceId)
          // Neither lookup depends on the other, so they run together; if one fails, the whole
          // call fails.
          const [{ sessions, total }, installed] = await Promise.all([
            needs.sessions.getSessionsSummary(name, limit, 0, userId),
            needs.skills.listInstalledSkills(fullPath, { userId }),
          ])
          // Only id, title and time are passed on. An empty display name falls back to the
          // summary, and an empty summary to null.
          const recentSessions = sessions.map((session) => ({
            id: session.id,
            title: session.displayName || session.summary || null,
            updatedAt: session.lastActivity || null,
          }))
          const skills = installed.slice(0, SKILLS_SHOWN).map(({ name, description, resolvedFrom }) => ({
            name,
            description: description ?? '',
            source: resolvedFrom,
          }))
          // The metadata carries counts only; titles and descriptions go into the answer alone.
          const metadata = { workspaceId, sessionCount: total, skillCount: installed.length }
          return done(
            'analyze_workspace_activity',
            `Mivo analyzed workspace activity ${workspaceId}`,
            metadata,
            {
              workspace: { id, name, displayName, type },
              activity: { totalSessions: total, returnedSessions: sessions.length, recentSessions },
              skills,
            },
          )
        },
        { annotations: READ_ONLY },
      ),

      declare(
        'extract_knowledge',
        'Return structured knowledge extraction candidates from workspace metadata and activity summaries. Does not write skills or read Memory.',
        {
          workspaceId,
          topic: z.string().optional(),
          limit: z.number().int().min(1).max(20).optional(),
        },
        async ({ workspaceId, topic, limit = 5 }) => {
          const { id, name, displayName, description } = await findWorkspace(workspaceId)
          // Only the number of returned sessions is used below, so `limit` affects the evidence
          // and not how many candidates there are.
          const { sessions } = await needs.sessions.getSessionsSummary(name, limit, 0, userId)
          // Built by a fixed pattern, not drawn from what the sessions say. With id `w1`, no
          // display name, three sessions and no topic, the title is "w1 workspace pattern" and the
          // evidence holds the count 3 and a null topic.
          const candidate = {
            type: 'workspace_summary',
            title: `${displayName || id} workspace pattern`,
            evidence: { description, recentSessionCount: sessions.length, topic: topic || null },
            recommendation:
              'Review recent task summaries and create a dedicated skill only after user confirmation.',
          }
          const summary = `Mivo extracted knowledge candidates ${workspaceId}`
          const data = { workspaceId, candidates: [candidate] }
          // The count is fixed because the list above always holds exactly one candidate.
          return done('extract_knowledge', summary, { workspaceId, candidateCount: 1 }, data)
        },
        { annotations: READ_ONLY },
      ),

      declare(
        'deploy_skill',
        'Publish a skill managed by Oza to the global skill directory. High-impact operation: requires a product confirmation token.',
        { skillName: z.string().optional(), reason: z.string().optional() },
        async (input) => {
          const { skillName: name = '', reason = 'deploy_skill system tool' } = input
          if (!takeApproval('deploy_skill', input)) {
            // This preview brings its own message, the token-only form of the confirmation text,
            // since the tool requires a confirmation token.
            const message = needs.permissions.confirmationInstruction({ tokenOnly: true })
            return preview({ action: 'deploy_skill', deployed: false, skillName: name }, message)
          }
          // Fetches the plan for the same tool and input. Its summary holds the hash that
          // `planFacts` put there, so the key `sourceTreeHash` must be the same in both places.
          const { summary } = planOf('deploy_skill', input)
          // Passes on the planned revision instead of computing a new one here: a fresh hash would
          // describe the draft as it is now, not as it was planned.
          const options = { ...by, userId, expectedTreeHash: String(summary.sourceTreeHash) }
          // `confirm` is set only on this path, behind the approval.
          const deployed = await drafts.publishSkill({ name, reason, confirm: true }, options)
          return done('deploy_skill', `Mivo deployed skill ${name}`, { skillName: name }, deployed)
        },
        {
          annotations: { readOnlyHint: false, destructiveHint: true, idempotentHint: false },
          // Adds the revision of the draft to the plan, which ties the request to certain contents
          // and not just to a skill name.
          planFacts: async ({ skillName }) => ({
            summary: { sourceTreeHash: await drafts.draftTreeRevision(String(skillName)) },
          }),
        },
      ),
    ]
  }
}
