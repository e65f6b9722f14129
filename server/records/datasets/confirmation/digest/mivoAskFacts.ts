import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { BuildCiteStatusBlock } from './citeStatus.ts'
import { type BuildOrgOutputDigest, DEFAULT_DIGEST_DAYS, renderOrgOutputDigest } from './outputDigest.ts'

/** What the host knows of a question to the assistant, for its context; empty when the question asks for none of it. */
export type BuildMivoAskOrgFacts = (
  question: string,
  options?: { sinceDays?: number | undefined; memoryTimeoutMs?: number | undefined },
) => Promise<string>

const ORG_DIGEST_BLOCK_TITLE = '[服务器附上的可信数据:组织记录摘要。数字只能照着说]'
const CITE_STATUS_BLOCK_TITLE = '[服务器附上的可信数据:问题里每个引用现在的状态。只能照着说]'

const MEMORY_TIMEOUT_MS = 2000

/** Asks for what the organisation has recorded, gathered or confirmed, or for what waits for somebody. */
export const ORG_DIGEST_ASK_PATTERN = new RegExp(
  [
    /(?:我们|组织|公司|团队|大家|[这上本]个?(?:周|星期|月)|最近|今天|昨天).{0,8}(?:(?<!标)记了|记下|记录了|积累|沉淀|确认了|更正了|作废了)/,
    /(?:多少|几)[条笔张]?(?:业务)?(?:记录|表(?!示|达|现)|台账)/,
    /(?:台账|组织记录|记录)里?(?:都|现在)?有(?:什么|哪些|多少|几)/,
    /(?:确认|更正|作废|记)了(?:多少|几|哪些)[条笔]?/,
    /待补|[等待](?:着)?(?:我|人|谁|大家)?(?:来|去)?(?:确认|补齐|补全)/,
  ]
    .map(({ source }) => source)
    .join('|'),
)

export function createBuildMivoAskOrgFacts(
  buildOrgOutputDigest: BuildOrgOutputDigest,
  buildCiteStatusBlock: BuildCiteStatusBlock,
  log: Log,
): BuildMivoAskOrgFacts {
  /** A block that can't be built is left out: without it the assistant states no numbers. */
  async function titled(title: string, build: () => Promise<string>): Promise<string[]> {
    try {
      const text = await build()
      return text ? [`${title}\n${text}`] : []
    } catch (error) {
      log.warn('[OrgOutputDigest] a block is left out:', messageOf(error))
      return []
    }
  }

  return async (question, { sinceDays = DEFAULT_DIGEST_DAYS, memoryTimeoutMs = MEMORY_TIMEOUT_MS } = {}) => {
    const digest = async () =>
      renderOrgOutputDigest(await buildOrgOutputDigest({ sinceDays, memoryTimeoutMs }))
    const blocks = await Promise.all([
      ORG_DIGEST_ASK_PATTERN.test(question) ? titled(ORG_DIGEST_BLOCK_TITLE, digest) : [],
      titled(CITE_STATUS_BLOCK_TITLE, () => buildCiteStatusBlock(question)),
    ])
    return blocks.flat().join('\n\n')
  }
}
