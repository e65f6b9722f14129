/*
 * Serves the HTTP routes for contacts, permission templates and the contact settings of single
 * workspaces. Contacts and templates share one set of list routes, which differ in table, schema
 * and the conversion between input and row. The workspace routes first resolve the workspace to
 * the names its rows may stand under, then read under all of them and write under the project
 * name. Requests pass the owner check before a handler runs, and bodies are parsed by a schema
 * before they reach SQL.
 */
import type { FastifyInstance, FastifyPluginAsync, FastifyRequest } from 'fastify'
import { z } from 'zod'
import { parseJson } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import { answerErrors } from '../../../base/http/errorAnswers.ts'
import { parseInput } from '../../../base/http/parseInput.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import { refusal } from '../errors.ts'
import type { FindWorkspace } from '../inbound/findWorkspace.ts'
import { type ContactPlace, type Contacts, normalizeAddress, OF_WORKSPACE } from './contacts.ts'

export interface ContactRoutesNeeds {
  catalogue: Pick<Catalogue, 'loadServiceConfig'>
  identity: Pick<Identity, 'isOwner'>
}

interface ById {
  Params: { id: string }
}
/**
 * The id is that of a contact, and is filled in only on the permissions routes.
 */
interface OfWorkspace {
  Params: { workspaceId: string; id: string }
}

const PATH = '/api/contacts'
/**
 * Null empties a field, while a field left out of an update keeps its value.
 */
const text = z.string().trim().max(1000).nullish()
/**
 * The address is normalized before it is tested and stored, so the pattern sees the final form. It
 * wants one @ and a dot somewhere after it.
 */
const contact = z.object({
  name: z.string().trim().min(1).max(200),
  email: z
    .string()
    .transform(normalizeAddress)
    .pipe(z.string().regex(/^[^\s@<>",;]+@[^\s@<>",;]+\.[^\s@<>",;]+$/)),
  position: text,
  department: text,
  phone: text,
  company: text,
  notes: text,
  status: z.enum(['active', 'inactive']).optional(),
})
const rights = z.object({
  can_execute_scripts: z.boolean(),
  allowed_file_types: z.array(z.string()),
  allowed_directories: z.array(z.string()),
  max_execution_time: z.number().int().min(0).max(86_400),
  custom_rules: z.record(z.string(), z.unknown()),
})
const template = rights.extend({ name: z.string().trim().min(1).max(200), description: text })
const filter = z.object({ enable_contact_filter: z.boolean() })
/**
 * A bad limit isn't an error, nor is it cut to the nearest bound: 1000, 0, "abc" and a missing one
 * all give 100.
 */
const page = z.object({ limit: z.coerce.number().int().min(1).max(500).catch(100) })

const notFound = () => new AppError('NOT_FOUND', 'Not found', { statusCode: 404 })

/** The contacts of the installation, for its owner alone. */
export function createContactRoutes(
  { log }: Pick<Environment, 'log'>,
  needs: ContactRoutesNeeds,
  { contacts, findWorkspace }: { contacts: Contacts; findWorkspace: FindWorkspace },
): FastifyPluginAsync {
  const { prepare } = contacts

  /** Fails in words when the name or the address is taken. */
  function write(sql: string, values: object): number {
    try {
      // No changed row means that the id doesn't exist. The error thrown for it passes through the
      // catch below, which translates nothing but unique violations. The returned row id has a
      // meaning only after an insert.
      const { changes, lastInsertRowid } = prepare(sql).run(values)
      if (changes === 0) throw notFound()
      return Number(lastInsertRowid)
    } catch (error) {
      if ((error as { code?: string }).code !== 'SQLITE_CONSTRAINT_UNIQUE') throw error
      throw new AppError('TAKEN', '已经有同名或同地址的记录了。', { statusCode: 409 })
    }
  }
  // Column names go into the SQL text as they are, so rows must come out of a schema, which drops
  // unknown keys. The values are bound as parameters.
  const insert = (table: string, row: object) => {
    const columns = Object.keys(row)
    const values = columns.map((column) => `@${column}`)
    return write(`INSERT INTO ${table} (${columns.join(', ')}) VALUES (${values.join(', ')})`, row)
  }
  const change = (table: string, id: string, row: object) => {
    const columns = Object.keys(row).map((column) => `${column} = @${column}`)
    // An update without fields is skipped, because SET with nothing after it isn't valid SQL. The
    // id is spread last, so that no field of the row can replace it.
    if (columns.length > 0) write(`UPDATE ${table} SET ${columns.join(', ')} WHERE id = @id`, { ...row, id })
  }
  const remove = (table: string, id: string) => write(`DELETE FROM ${table} WHERE id = @id`, { id })
  const find = (table: string, id: string | number) => prepare(`SELECT * FROM ${table} WHERE id = ?`).get(id)

  const placeOf = async ({ params }: FastifyRequest<OfWorkspace>): Promise<ContactPlace> => {
    const { id, name, fullPath } = await findWorkspace(params.workspaceId)
    const { workspaceId: formerId } = await needs.catalogue.loadServiceConfig(fullPath)
    return { workspaceId: id, projectName: name, formerId }
  }

  /** To list, add, change and delete what stands in one table. */
  function mountList(
    routes: FastifyInstance,
    path: string,
    table: string,
    {
      shape,
      toRow,
      fromRow,
    }: { shape: z.ZodObject; toRow(given: object): object; fromRow(row: object): object },
  ): void {
    // Reads the row back, so that the answer also holds the id and whatever the table itself has
    // filled in.
    const show = (id: string | number) => ({ success: true, data: fromRow(find(table, id) as object) })
    routes.get(path, async () => ({
      success: true,
      data: prepare<object>(`SELECT * FROM ${table} ORDER BY name`).all().map(fromRow),
    }))
    routes.post(path, async ({ body }, reply) =>
      reply.code(201).send(show(insert(table, toRow(parseInput(shape, body))))),
    )
    routes.put<ById>(`${path}/:id`, async ({ body, params }) => {
      // Has to be asked separately: an empty body runs no UPDATE, and a missing id would go
      // unnoticed until the row is shown.
      if (!find(table, params.id)) throw notFound()
      change(table, params.id, toRow(parseInput(shape.partial(), body)))
      return show(params.id)
    })
    routes.delete<ById>(`${path}/:id`, async ({ params }) => {
      remove(table, params.id)
      return { success: true }
    })
  }

  return async (app) => {
    // The inner plugin has a scope of its own in Fastify, which keeps the hook and the error
    // answers away from the rest of the app.
    await app.register(async (routes) => {
      answerErrors(routes, 'settings', log)
      // Applies to all routes in this scope, so a new one belongs inside it to be covered.
      routes.addHook('preHandler', async ({ user }) => {
        if (!needs.identity.isOwner(user)) throw refusal('not_the_owner')
      })

      mountList(routes, PATH, 'global_contacts', { shape: contact, toRow: same, fromRow: same })
      mountList(routes, `${PATH}/templates`, 'global_permission_templates', {
        shape: template,
        toRow: toTemplateRow,
        fromRow: fromTemplateRow,
      })

      const ofWorkspace = `${PATH}/workspaces/:workspaceId`
      routes.get<OfWorkspace>(ofWorkspace, async (request) => {
        const place = await placeOf(request)
        const { limit } = parseInput(page, request.query)
        // A contact can have permissions under several names of the workspace. With a single
        // max(), SQLite takes the other columns from the row that has the maximum, so the one
        // under the project name (1) beats one under another name (0). The log is sorted by id as
        // well, which settles the order of mails received at the same moment.
        return {
          success: true,
          data: {
            config: contacts.contactsOf(place).getSecurityConfig(),
            permissions: prepare<{ contact_id: number; custom_permissions: string }>(
              `SELECT contact_id, custom_permissions, max(workspace_id = @projectName) FROM workspace_contact_permissions
               WHERE ${OF_WORKSPACE} GROUP BY contact_id`,
            )
              .all(place)
              .map(({ contact_id, custom_permissions }) => ({
                contact_id,
                custom_permissions: JSON.parse(custom_permissions ?? 'null'),
              })),
            log: prepare(
              `SELECT * FROM email_filter_logs_v2 WHERE ${OF_WORKSPACE} ORDER BY received_at DESC, id DESC LIMIT @limit`,
            ).all({ ...place, limit }),
          },
        }
      })
      routes.put<OfWorkspace>(ofWorkspace, async (request) => {
        const place = await placeOf(request)
        const { enable_contact_filter } = parseInput(filter, request.body)
        // Comes before the write, as in the permissions route below, because what follows is
        // stored under the project name.
        contacts.adoptFromName(place.workspaceId, place.projectName)
        prepare(
          `INSERT INTO workspace_security_configs_v2 (workspace_id, enable_global_contacts) VALUES (@projectName, @enabled)
           ON CONFLICT (workspace_id) DO UPDATE SET enable_global_contacts = @enabled`,
        ).run({ projectName: place.projectName, enabled: Number(enable_contact_filter) })
        return { success: true, data: contacts.contactsOf(place).getSecurityConfig() }
      })
      routes.put<OfWorkspace>(`${ofWorkspace}/permissions/:id`, async (request) => {
        const place = await placeOf(request)
        const { id } = request.params
        if (!find('global_contacts', id)) throw notFound()
        // Replaces the whole set rather than merging: { max_execution_time: 60 } followed by {
        // can_execute_scripts: true } leaves just the latter.
        const custom = JSON.stringify(parseInput(rights.partial(), request.body))
        contacts.adoptFromName(place.workspaceId, place.projectName)
        prepare(
          `INSERT INTO workspace_contact_permissions (workspace_id, contact_id, custom_permissions, assigned_by)
           VALUES (@projectName, @id, @custom, @by)
           ON CONFLICT (workspace_id, contact_id) DO UPDATE SET custom_permissions = @custom, assigned_by = @by`,
        ).run({ projectName: place.projectName, id, custom, by: String(request.user.id) })
        return { success: true }
      })
      routes.delete<OfWorkspace>(`${ofWorkspace}/permissions/:id`, async (request) => {
        const place = await placeOf(request)
        // Uses the same condition as the reading route, so no row under another name is left to
        // show up there again. If nothing matches, write answers 404.
        write(
          `DELETE FROM workspace_contact_permissions
           WHERE contact_id = @id AND ${OF_WORKSPACE}`,
          { ...place, id: request.params.id },
        )
        return { success: true }
      })
    })
  }
}

const same = (row: object) => row

/** These are kept as JSON. */
const LISTS: readonly string[] = ['allowed_file_types', 'allowed_directories', 'custom_rules']

/**
 * SQLite has neither lists nor booleans: { can_execute_scripts: true, allowed_file_types: ['pdf']
 * } is stored as 1 and the text '["pdf"]'.
 */
const toTemplateRow = (given: object) =>
  Object.fromEntries(
    Object.entries(given).map(([name, value]) => [
      name,
      LISTS.includes(name) ? JSON.stringify(value) : typeof value === 'boolean' ? Number(value) : value,
    ]),
  )

/**
 * The way back needs the column's name, since a stored 1 doesn't tell whether it was true or a
 * number. Another boolean field in the template would have to be named here too.
 */
const fromTemplateRow = (row: object) =>
  Object.fromEntries(
    Object.entries(row).map(([name, value]) => [
      name,
      LISTS.includes(name)
        ? parseJson(String(value))
        : name === 'can_execute_scripts'
          ? Boolean(value)
          : value,
    ]),
  )
