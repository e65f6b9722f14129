import { defineIntent, toolsOf, whenPresent } from '../defineIntent.ts'
import type { SkillCapability } from '../runRequest.ts'

/** Writing is guarded by the confirmation of each call and not by leaving out the tools. */
export const listRecordsTools = toolsOf({ toolPack: 'records' })

export const RECORDS_GUIDANCE = Object.freeze([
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
          ...datasets.collectDatasetDeclarations(skills),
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
