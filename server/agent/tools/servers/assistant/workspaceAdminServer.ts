/*
 * Assembles the tools with which the assistant manages workspaces, and makes them anew for each
 * run. The reading tools answer at once. The changing ones work out what would happen, answer that
 * as a preview while takeApproval refuses, and carry it out on a later call that it accepts; so
 * everything above that check runs on both calls. The catalogue supplies folders and service
 * settings, the behaviour service the rules, and the playbooks the lifecycle. Tools for tool
 * servers, playbooks, distilling and master data are made elsewhere and joined to the same list.
 */
import { readdir } from 'node:fs/promises'
import { z } from 'zod'
import { isAssistantsWorkspaceName } from '../../../../../contracts/assistantName.ts'
import type { Environment } from '../../../../base/environment.ts'
import { AppError, codeOf } from '../../../../base/errors.ts'
import type { Identity } from '../../../../host/identity/index.ts'
import type { Assistant } from '../../../../office/assistant/index.ts'
import type { Employees } from '../../../../office/employees/index.ts'
import type { Playbooks } from '../../../../office/playbooks/index.ts'
import type { Datasets } from '../../../../records/datasets/index.ts'
import type { Catalogue, Workspace } from '../../../../workspaces/catalogue/index.ts'
import type { MakeTools } from '../../../runs/index.ts'
import { toolAnswer } from '../../builtInTool.ts'
import { READ_ONLY } from '../frame/toolCallLog.ts'
import { type AdministrationNeeds, createAdministration, directiveChanges } from './administration.ts'
import { createDistillingTool, type DistillingToolNeeds } from './distillingTool.ts'
import { createMasterDataTools, type MasterDataToolsNeeds } from './masterDataTools.ts'
import { createPlaybookTools, type PlaybookToolsNeeds } from './playbookTools.ts'
import { createToolServerTools, type ToolServerToolsNeeds } from './toolServerTools.ts'

/**
 * The needs object is handed on whole to the makers of the joined tools, so each member has to
 * satisfy their needs as well as those of the tools here. That is why several are intersections.
 */
export interface WorkspaceAdminServerNeeds extends AdministrationNeeds {
  academy: PlaybookToolsNeeds['academy']
  assistant: PlaybookToolsNeeds['assistant'] & Pick<Assistant, 'mivoGovernanceService'>
  catalogue: AdministrationNeeds['catalogue'] &
    Pick<
      Catalogue,
      | 'createProjectAutomatically'
      | 'getProjects'
      | 'loadProjectConfig'
      | 'loadServiceConfig'
      | 'updateServiceConfig'
    >
  datasets: MasterDataToolsNeeds['datasets'] & Pick<Datasets, 'getRecordStoreSummary'>
  employees: Pick<Employees, 'workspaceBehaviorService'>
  identity: Pick<Identity, 'resolveBoundIdentity'>
  mcp: ToolServerToolsNeeds['mcp']
  memory: MasterDataToolsNeeds['memory']
  permissions: PlaybookToolsNeeds['permissions']
  playbooks: PlaybookToolsNeeds['playbooks'] &
    DistillingToolNeeds['playbooks'] &
    Pick<Playbooks, 'changeWorkspace' | 'planWorkspaceLifecycle'>
}

const FIRST_SHOWN = 'Shows first what would happen; the user approves.'
/**
 * Holds for both lists of list_workspaces when the call gives no limit.
 */
const MOST_LISTED = 100
const workspaceId = z.string().describe('The key of a workspace')

/** Lets the assistant run the workspaces of the organisation, alone or as a whole office from a playbook. */
export function createWorkspaceAdminServer(
  env: Pick<Environment, 'log' | 'paths'>,
  needs: WorkspaceAdminServerNeeds,
): MakeTools {
  return (run) => {
    const { assistant, catalogue, permissions, playbooks } = needs
    const { workspaceBehaviorService: behavior } = needs.employees
    const { userId } = run.actor
    // One administration serves the run and is also passed to the joined tools, so they are
    // declared and approved under the same server and kind.
    const administration = createAdministration(
      needs,
      { server: 'workspace-admin', kind: 'workspace management' },
      run,
    )
    const { declare, takeApproval, agreedPlanId, preview, by, findWorkspace, done } = administration

    async function summarize(workspace: Workspace) {
      const { id, name, displayName, type, description, fullPath, sessions, sessionMeta } = workspace
      // The project configuration is keyed by the workspace's name, not its id. A workspace
      // without an entry there gets null as its time of change.
      const { updatedAt = null } = (await catalogue.loadProjectConfig())[name] ?? {}
      return {
        id,
        name,
        displayName,
        type,
        description,
        workspacePath: fullPath,
        sessionCount: sessions.length,
        sessionMeta: sessionMeta ?? null,
        updatedAt,
      }
    }

    return [
      declare(
        'list_workspaces',
        'List the workspaces, and what the organisation has noted about them.',
        { limit: z.number().int().min(1).optional() },
        async ({ limit = MOST_LISTED }) => {
          // Neither list depends on the other, so they are fetched together; if one fails, the
          // tool fails.
          const [listed, registered] = await Promise.all([
            catalogue.getProjects(userId),
            assistant.mivoGovernanceService.listWorkspaces(),
          ])
          // Cut before summarizing, since each summary loads the project configuration.
          const projects = await Promise.all(listed.slice(0, limit).map(summarize))
          // The first count is taken after the cut, the second before it: with 130 in both lists
          // and no limit given, projectCount is 100 and registryCount 130.
          const summary = { projectCount: projects.length, registryCount: registered.length }
          const data = { projects, registryWorkspaces: registered.slice(0, limit), summary }
          return done('list_workspaces', 'Mivo listed workspace summaries', summary, data)
        },
        { annotations: READ_ONLY },
      ),

      declare(
        'get_workspace_info',
        'Show a workspace: its services, and how much lies in its folder.',
        { workspaceId },
        async ({ workspaceId: given }) => {
          const { name } = await findWorkspace(given)
          // The summary needs the sessions, which are taken from the user's own list. The
          // assertion relies on the name that findWorkspace gave being in that list.
          const workspace = (await catalogue.getProjects(userId)).find((each) => each.name === name)!
          const [config, topLevelSummary] = await Promise.all([
            catalogue.loadServiceConfig(workspace.fullPath),
            countEntries(workspace.fullPath),
          ])
          // Reduces a service to whether it is on, so its other settings stay out of the answer.
          // Anything but a plain true counts as off.
          const isEnabled = (service: Record<string, unknown>) => ({ enabled: service.enabled === true })
          const { email, client } = config.services
          const serviceConfig = {
            workspaceId: config.workspaceId,
            workspaceName: config.workspaceName,
            services: { email: isEnabled(email), client: isEnabled(client) },
          }
          const data = { workspace: await summarize(workspace), serviceConfig, topLevelSummary }
          return done('get_workspace_info', `Mivo inspected workspace ${given}`, { workspaceId: given }, data)
        },
        { annotations: READ_ONLY },
      ),

      declare(
        'create_workspace',
        `Make a new workspace. ${FIRST_SHOWN}`,
        {
          name: z.string().min(1).describe('Short; its folder is named after it'),
          displayName: z.string().optional().describe('As people see it'),
          description: z.string().optional(),
        },
        async (input) => {
          const { name, displayName = name, description = '' } = input
          // Both names are checked, because either could pass for the assistant's own space. It
          // happens before the approval, so the user isn't asked about a name that would be
          // refused.
          if ([name, displayName].some(isAssistantsWorkspaceName)) {
            const message = `工作空间不能叫「${displayName}」：这是助手自己的空间的名字`
            throw new AppError('ASSISTANTS_NAME', message, { statusCode: 400 })
          }
          // The approval is asked with the input as it came, while the preview shows the names
          // with their defaults filled in.
          if (!takeApproval('create_workspace', input)) {
            return preview({ action: 'create_workspace', created: false, name, displayName, description })
          }
          // The catalogue has to come first: the id and the path that the registration below needs
          // exist only afterwards.
          const made = await catalogue.createProjectAutomatically(name, displayName, { userId, description })
          const { id, fullPath: path } = made
          // The fallback to the id is for an empty displayName; the default above replaces only a
          // missing one.
          await assistant.mivoGovernanceService.registerWorkspace(
            { id, name: displayName || id, path, description, status: 'active' },
            by,
          )
          const workspace = await summarize(made)
          return done('create_workspace', `Mivo created workspace ${id}`, { workspaceId: id }, { workspace })
        },
      ),

      declare(
        'update_workspace_config',
        `Change the name under which a workspace offers its services, and whether other programs may use it. ${FIRST_SHOWN}`,
        { workspaceId, workspaceName: z.string().optional(), clientEnabled: z.boolean().optional() },
        async (input) => {
          const { workspaceId: given, workspaceName, clientEnabled } = input
          const { fullPath } = await findWorkspace(given)
          const present = await catalogue.loadServiceConfig(fullPath)
          // Taken before the approval so that the preview can set old and new side by side; the
          // same pair goes into the metadata afterwards.
          const before = {
            workspaceName: present.workspaceName,
            clientEnabled: present.services.client.enabled === true,
          }
          // What isn't given keeps its present value. A given false is kept too, so clientEnabled:
          // false switches a client off that was on.
          const after = {
            workspaceName: workspaceName ?? before.workspaceName,
            clientEnabled: clientEnabled ?? before.clientEnabled,
          }
          if (!takeApproval('update_workspace_config', input)) {
            const action = 'update_workspace_config'
            return preview({ action, updated: false, workspaceId: given, before, after })
          }
          // The change is made on the configuration that the catalogue hands in. Spreading the
          // client first keeps its other settings, of which only enabled is replaced.
          const config = await catalogue.updateServiceConfig(fullPath, (latest) => {
            latest.workspaceName = after.workspaceName
            latest.services.client = { ...latest.services.client, enabled: after.clientEnabled }
          })
          const summary = `Mivo updated workspace config ${given}`
          const metadata = { workspaceId: given, before, after }
          const { services, workspaceId: id, workspaceName: name } = config
          // The codes of those who may use it stay where they are.
          const shown = {
            workspaceId: id,
            workspaceName: name,
            clientEnabled: services.client.enabled === true,
          }
          return done('update_workspace_config', summary, metadata, { workspaceId: given, config: shown })
        },
      ),

      declare(
        'manage_workspace_lifecycle',
        `Archive a workspace, bring an archived one back, or delete one for good with its files and conversations. ${FIRST_SHOWN}`,
        {
          workspaceId: z
            .string()
            .describe('The key of a workspace; of an archived one its former name will do'),
          action: z.enum(['archive', 'restore', 'delete']).optional(),
          planId: z.string().optional().describe('Of the preview that the user has agreed to'),
        },
        async (input) => {
          // A call without an action archives; deleting has to be asked for by name.
          const { action = 'archive' } = input
          // An archived one is on no list.
          const asArchived = (error: unknown) => {
            // Only a delete may go on with a key that wasn't found, using it as it was given. For
            // archiving, and for other errors, the failure goes to the caller.
            if (action !== 'delete' || codeOf(error) !== 'WORKSPACE_NOT_FOUND') throw error
            return { name: input.workspaceId }
          }
          // Restoring skips the search, which would not find an archived workspace. The other
          // actions go on with the name found, so the request holds that and not the spelling of
          // the input.
          const workspaceId =
            action === 'restore'
              ? input.workspaceId
              : (await findWorkspace(input.workspaceId).catch(asArchived)).name
          const request = { workspaceId, action, userId }
          if (takeApproval('manage_workspace_lifecycle', input)) {
            // The id of the agreed plan goes along with the request, which ties the change to the
            // plan that was previewed.
            const planId = agreedPlanId('manage_workspace_lifecycle', input)
            const data = await playbooks.changeWorkspace({ ...request, planId })
            return toolAnswer({ ok: true, executed: true, data })
          }
          // No plan is made on an approved call; there the earlier one is used through its id.
          const plan = await playbooks.planWorkspaceLifecycle(request)
          const message = `${permissions.confirmationInstruction()} Confirm with planId="${plan.id}".`
          // planId also stands at the top level of the preview because planFacts below reads it
          // from there.
          return preview({ action: 'manage_workspace_lifecycle', plan, planId: plan.id }, message)
        },
        { planFacts: (_, preview) => ({ echo: { planId: preview.planId } }) },
      ),

      declare(
        'update_workspace_behavior',
        `Add, reword or drop rules that everybody in a workspace follows. ${FIRST_SHOWN}`,
        {
          workspaceId,
          ...directiveChanges,
        },
        async (input) => {
          const { changes } = input
          const { name: key, displayName, fullPath: workspacePath } = await findWorkspace(input.workspaceId)
          // Without an origin the rules are marked with the current day, as the first ten
          // characters of the ISO time: training-YYYY-MM-DD. That day is in UTC, so near midnight
          // it can differ from the local one.
          const origin = input.origin ?? `training-${new Date().toISOString().slice(0, 10)}`
          // Runs on the approved call as well, so changes that make the preview throw don't reach
          // the update.
          const { diff, budget } = await behavior.previewChanges({ workspacePath, changes, origin })
          // The note in the preview tells the user that these rules bind everyone in the
          // workspace, later arrivals included, and that rules for one employee belong elsewhere.
          if (!takeApproval('update_workspace_behavior', input)) {
            return preview({
              action: 'update_workspace_behavior',
              updated: false,
              workspaceId: key,
              workspaceDisplayName: displayName,
              diff,
              budget,
              userFacingNotes: [
                `这些是「${displayName}」的场所规矩——该空间内所有数字员工（包括今后入职的）都会遵守；员工调离后不再受它约束。如果你想教的是某位员工个人的工作方式，告诉我，我改为写入 TA 的员工准则。`,
              ],
            })
          }
          const change = { workspacePath, workspaceId: key, changes, origin }
          // The diff that is reported comes from this update and not from the preview above.
          const changed = await behavior.updateDirectives(change, by)
          const metadata = { workspaceId: key, diff: changed.diff }
          const summary = `Mivo trained workspace ${key} directives`
          return done('update_workspace_behavior', summary, metadata, changed)
        },
      ),

      declare(
        'rollback_workspace_behavior',
        `Bring back the rules that a workspace had before. ${FIRST_SHOWN}`,
        { workspaceId, toSnapshot: z.number().int() },
        async (input) => {
          const { toSnapshot } = input
          const { name: key, fullPath: workspacePath } = await findWorkspace(input.workspaceId)
          // The same object is previewed and then carried out, so both concern the same workspace
          // and snapshot.
          const rollback = { workspacePath, workspaceId: key, toSnapshot }
          // Comes before the approval, so a snapshot for which the preview throws is refused
          // without asking the user.
          const planned = await behavior.previewRollback(rollback)
          if (!takeApproval('rollback_workspace_behavior', input)) {
            const action = 'rollback_workspace_behavior'
            return preview({ action, rolledBack: false, workspaceId: key, ...planned })
          }
          const restored = await behavior.rollbackDirectives(rollback, by)
          const metadata = { workspaceId: key, restoredSnapshot: toSnapshot, diff: restored.diff }
          const summary = `Mivo rolled back workspace ${key} directives to snapshot v${toSnapshot}`
          return done('rollback_workspace_behavior', summary, metadata, restored)
        },
      ),

      ...createToolServerTools(needs, administration, run),
      ...createPlaybookTools(needs, administration, run),
      createDistillingTool(needs, administration, run),
      ...createMasterDataTools(env, needs, administration, run),
    ]
  }
}

/** Hidden ones are the system's, except for results. */
async function countEntries(folder: string) {
  const summary = { files: 0, directories: 0, hiddenEntries: 0 }
  // A folder that is missing or can't be read counts as empty: the answer then holds three zeros
  // instead of an error.
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    // The test for hidden names comes first, so a hidden folder isn't also counted as a directory.
    // A folder with .git, .output, docs and a.txt gives one hidden entry, two directories and one
    // file. Symbolic links with visible names are neither directory nor file here and go
    // uncounted.
    if (entry.name.startsWith('.') && entry.name !== '.output') summary.hiddenEntries += 1
    else if (entry.isDirectory()) summary.directories += 1
    else if (entry.isFile()) summary.files += 1
  }
  return summary
}
