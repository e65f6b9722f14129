import type { DatasetSkill } from '../../../records/datasets/index.ts'
import { RECORDS_PRESENT_GATE } from '../availabilityGates.ts'
import { defineIntent, toolsOf, whenPresent } from '../defineIntent.ts'
import type { SkillCapability } from '../runRequest.ts'

/** Writing is guarded by the confirmation of each call and not by leaving out the tools. */
const listRecordsTools = toolsOf({ toolPack: 'records' })

const RECORDS_GUIDANCE = Object.freeze([
  '业务记录的说法:向用户描述记录时用用户的话——"记下了 / 存进了「表名」""这条已确认(谁、什么时候)""这条还没有人确认";表按名字叫,不说数据集、record、fact、ledger、科目、记录 id 之类的内部词。',
  '工具回执里每条记录都带 inUserWords:状态、谁负责、算不算数(conclusion)、确认之后有没有改过,照这几句原话说;这条算不算数、能不能作依据只照 conclusion 说,标题和小结也不能和它相反;state、responsible.kind、revision、drifted、matchesCurrent 这些是给你判断用的代码值,一个字都不要说给用户,也不要自己翻译它们。',
  '确认之后记录又被改了,原来的确认不会作废、记录也不会回到未确认:确认仍然有效,但只覆盖它签的那一版,改过之后的这一版还没有人确认——在改之前就要这样预告,不要说"改了之后原确认作废"。',
  '提到某条记录时原样粘贴工具返回的 cite——每一条都要带,表格里列出的每一行也要带,不要只写编号或名字;不要放进反引号或代码块(那样就点不了);不要自己拼链接,平台解析不出的链接会显示成断裂引用。',
  '引用还没有人确认的记录时,要说明它尚未确认、不能作为结论依据;需要人工确认时,请用户点开这条记录的引用,在打开的记录里点「确认这一版」——你不能替用户确认,也不要自己填确认依据。',
])

/** Skills that keep or use tables of business records. */
export const recordsIntent = defineIntent({
  key: 'records',
  exposure: {
    mcpServer: 'records',
    toolPack: 'records',
    tools: listRecordsTools,
    excludeActors: ['mivo'],
  },
  sources: {
    snapshot(snapshot, _run, { datasets }) {
      const skills = (snapshot?.capabilities?.skills ?? []).filter((skill) => declares(skill) || uses(skill))
      if (skills.length === 0) return null
      const names = skills.map(({ name }) => name.trim()).filter((name) => name !== '')
      const isOwned = skills.some(declares)
      return {
        matchedBy: isOwned ? 'skill_dataset_declaration' : 'skill_dataset_usage',
        reason: isOwned ? 'an active skill declares datasets' : 'an active skill declares requires.datasets',
        evidence: {
          skillNames: [...new Set(names)].sort(),
          // The tool server learns of new tables from here and never from the arguments of a call.
          ...datasets.collectDatasetDeclarations(skills as readonly DatasetSkill[]),
        },
      }
    },
  },
  guidance: whenPresent(RECORDS_GUIDANCE),
  legacy: {
    view: 'snapshot',
    missEvidence: () => ({ skillNames: [], declarations: [], usage: {}, conflicts: [] }),
    projection: { field: 'view' },
  },
})

function declares({ datasetDeclarations }: SkillCapability): boolean {
  return Array.isArray(datasetDeclarations) && datasetDeclarations.length > 0
}

function uses({ datasetUsage }: SkillCapability): boolean {
  return Array.isArray(datasetUsage) && datasetUsage.length > 0
}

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
