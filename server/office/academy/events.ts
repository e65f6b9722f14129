import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isJsonObject, type JsonRecord, parseJson, recordOf, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { appendLine } from '../../base/files/appendLine.ts'
import { assertRealPathInside } from '../../base/files/pathInside.ts'
import { firstCharacters } from '../../base/text/clipText.ts'

/** Everything that is written down of somebody's first hour. A name that isn't here is no event. */
const ACADEMY_EVENT_NAMES = [
  // The way in, as the page tells it.
  ...['onboarding_started', 'authenticated', 'workspace_selected', 'landed', 'onboarding_skipped'],
  ...['provisioning_started', 'provisioning_completed', 'provisioning_failed'],
  ...['triage_shown', 'triage_choice'],
  ...['voyage_act_started', 'voyage_act_completed', 'voyage_act_skipped', 'voyage_reentered'],
  ...['voyage_landing', 'triage_script_skipped', 'voyage_focus_exited'],
  ...['ceremony_started', 'ceremony_finished', 'ceremony_scene_shown', 'ceremony_name_submitted'],
  ...['ceremony_skipped', 'meet_ready', 'voyage_teacher_cta'],
  ...['playbook_previewed', 'playbook_applied'],
  ...['voyage_task_chosen', 'voyage_task_improved', 'voyage_task_retried', 'voyage_task_closed'],
  ...['lesson_started', 'lesson_act_completed', 'lesson_completed', 'lesson_skipped'],
  ...['academy_panel_opened'],
  ...['runtime_lazy_install_triggered', 'runtime_lazy_install_success', 'runtime_lazy_install_failed'],
] as const

export type AcademyEvent = JsonRecord & { name: string; timestamp: string }

/** What happened in the first hour, line by line. It stays on this machine, and nobody's work depends on it. */
export interface AcademyEvents {
  /** Never fails; null when the event was not written. */
  recordAcademyEvent(event: JsonRecord): Promise<AcademyEvent | null>
  /** The same for what a page says. */
  recordClientEvent(body: unknown): Promise<AcademyEvent | null>
  /** The oldest first; none when the log can't be read. */
  readAllAcademyEvents(): Promise<AcademyEvent[]>
}

export function createAcademyEvents({
  paths,
  stateFiles,
}: Pick<Environment, 'paths' | 'stateFiles'>): AcademyEvents {
  const path = () => join(paths.getMivoAcademyDir(), 'events.jsonl')

  async function recordAcademyEvent(event: JsonRecord): Promise<AcademyEvent | null> {
    const name = textOf(event.name)
    if (!ACADEMY_EVENT_NAMES.some((known) => known === name)) return null
    const written = { ...event, name, timestamp: textOf(event.timestamp) || new Date().toISOString() }
    try {
      const file = path()
      await assertRealPathInside(paths.getMivoDir(), file)
      await stateFiles.inTurn(file, () => appendLine(file, JSON.stringify(written)))
      return written
    } catch {
      return null
    }
  }

  return {
    recordAcademyEvent,
    recordClientEvent: (body) =>
      recordAcademyEvent({ name: recordOf(body).name, ...sanitizeClientEventPayload(body) }),

    async readAllAcademyEvents() {
      const text = await readFile(path(), 'utf8').catch(() => '')
      return text
        .split('\n')
        .map(parseJson)
        .filter((event): event is AcademyEvent => isJsonObject(event))
    },
  }
}

const MOST_FIELDS = 8
const LONGEST_VALUE = 80
const FIELD_NAME = /^[A-Za-z][A-Za-z0-9_]{0,31}$/
/** The server's own to say. */
const RESERVED = ['name', 'timestamp', 'userId']

/** What a page may say about an event: a few short values, and never when it was or whose it is. */
function sanitizeClientEventPayload(payload: unknown): JsonRecord {
  const kept: JsonRecord = {}
  if (!isJsonObject(payload)) return kept
  for (const [name, value] of Object.entries(payload)) {
    if (Object.keys(kept).length === MOST_FIELDS) break
    if (!FIELD_NAME.test(name) || RESERVED.includes(name)) continue
    if (typeof value === 'string') kept[name] = firstCharacters(value, LONGEST_VALUE)
    else if (typeof value === 'boolean' || Number.isFinite(value)) kept[name] = value
  }
  return kept
}
