/** How the assistant tells a person what the digest says. */
export const ORG_DIGEST_NARRATION_RULES: readonly string[] = Object.freeze([
  '数字和说法照着摘要里的说,不要自己相加、换算或补充;摘要里没有的就说没有这项数据。',
  '"这段时间"的每一项各数各的,不要加成一个总数;"累计"不限这段时间,不要说成是这段时间确认的。',
  '写着"暂时读不到"的,说现在读不到,不要说成没有。',
  '更正了一条记录的人只是更正了它,不能说成他确认过。',
  '提到某一条时原样带上它的引用链接,不要改写链接,也不要念出里面的编号。',
])

/** How the assistant tells a person where a record stands. */
export const RECORD_STATUS_NARRATION_RULES: readonly string[] = Object.freeze([
  '每一条照着给出的句子说:是谁确认的、确认的是哪一版、能不能作为结论依据,都不要自己推断。',
  '更正了一条记录的人只是更正了它,不能说成他确认过;原来是谁确认的,另外说明。',
  '查不到的就说查不到,不要引用它,也不要猜它是否存在过。',
  '没有核对的不要说状态;用户想知道,就再查一次。',
])
