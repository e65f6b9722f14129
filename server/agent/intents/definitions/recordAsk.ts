import { RECORDS_PRESENT_GATE } from '../availabilityGates.ts'
import { defineIntent } from '../defineIntent.ts'
import { listRecordsTools } from './records.ts'

/** 标记一下 marks something and keeps no record of it. */
const RECORD_ASK_PATTERN =
  /算数吗|算不算数|作数吗|作不作数|(?<!标)记录?(?:下来|一下)|登记(?:一下|到|进)|[这那哪]条记录|[未待没]确认的记录/

export const RECORD_ASK_GUIDANCE = Object.freeze([
  '用户问"某某那条算数吗":先用 list_datasets 按名字找到那张表,再用 query_records 查出那一条,照回执回答;没有查到就说没有查到,不要凭对话里的印象说算数。',
  '用户说"记下来 / 改成……":内容齐全时用 save_record 写进对应的表(先预览,用户确认之后才存进去);缺内容或拿不准时用 propose_record 提一条待补的,并说清还缺什么。',
  '三种说法不要混:"记下来"是写进组织的表,"算数吗"是问有没有人确认过,"记住"是希望你以后记得他的习惯——"记住"的内容不写进表里。',
])

export const RECORD_ASK_NO_TABLES_GUIDANCE = Object.freeze([
  '这个组织还没有任何表:用户问哪一条算不算数、或者要你记下来时,如实说现在没有可以查、可以存的表,不要说已经记下了;可以问用户要不要先写进工作空间里的一个文件。',
])

/** Whether an entry in one of the organisation's tables counts, and new entries. */
export const recordAskIntent = defineIntent({
  key: 'record-ask',
  exposure: {
    mcpServer: 'records',
    toolPack: 'records',
    tools: listRecordsTools,
    excludeActors: ['mivo'],
  },
  sources: { fast: [RECORD_ASK_PATTERN] },
  ratchet: { enabled: true },
  // An outsider's 记下来 must not lead to an entry that others rely on.
  trust: { untrustedChannel: 'deny' },
  availability: (readGate) => readGate(RECORDS_PRESENT_GATE),
  unavailableReason: 'no_tables',
  guidance: ({ present, unavailableReason }) =>
    present ? RECORD_ASK_GUIDANCE : unavailableReason && RECORD_ASK_NO_TABLES_GUIDANCE,
  legacy: {
    reasons: {
      hint: 'record tools were recommended by a previous run',
      fast: 'record keyword found in user message',
    },
    projection: { field: 'view' },
  },
})
