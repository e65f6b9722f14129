/*
 * Answers from the accounts database who may write to a workspace and what that person may ask
 * for, and logs how each sender was judged. contactsOf binds the lookups to one workspace; they
 * query the tables on each call and keep no rows in memory. Workspace reads accept a row under any
 * of the three keys in ContactPlace, while new rows go under projectName alone. A failed read of a
 * contact or of the filter settings becomes null and a failed log entry a warning, so callers must
 * treat null as a refusal; errors from the other queries reach the caller.
 */
import { isJsonObject, parseJson } from '../../../base/data/jsonValues.ts'
import { insertRow, prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Accounts } from '../../../host/accounts/index.ts'

export interface ContactsNeeds {
  accounts: Pick<Accounts, 'db'>
}

/** Somebody whom the installation's owner has entered. */
export interface Contact {
  id: number
  name: string
  email: string
  position: string | null
  department: string | null
  company: string | null
}

export interface SecurityConfig {
  enable_contact_filter: boolean
  allowed_domains: unknown
  default_permissions: unknown
  external_email_handling: string
}

export interface ContactPermissions {
  can_execute_scripts: boolean
  allowed_file_types: unknown
  allowed_directories: unknown
  /** In seconds. */
  max_execution_time: number
  custom_rules: unknown
}

/**
 * Apart from sender_email and was_filtered, the fields go into the log row under their own names,
 * so renaming one here changes the column that insertRow is given.
 */
interface FilterResult {
  sender_email: string
  /** Null also for a mail that only pretends to be the contact's. */
  contact_id: number | null
  subject: string | null
  was_filtered: boolean
  filter_reason: string | null
}

/**
 * A workspace by its key, which follows a folder that is renamed. Older rows stand under the folder's name, or under the
 * one that it had.
 */
export interface ContactPlace {
  workspaceId: string
  projectName: string
  formerId: string
}

/**
 * Applies as a whole to a contact whose position has no template. That includes a null position,
 * since name = NULL matches no row in SQL. The lists and custom_rules are handed out by reference,
 * so a caller must not change them in place.
 */
const ALL_RIGHTS: ContactPermissions = {
  can_execute_scripts: true,
  allowed_file_types: ['*'],
  allowed_directories: ['*'],
  max_execution_time: 1800,
  custom_rules: {
    allow_data_export: true,
    allow_report_generation: true,
    allow_config_access: true,
    allow_system_management: true,
  },
}

/**
 * Returned as it is for a workspace without a settings row, and the base on which a row's values
 * are laid.
 */
const NO_FILTER: SecurityConfig = {
  enable_contact_filter: false,
  allowed_domains: [],
  default_permissions: null,
  external_email_handling: 'block',
}

export const normalizeAddress = (address: string): string => address.trim().toLowerCase()

const CONTACT = 'id, name, email, position, department, company'
/**
 * Needs all three names bound, so a whole ContactPlace has to go to the statement.
 */
export const OF_WORKSPACE = 'workspace_id IN (@workspaceId, @projectName, @formerId)'
/**
 * A comparison gives 1 or 0 in SQLite, so the row under projectName sorts as (1, 0), the one under
 * workspaceId as (0, 1) and the one under formerId as (0, 0). The reads take the first row, which
 * makes the former name the last resort.
 */
const ITS_OWN_FIRST = 'ORDER BY workspace_id = @projectName DESC, workspace_id = @workspaceId DESC'

/**
 * The columns that adoptFromName copies, by table. workspace_id is left out because the copy gets
 * a new one. The text goes straight into the SQL, so it must stay constant, and a column not named
 * here is not carried over.
 */
const SET_BY_PEOPLE = {
  workspace_contact_permissions: 'contact_id, is_enabled, permissions, custom_permissions, assigned_by',
  workspace_security_configs_v2:
    'security_strategy, enable_global_contacts, default_permissions, external_email_handling',
}

export type Contacts = ReturnType<typeof createContacts>

/** Who may write to the workspaces, where only known people may, and what each of them may ask for. */
export function createContacts({ log }: Pick<Environment, 'log'>, needs: ContactsNeeds) {
  const prepare = prepareOnce(() => needs.accounts.db)

  /** Nobody also when that can't be read. */
  function findContact(email: string): Contact | null {
    // A contact whose status is not 'active' is answered like an unknown one.
    const sql = `SELECT ${CONTACT} FROM global_contacts WHERE lower(email) = ? AND status = 'active'`
    try {
      return prepare<Contact>(sql).get(normalizeAddress(email)) ?? null
    } catch (error) {
      log.error('[Contacts] The contacts could not be read:', messageOf(error))
      return null
    }
  }

  /** That of the contact's position, with what was agreed for this workspace in its place. */
  function permissionsOf({ id, position }: Contact, place: ContactPlace): ContactPermissions {
    const template = prepare<Record<keyof ContactPermissions, unknown>>(
      `SELECT can_execute_scripts, allowed_file_types, allowed_directories, max_execution_time, custom_rules
       FROM global_permission_templates WHERE name = ?`,
    ).get(position)
    const own = prepare<{ permissions: string | null; custom_permissions: string | null }>(
      `SELECT permissions, custom_permissions FROM workspace_contact_permissions
       WHERE contact_id = @id AND ${OF_WORKSPACE} ${ITS_OWN_FIRST}`,
    ).get({ id, ...place })
    // SQLite has no booleans, hence the conversion. A NULL column becomes the text "null", which
    // as JSON is null again and so ends as an empty list or object.
    const granted = template && {
      can_execute_scripts: Boolean(template.can_execute_scripts),
      allowed_file_types: parseJson(String(template.allowed_file_types)) ?? [],
      allowed_directories: parseJson(String(template.allowed_directories)) ?? [],
      max_execution_time: Number(template.max_execution_time),
      custom_rules: parseJson(String(template.custom_rules)) ?? {},
    }
    const overrides = [own?.permissions, own?.custom_permissions].map((text) => parseJson(text ?? ''))
    // Later objects win key by key: with 600 seconds in the template, 900 in permissions and 1200
    // in custom_permissions, the result is 1200. The merge is shallow, so an agreed custom_rules
    // replaces the template's entirely instead of adding to it. Text that holds no JSON object
    // changes nothing.
    return Object.assign({}, granted ?? ALL_RIGHTS, ...overrides.filter(isJsonObject))
  }

  return {
    prepare,

    contactsOf: (place: ContactPlace) => ({
      /** Null when it can't be read: whoever asks then lets nobody in. */
      getSecurityConfig(): SecurityConfig | null {
        try {
          const row = prepare<{
            enable_global_contacts: number
            default_permissions: string | null
            external_email_handling: string
          }>(`SELECT * FROM workspace_security_configs_v2 WHERE ${OF_WORKSPACE} ${ITS_OWN_FIRST}`).get(place)
          // No row means that the filter is off and everybody may write, which must stay distinct
          // from the null of a failed read.
          if (!row) return NO_FILTER
          return {
            ...NO_FILTER,
            enable_contact_filter: row.enable_global_contacts === 1,
            default_permissions: parseJson(row.default_permissions ?? '') ?? null,
            external_email_handling: row.external_email_handling,
          }
        } catch (error) {
          log.error('[Contacts] Who may write to a workspace could not be read:', messageOf(error))
          return null
        }
      },

      getGlobalContactByEmail: findContact,

      // Null when the contact is unknown or can't be read. A failure while reading the permissions
      // is not caught here and reaches the caller.
      getContactPermissions(email: string) {
        const contact = findContact(email)
        return contact && { contact, permissions: permissionsOf(contact, place) }
      },

      /** Never throws. */
      logFilterResult({ sender_email, was_filtered, ...result }: FilterResult): void {
        try {
          insertRow(prepare, 'email_filter_logs_v2', {
            workspace_id: place.projectName,
            sender_email: normalizeAddress(sender_email),
            was_filtered: Number(was_filtered),
            ...result,
          })
        } catch (error) {
          log.warn('[Contacts] Who has written is not in the log:', messageOf(error))
        }
      },
    }),

    // datetime() brings the ISO text with its T and Z into SQLite's own form with a space.
    // Compared as plain text, the two forms would sort wrongly within the same day. A row of
    // exactly the given second stays.
    forgetFilterResultsBefore: (time: Date): void =>
      void prepare('DELETE FROM email_filter_logs_v2 WHERE received_at < datetime(?)').run(
        time.toISOString(),
      ),

    /** Gives a workspace what stands under the name of its folder. Another one elsewhere may have that name, too. */
    adoptFromName(name: string, projectName: string): void {
      for (const [table, columns] of Object.entries(SET_BY_PEOPLE)) {
        // A copy, not a move: the rows under the old name stay for whoever else uses it. OR IGNORE
        // skips a row that would break a unique constraint, so settings already made under
        // projectName are not overwritten.
        prepare(`
          INSERT OR IGNORE INTO ${table} (workspace_id, ${columns})
          SELECT @projectName, ${columns} FROM ${table} WHERE workspace_id = @name
        `).run({ name, projectName })
      }
    },

    /** A new workspace of its name begins without them. */
    forgetWorkspace(place: Omit<ContactPlace, 'formerId'>): void {
      // Unlike adoptFromName, this covers the log as well. Rows under a former name are left
      // alone, which is why the place is taken without formerId.
      const tables = [
        'workspace_contact_permissions',
        'workspace_security_configs_v2',
        'email_filter_logs_v2',
      ]
      for (const table of tables) {
        prepare(`DELETE FROM ${table} WHERE workspace_id IN (@workspaceId, @projectName)`).run(place)
      }
    },
  }
}
