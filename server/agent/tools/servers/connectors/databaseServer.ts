/*
 * Offers an agent the databases connected to its workspace: looking at connections, schemas and
 * rows, running queries, making artifacts of results, and changing data. Each tool goes through
 * declare, which checks the named connection, shapes the answer and records the call. Results of
 * queries and previews then pass through withTable, which decides whether their table is shown as
 * a deliverable or merely attached. The ids of earlier queries and mutations lead to the artifact
 * tools. A mutation's token and dryRun are handed on unchanged to executeDatabaseMutation, which
 * answers for them.
 */
import { z } from 'zod'
import type { Log } from '../../../../base/log.ts'
import type { Connectors } from '../../../../outside/connectors/index.ts'
import type { MakeTools } from '../../../runs/index.ts'
import { type BuiltInTool, defineBuiltInTool, type ToolAnnotations } from '../../builtInTool.ts'
import { sessionIdOf } from '../frame/sessionIdOf.ts'
import { createToolCallLog, READ_ONLY } from '../frame/toolCallLog.ts'
import { fittingAnswer } from './fittingAnswer.ts'

export interface DatabaseServerNeeds {
  connectors: Pick<
    Connectors,
    | 'createDatabaseQueryWorkbookArtifact'
    | 'createDatabaseTableResultArtifact'
    | 'createMutationReportArtifact'
    | 'executeDatabaseMutation'
    | 'inspectDatabaseSchema'
    | 'isInstanceAvailableInWorkspace'
    | 'listDatabaseConnections'
    | 'listDatabaseSchemas'
    | 'omitArtifactDataKeys'
    | 'previewDatabaseTable'
    | 'queryDatabase'
    | 'requireMutation'
    | 'requireQueryResult'
    | 'testDatabaseConnection'
  >
}

type Artifact = ReturnType<Connectors['createDatabaseTableResultArtifact']>

const SERVER = 'database'

const connectorInstanceId = z.string().describe('Id as list_database_connections returns it')
const params = z
  .union([z.array(z.unknown()), z.record(z.string(), z.unknown())])
  .optional()
  .describe(
    'Values for the placeholders of the engine ($1 or ?) as a list, or by the names that stand in the statement as :name. Texts that hold quotation marks or semicolons belong here, not into the statement.',
  )
const purpose = z
  .string()
  .optional()
  .describe(
    'The business purpose of this operation. The user sees it as the title of the artifact card: write it in the language of the conversation, as a short noun phrase of at most 30 characters such as "本月各区域销售额", not as an English sentence.',
  )
const schema = z.string().optional()
const sql = z.string().describe('One statement in the dialect of the connected database')

/**
 * Keyed by display tier, and withTable looks its text up that way, so a further tier would need a
 * text here.
 */
const INSTRUCTIONS = {
  gallery: '结果表已经作为成果展示给用户：不要在回答里重复整张表，用一两句话说明结论。',
  attached:
    '结果表附在这次调用旁边，用户展开才看得到：结论请写在回答里。需要作为成果展示时调用 create_table_artifact。',
}

/** Lets an agent read the databases that are connected to its workspace, and change them with its user's consent. */
export function createDatabaseServer(log: Log, needs: DatabaseServerNeeds): MakeTools {
  return (run) => {
    const { connectors } = needs
    const { userId, workspacePath } = run.actor
    const calls = createToolCallLog(log, SERVER, run)
    // Asked when a table is answered and not when the server is made. A projection without intents
    // counts as having no contract.
    const hasContract = () =>
      run.scope.projection.intents?.some(({ key, matched }) => matched && key === CONTRACT_INTENT)

    /** The conversation changes while the server lives on. */
    const actor = () => ({ userId, username: userId, workspacePath, sessionId: sessionIdOf(run.turnRef) })

    // Read-only is the default, so a tool that changes or creates something has to pass
    // annotations of its own, as the last two do.
    function declare<Input extends z.ZodRawShape>(
      name: string,
      description: string,
      inputSchema: Input,
      answer: (input: z.infer<z.ZodObject<Input>>) => Promise<object>,
      annotations: ToolAnnotations = READ_ONLY,
    ): BuiltInTool {
      const tool = defineBuiltInTool(SERVER, {
        name,
        description,
        inputSchema,
        annotations,
        async handler(input) {
          const { connectorInstanceId: id } = input as { connectorInstanceId?: string }
          // Stands before the answer, so a connection that doesn't belong to the workspace is
          // refused before anything is asked of it. Tools whose input has no such id, such as the
          // list of connections, skip the check.
          if (id !== undefined && !(await connectors.isInstanceAvailableInWorkspace(id, workspacePath))) {
            throw new Error('Connector is not available in this workspace')
          }
          // The spread hands over a shallow copy, so top-level fields set on it don't land on the
          // connector's own object.
          return fittingAnswer({ ...(await answer(input)) })
        },
      })
      // Of the input only these three fields are given to the log, with null for those that a tool
      // doesn't have. Statements, params and purpose are left out.
      return calls.wrap(tool, {
        input: ({ connectorInstanceId = null, limit = null, dryRun = null }) => ({
          connectorInstanceId,
          limit,
          dryRun,
        }),
        end: () => ({}),
      })
    }

    /** The table goes beside the answer; where a skill has results of its own it doesn't push itself forward. */
    function withTable<Answer extends { data: { rowCount: number }; artifact: Artifact }>(
      { artifact, ...answer }: Answer,
      more: Partial<Pick<Artifact, 'summary' | 'title'>> = {},
    ): object {
      // The artifact was already taken out of answer, so an empty result carries none, and the
      // instruction tells the agent to say so in words.
      if (answer.data.rowCount === 0) {
        return { ...answer, artifactInstruction: '查询返回 0 行,未生成 artifact。请直接用文字说明结果为空。' }
      }
      // Only a gallery table can be demoted; an attached one stays as it is, whatever the
      // contract.
      const isDemoted = artifact.displayTier === 'gallery' && hasContract()
      // The order counts: the caller's title and summary replace those of the artifact, and a
      // demotion comes last so that its tier and purpose hold. The other meta fields are kept.
      const shown: Artifact = {
        ...artifact,
        ...more,
        ...(isDemoted && {
          displayTier: 'attached',
          purpose: 'diagnostic',
          meta: { ...artifact.meta, autoTierDemotedByContract: true },
        }),
      }
      // The instruction follows the tier after demotion. A gallery table under a contract thus
      // gets the attached text, which asks for the conclusion in the answer and names
      // create_table_artifact as the way to show the table after all.
      return { ...answer, artifact: shown, artifactInstruction: INSTRUCTIONS[shown.displayTier] }
    }

    return [
      declare(
        'list_database_connections',
        'List the databases that are connected to this workspace.',
        {},
        async () => ({
          ok: true,
          data: { connections: await connectors.listDatabaseConnections(actor()) },
        }),
      ),
      declare(
        'test_database_connection',
        'Find out whether a connected database can be reached.',
        { connectorInstanceId },
        ({ connectorInstanceId: id }) => connectors.testDatabaseConnection(id, actor()),
      ),
      declare(
        'list_database_schemas',
        'List the schemas of a connected database.',
        { connectorInstanceId },
        ({ connectorInstanceId: id }) => connectors.listDatabaseSchemas(id, actor()),
      ),
      declare(
        'inspect_database_schema',
        'Show tables with their columns. Do this before you write a query against tables that you do not know.',
        {
          connectorInstanceId,
          schema,
          schemas: z.union([z.string(), z.array(z.string())]).optional(),
          maxTables: z.number().int().optional().describe('50 unless given, at most 500'),
        },
        ({ connectorInstanceId: id, ...options }) => connectors.inspectDatabaseSchema(id, options, actor()),
      ),
      declare(
        'preview_table',
        'Show the first rows of a table.',
        {
          connectorInstanceId,
          schema,
          table: z.string(),
          limit: z.number().int().optional().describe('20 unless given, at most 100'),
          purpose,
        },
        async ({ connectorInstanceId: id, ...options }) => {
          // The schema is passed on as given, even when missing; "public" is filled in only for
          // the title. A table orders without a schema is titled "public.orders 预览".
          const answer = await connectors.previewDatabaseTable(id, options, actor())
          return withTable(answer, {
            title: `${options.schema ?? 'public'}.${options.table} 预览`,
            summary: `预览 ${answer.data.rowCount} 行数据`,
          })
        },
      ),
      declare(
        'query_database',
        'Run one reading statement: SELECT, WITH, SHOW or EXPLAIN. Without a LIMIT of its own the result is limited; "truncated" tells that there is more than the answer shows. Values of sensitive fields come masked.',
        { connectorInstanceId, sql, params, purpose, limit: z.number().int().optional() },
        async ({ connectorInstanceId: id, ...input }) =>
          withTable(await connectors.queryDatabase(id, input, actor())),
      ),
      declare(
        'create_table_artifact',
        'Show the result of an earlier query to the user as a deliverable of its own.',
        {
          queryId: z.string(),
          title: z.string().optional(),
          summary: z.string().optional(),
          workbook: z.boolean().optional().describe('Also keep the statement, so that it can be run again'),
        },
        async ({ queryId, workbook = false, ...texts }) => {
          // The result is found by the id of the earlier query together with the current actor, so
          // the tool takes no statement.
          const result = await connectors.requireQueryResult(queryId, actor())
          // The tier is fixed to gallery and withTable is not used, so a contract doesn't demote a
          // table that the agent asked to show.
          const options = { ...texts, displayTier: 'gallery' as const, actor: actor() }
          // The plain table leaves its rows out of the artifact's data. The workbook is passed on
          // whole.
          const artifact = workbook
            ? connectors.createDatabaseQueryWorkbookArtifact(result, options)
            : connectors.omitArtifactDataKeys(connectors.createDatabaseTableResultArtifact(result, options), [
                'rows',
              ])
          return { ok: true, artifact, artifactInstruction: INSTRUCTIONS.gallery }
        },
      ),
      declare(
        'execute_database_mutation',
        'Change data with one INSERT, UPDATE or DELETE. Call it first without a confirmationToken: it changes nothing, and answers the token for exactly this statement, these params and this purpose. The call that brings the token back is shown to the user, who decides. With dryRun it only shows how the database would go about it.',
        {
          connectorInstanceId,
          sql,
          params,
          purpose,
          expectedEffect: z
            .string()
            .optional()
            .describe('What will be different afterwards, in the words of the user'),
          dryRun: z.boolean().optional(),
          confirmationToken: z.string().optional(),
        },
        ({ connectorInstanceId: id, ...input }) => connectors.executeDatabaseMutation(id, input, actor()),
        { readOnlyHint: false, destructiveHint: true, idempotentHint: false },
      ),
      declare(
        'create_mutation_report_artifact',
        'Show the user a report of a change that was made earlier.',
        { mutationId: z.string(), title: z.string().optional() },
        async ({ mutationId, title }) => {
          // Works like the table artifact: the earlier change is fetched by its id and the actor,
          // and nothing is carried out again.
          const result = await connectors.requireMutation(mutationId, actor())
          return {
            ok: true,
            artifact: connectors.createMutationReportArtifact(result, { title, actor: actor() }),
          }
        },
        { readOnlyHint: false, destructiveHint: false, idempotentHint: true },
      ),
    ]
  }
}

/**
 * Stands below its use in hasContract, which is fine because that runs only when a tool answers,
 * after the whole module has been evaluated.
 */
const CONTRACT_INTENT = 'skill-artifact-contract'
