import { z } from 'zod'
import { listOf, recordOf } from '../../../../../base/data/jsonValues.ts'
import { AppError, codeOf } from '../../../../../base/errors.ts'
import type { FactTypeDeclaration } from '../../../../../records/datasets/index.ts'
import { getLedgerContractSchema } from '../../../../../records/ledger/contract/ledgerContract.ts'
import type { RecordFactInput } from '../../../../../records/ledger/index.ts'
import type { ToolServerActor } from '../../../../runs/index.ts'
import { type BuiltInTool, defineBuiltInTool, toolAnswer } from '../../../builtInTool.ts'
import { DISABLED_REASON } from '../answering.ts'
import {
  LEDGER_MCP_SERVER_NAME,
  type LedgerServerNeeds,
  type LedgerSession,
  showFact,
} from './ledgerSession.ts'

const { shape } = getLedgerContractSchema('recordFactInput')
const { datasetId, businessKey } = shape.recordRef.unwrap().shape

/** The members of the contract. What it refuses beyond their types is left to the ledger, which keeps refusals on record. */
const INPUT = {
  ...shape,
  factType: z.string().describe(shape.factType.description!),
  subjectKey: z.string().describe(shape.subjectKey.description!),
  recordRef: z.object({ datasetId, businessKey }).optional().describe(shape.recordRef.description!),
}

type Input = z.infer<z.ZodObject<typeof INPUT>>

export function createRecordFactTool({ needs, actor, scope, sessionId }: LedgerSession): BuiltInTool {
  const { ledger, datasets } = needs

  return defineBuiltInTool(LEDGER_MCP_SERVER_NAME, {
    name: 'record_fact',
    description:
      "Stamp one fact into the ledger of the organisation. A person's confirmation needs confirmationRef, a rule's result needs ruleRef and the rule's name. Where it was written, by whom and in which conversation is added by the platform.",
    inputSchema: INPUT,
    annotations: { readOnlyHint: false, destructiveHint: false, idempotentHint: true },
    async handler({ recordRef, ruleRef, ...input }) {
      const { userId, employeeId, projectName: workspaceId } = actor
      const conversationId = sessionId()
      const stamp = await stampOf({ ...input, ruleRef })
      const factTypes = createDeclaredFactTypes(needs, actor, scope.projection.ledger)
      factTypes.ensureDeclaredFactType(input.factType)

      const place = { workspaceId, employeeId, runId: null, conversationId }
      const written = record({
        ...input,
        ...stamp,
        ...place,
        declaredFactTypes: factTypes.names,
        ...(recordRef && bindTo(recordRef, { ...place, userId })),
        auditContext: { sessionActor: { userId, employeeId, conversationId } },
      })
      const { duplicate, id } = written
      const fact = showFact(written.fact)
      const { cite, citeHref } = fact
      const data = { recorded: !duplicate, duplicate, id, fact, cite, citeHref }
      // The fact that stands was stamped for something else; it says nothing of this version of the record.
      const unbound = recordRef && {
        recordConfirmed: !duplicate,
        ...(duplicate && { notice: NOT_CONFIRMED }),
      }
      return toolAnswer({ ok: true, data: { ...data, ...unbound } })
    },
  })

  /** What makes the fact confirm a record: both are written at once, or neither. */
  function bindTo(
    recordRef: NonNullable<Input['recordRef']>,
    provenance: object,
  ): Pick<RecordFactInput, 'boundRecordHash' | 'linkInTransaction'> {
    const gate = datasets.prepareRecordConfirmation({ recordRef, orgId: ledger.readOrgId() })
    if (!gate.ok) {
      const { code, message, record } = gate
      throw new AppError(code, message, { statusCode: 409, ...(record && { details: { record } }) })
    }
    const { revision, contentHash: boundRecordHash, ...ref } = gate.record
    return {
      boundRecordHash,
      linkInTransaction({ factId }) {
        const signed = { factId, confirmedRevision: revision, boundRecordHash }
        datasets.attachRecordToFact({ ...ref, ...signed, provenance, inTransaction: true })
      },
    }
  }

  /** Whose word stands for the fact. A model knows the signed-in user by the id, which is no name. */
  async function stampOf({ actorKind, confirmedBy, confirmationRef, ruleRef }: Omit<Input, 'recordRef'>) {
    if (actorKind === 'rule') {
      const isNamed = confirmedBy?.trim() !== ruleRef?.trim()
      return { confirmedBy: isNamed ? confirmedBy : null, confirmationRef: ruleRef }
    }
    const isUser = confirmedBy?.trim() === actor.userId
    return { confirmedBy: isUser ? await ledger.resolveSignerName(actor) : confirmedBy, confirmationRef }
  }

  function record(input: RecordFactInput) {
    try {
      const written = ledger.recordFact(input)
      if (written.ok) return written
    } catch (error) {
      const isUnnamedRule = input.actorKind === 'rule' && codeOf(error) === 'LEDGER_CONFIRMED_BY_REQUIRED'
      throw isUnnamedRule ? ruleNameRequired(error) : error
    }
    throw new AppError('LEDGER_DISABLED', DISABLED_REASON)
  }
}

const NOT_CONFIRMED =
  '台账里已有同一编号的一笔，这次没有新记，这条记录也仍未确认。需要确认它时，请用户点开这条记录的引用，在打开的记录里点「确认这一版」。'

const ruleNameRequired = (cause: unknown) =>
  new AppError(
    'LEDGER_RULE_NAME_REQUIRED',
    'actorKind=rule 时，confirmedBy 必须是这条规则给人看的名字（如「导入核对规则」），不能为空，也不能填 ruleRef。本次没有记账。',
    { statusCode: 400, cause },
  )

/** A fact type that a skill of the run may write. */
type Declared = FactTypeDeclaration & { declaredBy: string }

interface DeclaredFactTypes {
  /** What the store takes as the right to write. */
  names: readonly string[]
  /** Opens the account of a declared type at its first write. What a call says never defines one. */
  ensureDeclaredFactType(factType: string): void
}

function createDeclaredFactTypes(
  { ledger }: Pick<LedgerServerNeeds, 'ledger'>,
  actor: Pick<ToolServerActor, 'employeeId' | 'userId'>,
  declared: unknown,
): DeclaredFactTypes {
  const listed = listOf(recordOf(declared).factTypes)
  const byType = new Map((listed as Declared[]).map((entry) => [entry.type.toLowerCase(), entry]))
  return {
    names: [...byType.keys()],
    ensureDeclaredFactType(factType) {
      const declaration = byType.get(factType.trim().toLowerCase())
      if (!declaration) return
      const { type, fieldHints, declaredBy, ...account } = declaration
      const opened = ledger.getFactType(type)
      if (!opened) {
        ledger.registerFactType({ type, fieldHints, ...account, origin: 'skill', originRef: declaredBy })
      } else if (!opened.fieldHints && fieldHints) {
        // Whoever opened an account has described it; only labels that are missing may come later.
        ledger.backfillFactTypeFieldHints({ type, fieldHints, actor: actor.employeeId ?? actor.userId })
      }
    },
  }
}
