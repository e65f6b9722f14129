/*
 * Goes through the stored candidates that don't say where their content came from, and sets it
 * from the archive they belong to. Rows are grouped by archive, so that one read of a diff serves
 * all its candidates. A failed read leaves its group untouched, while an abort ends the whole
 * pass.
 */
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Experiences } from '../experiences/experiences.ts'
import type { DiffRead, MemorySources } from '../governance/memoryDiff.ts'
import type { OpenVikingClient } from '../service/openVikingClient.ts'
import { entryUriOf, textOfEntry } from './extractedExperiences.ts'

/**
 * An earlier release kept whatever an experience's file held at that moment. Their own archives tell what they had
 * written.
 */
export type RepairCandidates = (client: OpenVikingClient, signal: AbortSignal) => Promise<void>

type Parts = Pick<MemorySources, 'readArchiveMemoryDiff'> &
  Pick<Experiences, 'listExperienceCandidatesWithoutContentSource' | 'repairExperienceCandidateContent'>

export function createRepairCandidates({ log }: Pick<Environment, 'log'>, parts: Parts): RepairCandidates {
  return async (client, signal) => {
    const { tenantId: accountId, defaultUserId: ovUserId } = client.config
    if (!ovUserId) return
    const rows = parts.listExperienceCandidatesWithoutContentSource({ accountId, ovUserId })
    let [repaired, unavailable] = [0, 0]
    for (const [archiveUri, some] of Map.groupBy(rows, (row) => row.archiveUri)) {
      // A group without an archive address keeps this empty list, and its candidates end as
      // unavailable.
      let diff: Pick<DiffRead, 'entries'> = { entries: [] }
      try {
        const archive = { client, sessionRef: '', archiveUri, runId: some[0]!.sourceRunId }
        if (archiveUri) diff = await parts.readArchiveMemoryDiff(archive, signal)
      } catch (error) {
        // An abort must not pass for a failed read, or the loop would go on to the next archive.
        signal.throwIfAborted()
        log.warn('[OpenViking] 存量经验候选修正读归档失败,下轮再试:', messageOf(error))
        continue
      }
      signal.throwIfAborted()
      for (const { id, entryUri, op } of some) {
        // Both addresses are brought to the form that names the user, so that one with and one
        // without the name still match. The operation has to agree as well.
        const entry = diff.entries.find(
          (each) => each.op === op && entryUriOf(each.memoryUri, ovUserId) === entryUriOf(entryUri, ovUserId),
        )
        const text = entry
          ? textOfEntry(entry)
          : { content: null, contentSource: 'unavailable' as const, extractedAt: null }
        // `repaired` counts what the store reports as changed; `unavailable` counts rows without a
        // text, changed or not.
        if (parts.repairExperienceCandidateContent(id, text)) repaired += 1
        if (text.contentSource === 'unavailable') unavailable += 1
      }
    }
    if (repaired > 0) {
      log.info('[OpenViking] 存量经验候选正文已按归档核对:', { checked: rows.length, repaired, unavailable })
    }
  }
}
