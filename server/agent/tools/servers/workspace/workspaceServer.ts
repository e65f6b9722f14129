/*
 * Tells an agent which files and skills its workspace offers. For files, the filters go to the
 * catalogue with the path of the run. For skills, the names picked for the turn are first turned
 * into skills with their folders, and then needs.tools works out which are at hand and through
 * what. Both tools pass on the answer they get, and their calls are logged through declare.
 */
import { z } from 'zod'
import type { Log } from '../../../../base/log.ts'
import type { Skills } from '../../../../office/skills/index.ts'
import type { Catalogue } from '../../../../workspaces/catalogue/index.ts'
import type { MakeTools } from '../../../runs/index.ts'
import type { InvokedSkill } from '../../capabilities/skills.ts'
import type { Tools } from '../../index.ts'
import { createDeclareTool, createToolCallLog } from '../frame/toolCallLog.ts'

export interface WorkspaceServerNeeds {
  catalogue: Pick<Catalogue, 'listWorkspaceFiles'>
  tools: Pick<Tools, 'resolveWorkspaceSkillPresence'>
  skills: Pick<Skills, 'listInstalledSkills'>
}

const SERVER = 'workspace'

/** Tells every agent what it finds in its workspace: files and skills. */
export function createWorkspaceServer(log: Log, needs: WorkspaceServerNeeds): MakeTools {
  return (run) => {
    const { actor, scope } = run
    const { workspacePath, employee } = scope
    const declare = createDeclareTool(SERVER, createToolCallLog(log, SERVER, run), {
      // Logs whether a name or path was looked for, not the text, which could give away names of
      // files.
      input: ({ fileTypes = null, nameContains, pathContains, maxDepth = null, limit = null }) => ({
        fileTypes,
        hasNameContains: !!nameContains,
        hasPathContains: !!pathContains,
        maxDepth,
        limit,
      }),
      // count goes before total, and a count of 0 stays 0; without a summary the size is
      // undefined.
      end: ({ summary }) => {
        const { count, total } = (summary ?? {}) as { count?: number; total?: number }
        return { resultSize: count ?? total }
      },
    })

    /** A turn only remembers the names of the skills that the user picked for it. */
    async function findInvokedSkills(): Promise<InvokedSkill[]> {
      // Read from scope at the call, unlike workspacePath and employee above, because the picks
      // can change while the server runs.
      const names = scope.invokedSkills
      // Spares the look through the installed skills in a turn without picks.
      if (names.length === 0) return []
      const options = { scope: 'all', includeContent: false, userId: actor.userId } as const
      const installed = await needs.skills.listInstalledSkills(workspacePath, options)
      // Keeps the skills that were picked and have a folder: with only translate picked, its name
      // and baseDir stay and the others go. A picked name that is not installed drops out without
      // an error.
      return installed.flatMap(({ name, baseDir }) =>
        baseDir && names.includes(name) ? [{ name, baseDir }] : [],
      )
    }

    return [
      declare(
        'list_workspace_files',
        'Find files of the workspace by type, name or folder, the ones near the top first. Use this instead of listing folders with shell commands. The answer also names the tool pack that fits the files found.',
        {
          fileTypes: z.array(z.string()).optional().describe('File extensions, such as "pdf" or "xlsx"'),
          nameContains: z.string().optional().describe('Part of the file name, in any case'),
          pathContains: z.string().optional().describe('Part of the path below the workspace, in any case'),
          maxDepth: z
            .number()
            .int()
            .min(1)
            .max(20)
            .optional()
            .describe('How many folders deep; 6 unless given'),
          limit: z.number().int().min(1).max(500).optional().describe('How many files; 200 unless given'),
        },
        (filters) => needs.catalogue.listWorkspaceFiles({ ...filters, workspacePath }),
      ),
      declare(
        'list_workspace_skills',
        'List the skills that are at hand in this session, and through what: the workspace, the employee at work, or the message of the user.',
        {},
        async () =>
          needs.tools.resolveWorkspaceSkillPresence({
            workspacePath,
            employee,
            invokedSkills: await findInvokedSkills(),
          }),
      ),
    ]
  }
}
