/*
 * Recognises questions about confirmed entries from the wording of a message and offers a single
 * tool that queries the ledger. The ledger gate decides on availability.
 */
import { LEDGER_PRESENT_GATE } from '../availabilityGates.ts'
import { defineIntent, whenPresent } from '../defineIntent.ts'

export const LEDGER_ASK_UNAVAILABLE_REASON = 'no_confirmed_records'

/**
 * 确认过没, 确认过吗 and 确认过了吗 match, but the plain statement 确认过了 does not. 算数吗 also belongs to the
 * pattern of record-ask, so 张三那条算数吗 brings both intents.
 */
export const LEDGER_ASK_PATTERN =
  /台账|算数吗|算不算数|确认过(?:没|了?吗)|谁确认的|盖过章|有(?:没有)?(?:确认|签字)记录/

export const LEDGER_ASK_GUIDANCE = Object.freeze([
  '用户问台账 / 有没有确认记录:用 query_ledger 查,按 subjectKey 精确查是否已确认过;回答说清谁在什么时候确认的,原样粘贴 cite。',
  '用户随口一问时只读不写:记入台账只在技能规定的核验流程里发生,不要因为用户一句话就承诺替他记入。',
])

/** Questions to the ledger. Only skills write to it, so asking brings no tool that does. */
export const ledgerAskIntent = defineIntent({
  key: 'ledger-ask',
  exposure: {
    mcpServer: 'ledger',
    toolPack: 'ledger',
    tools: () => ['mcp__ledger__query_ledger'],
    excludeActors: ['mivo'],
  },
  sources: { fast: [LEDGER_ASK_PATTERN] },
  ratchet: { enabled: true },
  availability: (readGate) => readGate(LEDGER_PRESENT_GATE),
  unavailableReason: LEDGER_ASK_UNAVAILABLE_REASON,
  guidance: whenPresent(LEDGER_ASK_GUIDANCE),
  legacy: {
    reasons: {
      hint: 'ledger read tool was recommended by a previous run',
      fast: 'ledger keyword found in user message',
    },
    projection: { field: 'view' },
  },
})
