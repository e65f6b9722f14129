/*
 * Collects the playbooks from the built-in, local and cloud folders, validates each and marks
 * which one counts where several share an id. Folders are read in the order of RANKS, and a broken
 * playbook becomes an entry with its error instead of failing the list. Loading goes through the
 * same listing, so it sees the same winners. Nothing is kept between calls.
 */
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Environment } from '../../../base/environment.ts'
import { AppError, messageOf } from '../../../base/errors.ts'
import { readFolderEntries } from '../../../base/files/readFolder.ts'
import { readSmallFile } from '../../../base/files/readSmallFile.ts'
import { resolveUnpackedResourcePath } from '../../../base/files/resolveUnpackedResourcePath.ts'
import { CLOUD_MANIFEST_FILE } from '../../../base/files/systemPaths.ts'
import { readMarker } from '../../skills/copies/markers.ts'
import { fingerprintManifest, validatePlaybookManifest } from './manifest.ts'
import type {
  AnyPlaybook,
  CloudPlaybookMarker,
  InvalidPlaybook,
  PlaybookRecord,
  PlaybookSource,
} from './playbookRecords.ts'

/** Those that come with this release. */
export const BUILTIN_PLAYBOOKS_DIR = resolveUnpackedResourcePath(
  fileURLToPath(new URL('../starters', import.meta.url)),
)

/**
 * Of several with the same id the last of these counts: what the organisation provides is the same for everybody, and
 * who has written a new version of a built-in one wants that.
 */
const RANKS: readonly PlaybookSource[] = ['builtin', 'local', 'cloud']
/**
 * These stand in the reason shown with a hidden playbook.
 */
const SOURCE_LABELS: Readonly<Record<PlaybookSource, string>> = {
  builtin: '内置',
  local: '本地',
  cloud: '企业下发',
}

export interface PlaybookLibrary {
  /** All there are, also those that can't be applied and those that another one hides. Read anew each time. */
  listPlaybooks(): Promise<AnyPlaybook[]>
  /** The one that counts; fails when there is none, or when it can't be applied. */
  loadPlaybook(id: string): Promise<PlaybookRecord>
}

export function createPlaybookLibrary({ paths }: Pick<Environment, 'paths'>): PlaybookLibrary {
  async function listPlaybooks(): Promise<AnyPlaybook[]> {
    const folders = {
      builtin: BUILTIN_PLAYBOOKS_DIR,
      local: paths.getLocalPlaybooksDir(),
      cloud: paths.getCloudPlaybooksDir(),
    }
    // Promise.all keeps the order of RANKS whichever folder is read first, so the list runs from
    // built-in to cloud.
    const found = await Promise.all(RANKS.map((source) => readSource(source, folders[source])))
    return markShadowed(found.flat())
  }

  return {
    listPlaybooks,

    async loadPlaybook(id) {
      // Hidden ones must go before the search by id, or a local playbook would be found ahead of
      // the cloud's of the same id.
      const effective = (await listPlaybooks()).filter(({ shadowedBy }) => !shadowedBy)
      const found = effective.find((playbook) => playbook.id === id)
      if (!found) {
        const ids = effective.map((playbook) => playbook.id).join('、') || '（无）'
        const message = `组织蓝图不存在：${id}。可用蓝图：${ids}`
        throw new AppError('PLAYBOOK_NOT_FOUND', message, { statusCode: 404 })
      }
      // An invalid winner ends in an error; there is no falling back to a valid one that it hides.
      if (found.valid) return found
      throw new AppError('PLAYBOOK_INVALID', `组织蓝图校验失败（${id}）：${found.error}`, { statusCode: 422 })
    },
  }
}

/** Of the manifest in a folder; fails when it isn't whole. */
export async function fingerprintPlaybook(dir: string): Promise<string> {
  // Unlike the listing, this doesn't compare meta.id with the folder's name, so a folder under
  // another name can be fingerprinted as well.
  const text = await readSmallFile(join(dir, 'playbook.json'))
  return fingerprintManifest(validatePlaybookManifest(JSON.parse(text)))
}

async function readSource(source: PlaybookSource, folder: string): Promise<AnyPlaybook[]> {
  const entries = await readFolderEntries(folder)
  const names = entries
    .filter((entry) => entry.isDirectory() && entry.name !== 'state' && !entry.name.startsWith('.'))
    .map(({ name }) => name)
  const playbooks = await Promise.all(names.map((name) => readPlaybook(source, folder, name)))
  return playbooks.filter((playbook) => playbook !== null)
}

/** Null for a folder that holds none. */
async function readPlaybook(
  source: PlaybookSource,
  folder: string,
  name: string,
): Promise<AnyPlaybook | null> {
  const dir = join(folder, name)
  // A playbook.json that can't be read counts as absent, so the folder is left out of the list;
  // one that is read but can't be parsed is listed as invalid.
  const text = await readSmallFile(join(dir, 'playbook.json')).catch(() => null)
  if (text === null) return null
  // Markers are looked for in cloud folders alone, so a local playbook gets neither `cloud` nor
  // `locked`.
  const marker = source === 'cloud' ? await readMarker(dir, CLOUD_MANIFEST_FILE) : null
  const place = {
    id: name,
    source,
    dir,
    ...(marker && { cloud: marker as CloudPlaybookMarker, locked: marker.locked === true }),
  }
  // Faults in the JSON, the schema, the cross-checks and the id all end in the same kind of entry,
  // which still has the folder's name as its id.
  try {
    const manifest = validatePlaybookManifest(JSON.parse(text))
    // Lookup and shadowing go by the folder's name, so a manifest with another id would be known
    // by two.
    if (manifest.meta.id !== name) throw new Error(`目录名 ${name} 与 meta.id ${manifest.meta.id} 不一致`)
    return { ...place, valid: true, manifest, manifestHash: fingerprintManifest(manifest) }
  } catch (error) {
    return { ...place, valid: false, error: messageOf(error) } satisfies InvalidPlaybook
  }
}

/**
 * Gives back new objects for playbooks that share an id and leaves the others as they are. Rank
 * alone decides, so an invalid cloud playbook still hides a valid local one.
 */
function markShadowed(playbooks: AnyPlaybook[]): AnyPlaybook[] {
  const rankOf = ({ source }: AnyPlaybook) => RANKS.indexOf(source)
  const byId = Map.groupBy(playbooks, ({ id }) => id)
  return playbooks.map((playbook) => {
    // Each playbook was grouped under its own id, so the group exists.
    const namesakes = byId.get(playbook.id)!
    if (namesakes.length === 1) return playbook
    // For one id in all three sources the cloud's wins at rank 2 and gets `shadows` of builtin and
    // local; those two get `shadowedBy` cloud.
    const winner = namesakes.reduce((best, each) => (rankOf(each) > rankOf(best) ? each : best))
    if (playbook === winner) {
      return { ...playbook, shadows: namesakes.filter((each) => each !== winner).map(({ source }) => source) }
    }
    const shadowedReason = `同 id 的${SOURCE_LABELS[winner.source]}蓝图优先生效，此条目当前不生效`
    return { ...playbook, shadowedBy: winner.source, shadowedReason }
  })
}
