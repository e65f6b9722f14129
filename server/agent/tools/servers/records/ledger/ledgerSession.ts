import { describeFactInUserWords } from '../../../../../../contracts/records/factWording.ts'
import { describeRecordConclusion } from '../../../../../../contracts/records/recordConclusion.ts'
import { messageOf } from '../../../../../base/errors.ts'
import type { Log } from '../../../../../base/log.ts'
import type { Datasets, FactRecordBlock } from '../../../../../records/datasets/index.ts'
import { type NameOf, signerNameOf } from '../../../../../records/ledger/actorNames.ts'
import { buildFactCite } from '../../../../../records/ledger/cites.ts'
import type { Fact, Ledger } from '../../../../../records/ledger/index.ts'
import type { Catalogue } from '../../../../../workspaces/catalogue/index.ts'
import type { ToolServerActor, ToolServerRun } from '../../../../runs/index.ts'

export const LEDGER_MCP_SERVER_NAME = 'ledger'

export type LedgerServerNeeds = WorkspaceNamesNeeds & {
  datasets: Pick<
    Datasets,
    'attachRecordToFact' | 'buildFactRecordBlock' | 'buildFactRecordBlocks' | 'prepareRecordConfirmation'
  >
  ledger: Pick<
    Ledger,
    | 'backfillFactTypeFieldHints'
    | 'createActorNameResolver'
    | 'getFactType'
    | 'getLedgerSummary'
    | 'isLedgerEnabled'
    | 'listFactTypes'
    | 'queryFacts'
    | 'readOrgId'
    | 'recordFact'
    | 'registerFactType'
    | 'resolveSignerName'
  >
}

/** What the tools of one server share. */
export interface LedgerSession {
  log: Log
  needs: LedgerServerNeeds
  actor: ToolServerActor
  /** Its projection publishes what the skills of the present turn declare of the ledger. */
  scope: Pick<ToolServerRun['scope'], 'projection'>
  /** The conversation, as `sessionIdOf` tells it. */
  sessionId: () => string
}

interface WorkspaceNamesNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
}

/** Facts keep the key of the workspace in which they were written; people know it by its name. */
interface WorkspaceNames {
  /** The key that is meant by a key, a folder's name or the name that people see; else the text itself. */
  keyOf(given: string): Promise<string>
  /** The names of workspaces by their keys, as far as they are known. */
  readNames(): Promise<ReadonlyMap<string, string>>
}

export function createWorkspaceNames(log: Log, needs: WorkspaceNamesNeeds, userId: string): WorkspaceNames {
  // An installation without accounts has one user, under this name.
  const list = () => needs.catalogue.listProjectsMetadata(userId === 'default' ? undefined : userId)
  return {
    async keyOf(given) {
      const wanted = given.trim()
      try {
        const workspaces = await list()
        const found =
          workspaces.find(({ name }) => name === wanted) ??
          workspaces.find(({ id }) => id === wanted) ??
          workspaces.find(({ displayName }) => displayName === wanted)
        return found?.name ?? wanted
      } catch (error) {
        log.warn('[LedgerTool] 场所过滤值归一失败，按原值查询:', messageOf(error))
        return wanted
      }
    },
    async readNames() {
      try {
        return new Map((await list()).map(({ name, displayName }) => [name, displayName]))
      } catch (error) {
        log.warn('[LedgerTool] 场所显示名解析失败，按原标识显示:', messageOf(error))
        return new Map()
      }
    },
  }
}

/** A fact as the model gets it. Its whole hashes would only cost tokens: the fingerprint stands for them. */
export function showFact({ contentHash: _, boundRecordHash: __, ...fact }: Fact) {
  return { ...fact, ...buildFactCite(fact) }
}

/** How the facts of a query are shown: with what to tell the user of each, and the record that it confirms. */
export function createShowFacts(
  { datasets }: Pick<LedgerServerNeeds, 'datasets'>,
  nameOf: NameOf,
  workspaceNames: ReadonlyMap<string, string>,
) {
  return (facts: readonly Fact[]) => {
    const bound = datasets.buildFactRecordBlocks(facts.map(({ id }) => id))
    return facts.map((fact) => {
      // A record stays bound to the fact that confirmed it first, also when another stands in its place.
      const record = bound.get(fact.id) ?? (fact.supersedesId ? datasets.buildFactRecordBlock(fact.id) : null)
      const { workspaceId } = fact
      return {
        ...showFact(fact),
        ...(workspaceId && { workspaceDisplayName: workspaceNames.get(workspaceId) ?? workspaceId }),
        inUserWords: describeFactInUserWords(fact, signerNameOf(fact, nameOf)),
        ...(record && { record: showRecord(record) }),
      }
    })
  }
}

function showRecord(record: FactRecordBlock) {
  const { state, coversCurrent, confirmedRevision, currentRevision: revision } = record
  const { usable, sentence } = describeRecordConclusion({ state, coversCurrent, confirmedRevision, revision })
  return { ...record, usableAsConclusion: usable, inUserWords: { conclusion: sentence } }
}
