/*
 * Serves read-only GET routes over the organisation's tables: the list, the candidates that wait,
 * and the rows of one table. A request for one table goes through findReadable, which turns the id
 * in the path into a Dataset or throws a refusal; the two routes that cover many tables drop what
 * accessTo refuses instead of failing. Handlers throw and don't answer errors themselves, so the
 * plugin needs a parent that has set the error handler. The organisation is read anew at each
 * access check, not once at start.
 */
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../../base/environment.ts'
import type { CandidateReads } from '../../datasets/candidates/candidateReads.ts'
import type { Dataset } from '../../datasets/catalogue/dataset.ts'
import type { DatasetCatalogue } from '../../datasets/catalogue/datasetCatalogue.ts'
import type { DatasetAccess } from '../../datasets/confirmation/datasetAccess.ts'
import { releaseOf } from '../../datasets/confirmation/recordSource.ts'
import { normalizeDatasetId } from '../../datasets/datasetId.ts'
import type { ActiveRecords } from '../../datasets/reads/activeRecords.ts'
import type { BoundOrganisation } from '../boundOrganisation.ts'
import { clampLimit, textOrNull } from '../facts/normalise.ts'
import { refusedFor } from './recordRefusals.ts'
import { refusal } from './refusals.ts'
import { toTable } from './tableRows.ts'

export interface DatasetRoutesNeeds {
  /**
   * An intersection of narrow picks, so that a test or another host can supply these few methods
   * without building the whole datasets layer.
   */
  datasets: Pick<DatasetCatalogue, 'getDataset' | 'listDatasets'> &
    Pick<CandidateReads, 'getCandidateSummary' | 'listCandidateRecords'> &
    Pick<DatasetAccess, 'checkDatasetAccess'> &
    ActiveRecords
}

interface OfDataset {
  Params: { datasetId: string }
  Querystring: { limit?: string }
}

/** The most rows of a table that the page gets at once, unless the installation sets another number. */
const USUAL_MAX_ROWS = 5000

/** The tables of the organisation, and what waits in them. */
export function createDatasetRoutes(
  { variables }: Environment,
  needs: DatasetRoutesNeeds,
  { readOrgId }: Pick<BoundOrganisation, 'readOrgId'>,
): FastifyPluginAsync {
  // readOrgId is called inside the arrow, so a change of the bound organisation counts from the
  // next check on.
  const accessTo = (dataset: Dataset) => needs.datasets.checkDatasetAccess({ dataset, orgId: readOrgId() })

  function findReadable(datasetId: string): Dataset {
    // The order decides the answer: a malformed id gives 400 before the catalogue is asked, an
    // unknown one 404, and a table that is closed to this organisation 403 with the code and
    // message of the access check.
    if (!normalizeDatasetId(datasetId)) throw refusedFor('invalid_dataset_id')
    const dataset = needs.datasets.getDataset(datasetId)
    if (!dataset) throw refusedFor('dataset_not_found')
    const access = accessTo(dataset)
    if (!access.ok) throw refusal(403, access.code, access.message)
    return dataset
  }

  function describe(dataset: Dataset) {
    const { id, label, revision, declaredBy, consumers, updatedAt } = dataset
    // A summary without a candidates count is shown as 0 pending. Where it has no lastUpdatedAt,
    // the date of the dataset itself stands in.
    const { total, candidates = 0, lastUpdatedAt } = needs.datasets.getDatasetRecordSummary(id)
    return {
      ...{ id, label, revision, declaredBy, consumers },
      source: sourceOf(dataset),
      rows: total,
      lastUpdatedAt: lastUpdatedAt ?? updatedAt,
      pendingCandidates: candidates,
    }
  }

  return async (app) => {
    app.get<{ Querystring: { limit?: string } }>(
      '/api/records/candidates/summary',
      { config: { failure: 'candidates summary failed' } },
      async ({ query }) => {
        // The limit works before the filter below, so the page can get fewer tables than it asked
        // for.
        const { enabled, datasets: waiting } = needs.datasets.getCandidateSummary({ limit: query.limit })
        const datasets = waiting.filter(({ datasetId }) => {
          const dataset = needs.datasets.getDataset(datasetId)
          // A table that the catalogue doesn't know has nothing to check access against, and its
          // candidates stay in the list. One that is known but refused drops out.
          return !dataset || accessTo(dataset).ok
        })
        // The total is added up after the filter. With counts 3, 4 and a refused 5 it is 7, so it
        // agrees with the tables listed and doesn't give away the refused one.
        return { ok: true, enabled, total: datasets.reduce((sum, { count }) => sum + count, 0), datasets }
      },
    )

    app.get<{ Querystring: { status?: string } }>(
      '/api/records/datasets',
      { config: { failure: 'list datasets failed' } },
      async ({ query }) => {
        const datasets = needs.datasets
          .listDatasets({ status: textOrNull(query.status) ?? 'active' })
          .filter((dataset) => accessTo(dataset).ok)
          .map(describe)
        // Without a comparator, sort() compares as text, so the first after reverse() is the
        // newest as long as the stamps sort as text in the order of time. The default null applies
        // when no table is left.
        const [lastUpdatedAt = null] = datasets
          .map((dataset) => dataset.lastUpdatedAt)
          .sort()
          .reverse()
        return { ok: true, datasets, summary: { count: datasets.length, lastUpdatedAt } }
      },
    )

    app.get<OfDataset>(
      '/api/records/datasets/:datasetId/candidates',
      { config: { failure: 'list candidates failed' } },
      async ({ params, query }) => {
        const { id } = findReadable(params.datasetId)
        // The id comes from the dataset that passed the checks, not from the path.
        const listed = needs.datasets.listCandidateRecords({ datasetId: id, limit: query.limit })
        // The table can be readable and the listing still refuse; its reason must be a key that
        // refusedFor knows, which the types enforce.
        if (!listed.ok) throw refusedFor(listed.reason)
        const { datasetId, datasetLabel, total, records } = listed
        const candidates = records.map((record) => ({
          businessKey: record.businessKey,
          payload: record.payload,
          reason: record.proposedReason,
          proposedAt: record.createdAt,
          proposedConversationId: record.proposedConversationId,
        }))
        return { ok: true, datasetId, datasetLabel, total, candidates }
      },
    )

    app.get<OfDataset>(
      '/api/records/datasets/:datasetId/rows',
      { config: { failure: 'read dataset rows failed' } },
      async ({ params, query }) => {
        const dataset = findReadable(params.datasetId)
        // First the installation's ceiling, then the request's limit within it. As `most` is both
        // the fallback and the ceiling of the second call, a request can ask for fewer rows but
        // not for more.
        const most = clampLimit(variables.KAVRO_RECORDS_OPEN_MAX_ROWS, USUAL_MAX_ROWS, Infinity)
        const limit = clampLimit(query.limit, most, most)
        const listed = needs.datasets.listActiveRecords(dataset.id, { limit })
        if (!listed.ok) throw refusedFor(listed.reason)
        // The revision is that of the listing, while label and columns come from the dataset read
        // before it.
        const { datasetId, datasetRevision: revision, total, truncated, records } = listed
        return {
          ok: true,
          datasetId,
          label: dataset.label,
          revision,
          ...toTable(dataset, records),
          total,
          truncated,
        }
      },
    )
  }
}

/** A package's reference also names folders and files, which stay here. */
function sourceOf(dataset: Dataset) {
  // A dataset may have no source reference, and the value in one isn't known to be text; whatever
  // isn't a string becomes null.
  const fingerprint = dataset.currentSourceRef?.manifestSha256
  return {
    kind: dataset.currentSourceKind,
    releaseId: releaseOf(dataset),
    fingerprint: typeof fingerprint === 'string' ? fingerprint : null,
  }
}
