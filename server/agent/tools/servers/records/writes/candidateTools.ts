/*
 * Makes the three tools for records that are not data yet: one proposes, one adopts, one discards.
 * A proposal is written at once, without a preview, because it leaves the contents and the
 * revision of the dataset as they are. Adopting and discarding go through writeApproved, which
 * makes a dry run until a person has approved the very call. All three first ask
 * assertWritableDataset, so nothing is read or written for a dataset that is closed to this
 * organisation.
 */
import { z } from 'zod'
import { type BuiltInTool, toolAnswer } from '../../../builtInTool.ts'
import { writeRejection } from '../answering.ts'
import type { RecordsSession } from '../recordsSession.ts'
import { keyNote, type RecordWriting } from './recordWriting.ts'
import { datasetId, row } from './saveTools.ts'

const businessKey = z.string().describe('Business key of the proposed record')

/** Records that an employee proposes, and what a person decides about them. */
export function createCandidateTools(
  { needs, sessionId }: RecordsSession,
  { declare, assertWritableDataset, writeActor, writeApproved, describeRecord }: RecordWriting,
): BuiltInTool[] {
  const { datasets } = needs

  /** A key can have been given up and proposed anew while somebody was thinking about it. */
  const targetOf = (key: string, id: string) => ({
    fingerprint: datasets.getRecord({ datasetId: id, businessKey: key })?.fingerprint ?? null,
  })

  return [
    declare(
      'propose_record',
      'Propose a record that you know only in part or are not sure of. It is kept for a person to complete and does not count as data until then.',
      {
        datasetId,
        payload: row.describe(
          'What is known, with the business key field; other required fields may be missing',
        ),
        reason: z.string().optional().describe('Why it is only proposed; shown to the person who decides'),
      },
      async (input) => {
        const dataset = assertWritableDataset(input.datasetId)
        const { payload, reason } = input
        // There is no dryRun here: this call already stores the proposal, together with the
        // conversation it came from.
        const answer = datasets.proposeRecord({
          datasetId: dataset.id,
          payload,
          reason,
          conversationId: sessionId(),
          ...writeActor(),
        })
        // The key note is added because a proposal without the business key is refused, and after
        // a skill has renamed the key the agent may well have sent the wrong field.
        if (!answer.ok) throw writeRejection(answer, keyNote(dataset))
        const { duplicate, revision, droppedFields = [] } = answer
        // The description is spread last and may be an empty object, in which case fingerprint,
        // state and the like are simply absent. The proposal is stored all the same.
        const data = {
          action: 'propose_record',
          datasetId: dataset.id,
          businessKey: answer.businessKey,
          duplicate,
          datasetRevision: revision,
          droppedFields,
          ...(await describeRecord(dataset, answer.businessKey)),
        }
        // A second proposal under the same key creates nothing and is still answered with ok. Only
        // the flag and this sentence tell the two cases apart, as the revision stays the same in
        // both.
        const message = duplicate
          ? `这个编号下已经挂着一条待补记录了，没有重复创建。数据集修订号仍是 ${revision}。`
          : `已记为待补记录，等人来确认。它还不算这个数据集的数据，修订号仍是 ${revision}。`
        return toolAnswer({ ok: true, executed: true, data, message })
      },
    ),
    declare(
      'adopt_record',
      'Turn a proposed record into a saved one. Previews first; a person approves.',
      {
        datasetId,
        businessKey,
        payload: row.optional().describe('The completed record; without it the proposal is taken as it is'),
      },
      async (input) => {
        const dataset = assertWritableDataset(input.datasetId)
        const { payload } = input
        const request = { datasetId: dataset.id, businessKey: input.businessKey, payload, ...writeActor() }
        // The target puts the fingerprint of the present proposal into the plan. The revision
        // alone would not do: discarding "E-1" and proposing it anew leaves it at 0, yet an
        // approval for the first proposal must not adopt the second.
        return writeApproved({
          action: 'adopt_record',
          input,
          dataset,
          withRecord: true,
          target: targetOf(input.businessKey, dataset.id),
          // Preview and write share one request and differ in dryRun alone, so what the person saw
          // is worked out from the same input as what is written.
          attempt: (dryRun) => datasets.adoptRecord({ ...request, dryRun }),
          message: (revision) => `已采纳为正式记录，数据集修订号现在是 ${revision}。`,
        })
      },
    ),
    declare(
      'discard_record',
      'Drop a proposed record, leaving a trace. Previews first; a person approves.',
      { datasetId, businessKey, reason: z.string().optional().describe('Why it is dropped') },
      async (input) => {
        const dataset = assertWritableDataset(input.datasetId)
        const { reason } = input
        const request = { datasetId: dataset.id, businessKey: input.businessKey, reason, ...writeActor() }
        // withRecord stays off, so the answer to a discard carries no description of a record.
        return writeApproved({
          action: 'discard_record',
          input,
          dataset,
          target: targetOf(input.businessKey, dataset.id),
          // The revision doesn't move here, so writeApproved sees it equal to that of the dataset
          // and leaves the materialized file alone.
          attempt: (dryRun) => datasets.discardRecord({ ...request, dryRun }),
          message: (revision) =>
            `已丢弃这条待补记录。它本来就不算这个数据集的数据，所以修订号仍是 ${revision}。`,
        })
      },
    ),
  ]
}
