/*
 * Answers HTTP requests about the organisation's tables and their records: it lists them, shows
 * rows, candidates and single records, summarises cited references, takes confirmations and
 * changes a table's status. Handlers read the organisation from the ledger, ask the store, and
 * either return JSON or throw a refusal. The outer plugin sets up the answers to errors and the
 * ledger check first and then registers the dataset routes inside itself, so that they share both.
 * Reads of one table go through `findReadable`, which settles access before the store is asked for
 * rows or candidates.
 */
import type { FastifyPluginAsync } from 'fastify'
import { isRecord } from '../../../contracts/isRecord.ts'
import { recordOf, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import type { AppError } from '../../base/errors.ts'
import type { Accounts } from '../../host/accounts/index.ts'
import { normalizeDatasetId } from '../ledger/cites.ts'
import { readLimit, textOrNull } from '../ledger/facts/normalise.ts'
import type { Ledger } from '../ledger/index.ts'
import { answerRefusals, refusal, signerOf, splitList, tooMany } from '../ledger/routes/refusals.ts'
import type { CandidateReads } from './candidates/candidateReads.ts'
import type { Dataset } from './catalogue/dataset.ts'
import type { DatasetCatalogue } from './catalogue/datasetCatalogue.ts'
import { readSchemaDialect } from './catalogue/schemaDialect.ts'
import type { DatasetAccess } from './confirmation/datasetAccess.ts'
import { releaseOf } from './confirmation/description.ts'
import type { DrawerConfirmation } from './confirmation/drawerConfirmation.ts'
import type { RecordReferences } from './confirmation/recordReferences.ts'
import type { RecordView } from './confirmation/recordView.ts'
import type { ActiveRecords } from './reads/activeRecords.ts'
import type { DatasetRecord } from './writes/record.ts'

export interface RecordRoutesNeeds {
  accounts: Pick<Accounts, 'adminTokenAuth'>
  ledger: Pick<Ledger, 'createActorNameResolver' | 'readOrgId' | 'isLedgerEnabled'>
}

type Parts = DatasetParts &
  Pick<RecordReferences, 'resolveRecordRefSummaries'> &
  RecordView &
  DrawerConfirmation

/**
 * Fastify has decoded the path by then, so the key `E/1` arrives whole from `E%2F1`. No schema
 * checks the body, which is why it stays `unknown` until a handler has looked at it.
 */
interface OfRecord {
  Params: { datasetId: string; businessKey: string }
  Body: unknown
}

/**
 * 50 references pass, 51 are refused with a 400.
 */
const MAX_REFS = 50

/** The organisation's records. People only confirm them here, and say which tables are in use. */
export function createRecordRoutes(
  env: Environment,
  needs: RecordRoutesNeeds,
  store: Parts,
): FastifyPluginAsync {
  return async (app) => {
    // The tag, a route's `failure` text and the error make up the log line of an unexpected
    // failure, while the client gets the general words in `ROUTER.internal`.
    answerRefusals(app, ROUTER, env.log)

    // An empty table must not look like one that is switched off.
    app.addHook('preHandler', async () => {
      // Asked at each request, so switching the ledger off takes effect without registering the
      // routes again. An `onRequest` check such as the admin token still runs before this.
      if (!needs.ledger.isLedgerEnabled()) throw refusedFor('ledger_disabled')
    })

    // A Fastify child plugin takes over the hooks that its parent has when it is registered.
    // Placed above the hook, the dataset routes would answer without the ledger check.
    await app.register(createDatasetRoutes(env, needs, store))

    app.get<{ Querystring: { refs?: string } }>(
      '/api/records/refs/summary',
      { config: { failure: 'ref summary failed' } },
      async ({ query }) => {
        const hrefs = splitList(query.refs)
        if (hrefs.length > MAX_REFS) throw tooMany('RECORDS_TOO_MANY_REFS', MAX_REFS, hrefs.length)
        // Preparing the resolver is asynchronous but the store's work is not, so it is awaited
        // here once and handed over as a plain function.
        const nameOf = await needs.ledger.createActorNameResolver()
        const orgId = needs.ledger.readOrgId()
        return { ok: true, ...store.resolveRecordRefSummaries({ hrefs, orgId, nameOf }) }
      },
    )

    app.get<OfRecord>(
      '/api/records/datasets/:datasetId/records/:businessKey',
      { config: { failure: 'read record view failed' } },
      async ({ params }) => {
        const nameOf = await needs.ledger.createActorNameResolver()
        const view = store.buildRecordView({ ...params, orgId: needs.ledger.readOrgId(), nameOf })
        if (view.ok) return view
        // A forbidden view brings its own code and words. The other reasons are keys of
        // `REFUSALS`: a blank business key, for example, becomes 400 `RECORDS_INVALID_REF`.
        throw view.reason === 'forbidden' ? refusal(403, view.code, view.message) : refusedFor(view.reason)
      },
    )

    app.post<OfRecord>(
      '/api/records/datasets/:datasetId/records/:businessKey/confirm',
      { config: { failure: 'drawer confirm failed' } },
      async (request) => {
        // The signer comes from the session. Without a usable name the request ends in a 401
        // before the store is touched, so no confirmation is left unsigned.
        const confirmedBy = signerOf(request)
        if (!confirmedBy) throw refusal(401, 'RECORDS_CONFIRMED_BY_REQUIRED', '拿不到登录身份，无法确认。')
        // Only `revision` is taken from the body; a `confirmedBy` sent along has no effect. A body
        // that is no object gives an undefined revision, which is answered like an outdated one,
        // with a 409.
        return store.confirmRecordVersionFromDrawer({
          ...request.params,
          revision: isRecord(request.body) ? request.body.revision : undefined,
          orgId: needs.ledger.readOrgId(),
          confirmedBy,
          userId: request.user.id,
        })
      },
    )
  }
}

const ROUTER = {
  tag: '[RecordsRoutes]',
  internal: { code: 'RECORDS_INTERNAL_ERROR', message: '业务记录层内部错误，请稍后重试或联系管理员。' },
}

/**
 * `ActiveRecords` comes in whole and brings `listActiveRecords` and `getDatasetRecordSummary`,
 * which the handlers below rely on.
 */
type DatasetParts = Pick<DatasetCatalogue, 'getDataset' | 'listDatasets' | 'setDatasetStatus'> &
  Pick<CandidateReads, 'getCandidateSummary' | 'listCandidateRecords'> &
  Pick<DatasetAccess, 'checkDatasetAccess'> &
  ActiveRecords

interface OfDataset {
  Params: { datasetId: string }
  Querystring: { limit?: string }
}

/** The most rows of a table that the page gets at once, unless the installation sets another number. */
const USUAL_MAX_ROWS = 5000

/** The tables of the organisation, and what waits in them. */
function createDatasetRoutes(
  { log, variables }: Environment,
  needs: RecordRoutesNeeds,
  store: DatasetParts,
): FastifyPluginAsync {
  // The organisation is read anew for each check, not once when the routes are set up.
  const accessTo = (dataset: Dataset) =>
    store.checkDatasetAccess({ dataset, orgId: needs.ledger.readOrgId() })

  // The order decides the answer: a malformed id gives 400, an unknown one 404, and a table of
  // another organisation 403. Callers go on with the id of the dataset returned, not with the text
  // from the path.
  function findReadable(datasetId: string): Dataset {
    if (!normalizeDatasetId(datasetId)) throw refusedFor('invalid_dataset_id')
    const dataset = store.getDataset(datasetId)
    if (!dataset) throw refusedFor('dataset_not_found')
    const access = accessTo(dataset)
    if (!access.ok) throw refusal(403, access.code, access.message)
    return dataset
  }

  function describe(dataset: Dataset) {
    const { id, label, revision, declaredBy, consumers, updatedAt } = dataset
    // A summary that names no candidates counts as 0, and where it has no time of its own the
    // table's `updatedAt` stands in.
    const { total, candidates = 0, lastUpdatedAt } = store.getDatasetRecordSummary(id)
    return {
      id,
      label,
      revision,
      declaredBy,
      consumers,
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
        const { enabled, datasets: waiting } = store.getCandidateSummary({ limit: query.limit })
        // Tables of other organisations drop out, but an id that the catalogue doesn't know stays
        // in. The total is summed after this filter: with one candidate in an own table and one in
        // a foreign table, it is 1.
        const datasets = waiting.filter(({ datasetId }) => {
          const dataset = store.getDataset(datasetId)
          return !dataset || accessTo(dataset).ok
        })
        return { ok: true, enabled, total: datasets.reduce((sum, { count }) => sum + count, 0), datasets }
      },
    )

    app.get<{ Querystring: { status?: string } }>(
      '/api/records/datasets',
      { config: { failure: 'list datasets failed' } },
      async ({ query }) => {
        const datasets = store
          .listDatasets({ status: textOrNull(query.status) ?? 'active' })
          .filter((dataset) => accessTo(dataset).ok)
          .map(describe)
        // Times are compared as text, which gives the newest one only while they share a sortable
        // format. An empty list yields null.
        const [lastUpdatedAt = null] = datasets
          .map((dataset) => dataset.lastUpdatedAt)
          .sort()
          .reverse()
        return { ok: true, datasets, summary: { count: datasets.length, lastUpdatedAt } }
      },
    )

    // It holds for the whole organisation, so it is for whoever runs the server.
    app.put<OfDataset & { Body: unknown }>(
      '/api/records/datasets/:datasetId/status',
      { onRequest: needs.accounts.adminTokenAuth, config: { failure: 'set dataset status failed' } },
      async ({ params, body, user }) => {
        // The admin token doesn't lift the access check: a foreign table is refused with a 403
        // here too.
        const { id } = findReadable(params.datasetId)
        const changed = store.setDatasetStatus(id, textOf(recordOf(body).status))
        if (!changed.ok) throw refusedFor(changed.reason)
        const { label, status } = changed.dataset
        log.info(`${ROUTER.tag} ${id} is ${status} now`, { userId: user.id })
        return { ok: true, dataset: { id, label, status } }
      },
    )

    app.get<OfDataset>(
      '/api/records/datasets/:datasetId/candidates',
      { config: { failure: 'list candidates failed' } },
      async ({ params, query }) => {
        const { id } = findReadable(params.datasetId)
        const listed = store.listCandidateRecords({ datasetId: id, limit: query.limit })
        if (!listed.ok) throw refusedFor(listed.reason)
        const { datasetId, datasetLabel, total, records } = listed
        // The record is cut down to what the page needs, and its creation time goes out as the
        // time of the proposal.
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
        // The installation's number has no upper bound and is read at each request. It then serves
        // as both the default and the ceiling for the page's own limit: with the variable at 1,
        // `limit=10000` still gives one row.
        const most = readLimit(variables.KAVRO_RECORDS_OPEN_MAX_ROWS, USUAL_MAX_ROWS, Infinity)
        const limit = readLimit(query.limit, most, most)
        const listed = store.listActiveRecords(dataset.id, { limit })
        if (!listed.ok) throw refusedFor(listed.reason)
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
  // The reference is stored data of no fixed shape, so a fingerprint that is no string is answered
  // as null.
  const fingerprint = dataset.currentSourceRef?.manifestSha256
  return {
    kind: dataset.currentSourceKind,
    releaseId: releaseOf(dataset),
    fingerprint: typeof fingerprint === 'string' ? fingerprint : null,
  }
}

/**
 * `as const` keeps the keys exact, so `refusedFor` accepts just these reasons. A new reason from
 * the store needs an entry here before the code type-checks.
 */
const REFUSALS = {
  ledger_disabled: [503, 'RECORDS_DISABLED', '业务记录没有开启（LEDGER_ENABLED=false）。'],
  invalid_dataset_id: [400, 'RECORDS_INVALID_DATASET_ID', '表 id 不合法（只接受小写字母数字与 . _ -）。'],
  invalid_ref: [400, 'RECORDS_INVALID_REF', '表 id 或业务键不合法。'],
  invalid_status: [400, 'RECORDS_INVALID_STATUS', '表的状态只能是 active 或 deprecated。'],
  dataset_not_found: [404, 'RECORDS_DATASET_NOT_FOUND', '没有这张表。'],
  record_not_found: [404, 'RECORDS_RECORD_NOT_FOUND', '这张表里没有这条记录。'],
} as const

/** What the records layer gives as a reason, as an answer to the page. */
function refusedFor(reason: keyof typeof REFUSALS): AppError {
  const [statusCode, code, message] = REFUSALS[reason]
  return refusal(statusCode, code, message)
}

/** Records as the rows of a table: the key first, then the fields as they are declared, then any others. */
function toTable({ businessKey, schema }: Dataset, records: readonly DatasetRecord[]) {
  // A table that declares no business key still needs a key column, which then gets this name.
  const keyField = businessKey ?? 'business_key'
  // The payload's own value of the key field takes the place of the first member.
  const rows = records.map((record) => ({ [keyField]: record.businessKey, ...record.payload }))
  // A set keeps the order of first insertion. With the key `no`, the declared fields `name` and
  // `no`, and a payload that also has `extra`, the columns are `no`, `name`, `extra`.
  const names = new Set([keyField, ...readSchemaDialect(schema).fields.map(({ name }) => name)])
  for (const row of rows) for (const name of Object.keys(row)) names.add(name)
  return { businessKey: keyField, columns: [...names].map((key) => ({ key })), rows }
}
