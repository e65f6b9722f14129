import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { recordOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { readFolderEntries } from '../../../base/files/readFolder.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { CloudEntry, PlaybookFact, PlaybookFacts } from './playbookFacts.ts'

type LocalScope = NonNullable<ReturnType<Identity['localScope']>>

export interface FactJournalsNeeds {
  identity: Pick<Identity, 'localScope'>
  playbooks: {
    /** Those that the organisation has provided, by their folders; also such as can't be read any more. */
    listManagedPlaybooks(): Promise<Map<string, { dir: string; manifest: Record<string, unknown> }>>
    /** Fails for a playbook that isn't whole. */
    fingerprintPlaybook(dir: string): Promise<string>
  }
}

/** The files in which facts wait, beside what they are about, until they stand in the assistant's own journal. */
export interface FactJournals {
  /** Writes down what waits in such a file, and answers what the file holds then. */
  flushFactJournal(file: string): Promise<Record<string, unknown>>
  /** For a start: whatever was written only into the files. */
  recoverPlaybookFacts(): Promise<void>
}

export function createFactJournals(
  { log, paths, stateFiles }: Environment,
  needs: FactJournalsNeeds,
  { commitFact, syncFact }: Pick<PlaybookFacts, 'commitFact' | 'syncFact'>,
): FactJournals {
  /** Those that can't be written down now, and whether the others are. */
  function commitEach(waiting: readonly unknown[]): PlaybookFact[] {
    return (waiting as PlaybookFact[]).filter((fact) => {
      try {
        commitFact(fact)
        return false
      } catch (error) {
        // It belongs to somebody who has left, and can never be told.
        if (codeOf(error) === 'STALE_LOCAL_EPOCH') return false
        log.warn('[MivoEvents] Pending journal fact:', messageOf(error))
        return true
      }
    })
  }

  async function flushFactJournal(file: string): Promise<Record<string, unknown>> {
    let state: Record<string, unknown> = {}
    await stateFiles.update(
      file,
      (stored) => {
        state = recordOf(stored)
        const { pendingFacts, pendingFact, removalDirectory } = state
        const waiting = Array.isArray(pendingFacts) ? pendingFacts : pendingFact ? [pendingFact] : []
        // What isn't gone yet was not removed.
        const isPremature = typeof removalDirectory === 'string' && existsSync(removalDirectory)
        if (waiting.length === 0 || isPremature) return undefined
        const left = commitEach(waiting)
        if (left.length === waiting.length) return undefined
        const { pendingFact: _, ...others } = state
        state = { ...others, pendingFacts: left, ...(left.length > 0 && pendingFact ? { pendingFact } : {}) }
        return state
      },
      { mode: 0o600 },
    )
    // Such a file holds nothing else.
    const isJournal = basename(dirname(file)) === 'sync-facts'
    if (isJournal && Array.isArray(state.pendingFacts) && state.pendingFacts.length === 0) {
      await rm(file, { force: true })
    }
    return state
  }

  async function recoverDefinition(dir: string, marker: Record<string, unknown>, scope: LocalScope) {
    const { pendingFact, manifestHash } = marker
    if ((await needs.playbooks.fingerprintPlaybook(dir)) !== manifestHash) {
      throw new Error('MARKER_HASH_MISMATCH')
    }
    const fact = recordOf(pendingFact).event
      ? (pendingFact as PlaybookFact)
      : syncFact(marker as unknown as CloudEntry, 'installed', { scope })
    commitFact(fact)
  }

  return {
    flushFactJournal,

    async recoverPlaybookFacts() {
      const scope = needs.identity.localScope()
      if (!scope) return
      for (const { dir, manifest } of (await needs.playbooks.listManagedPlaybooks()).values()) {
        const isOfNow = !manifest.localEpoch || manifest.localEpoch === scope.binding.localEpoch
        if (manifest.orgId !== scope.identity.orgId || !isOfNow) continue
        await recoverDefinition(dir, manifest, scope).catch((error) =>
          log.warn('[MivoEvents] Marker recovery failed:', messageOf(error)),
        )
      }
      for (const file of await jsonFilesIn(paths.getLocalPlaybooksStateDir(), 3)) {
        await flushFactJournal(file).catch((error) =>
          log.warn('[MivoEvents] Journal recovery failed:', file, messageOf(error)),
        )
      }
    },
  }
}

async function jsonFilesIn(folder: string, depth: number): Promise<string[]> {
  const entries = await readFolderEntries(folder)
  const found: string[][] = []
  for (const entry of entries) {
    const path = join(folder, entry.name)
    if (entry.isFile() && entry.name.endsWith('.json')) found.push([path])
    if (entry.isDirectory() && depth > 0) found.push(await jsonFilesIn(path, depth - 1))
  }
  return found.flat()
}
