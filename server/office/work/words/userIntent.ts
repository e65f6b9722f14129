import { ASSISTANT_NAME } from '../../../../contracts/assistantName.ts'

/**
 * What a user has asked for in so many words. A model may only stop, continue, narrow or revise a work on the strength
 * of the user's own sentence; when in doubt, the answer is no, and the user is asked.
 */

const ASSISTANT_NAMES = ['mivo', ASSISTANT_NAME, '欧扎'].join('|')
const MENTION = new RegExp(`@\\s*(?:${ASSISTANT_NAMES})(?![a-z])`, 'gi')

/** Only what is said, without blanks, punctuation and the assistant's name. */
const essenceOf = (text: string) => text.replace(MENTION, '').replace(/[\s\p{P}\p{S}]/gu, '')

export type BrakeAction = 'stop' | 'pause' | 'continue'

const BRAKE_MAX_CHARS = 14

const LEAD = '(?:好的?|行|嗯|那就?|请|麻烦你?|你|帮我|现在|赶紧|快)*'
const NAMED = '(?:这个|这件|那个|那件|它|这件事|这件工作|这个工作|这个任务|任务|工作)'
const OBJECT = `${NAMED}?`
/**
 * "先停…" leaves it open, and what is stopped for good can't be taken up again. So it can't by "停了" alone, which tells
 * or asks how it is as often as it commands.
 */
const BRAKES: readonly [BrakeAction, RegExp][] = [
  [
    'stop',
    whole(
      `(?:把${OBJECT})?(?:停下来?|停止|停掉|停|取消掉?|终止|中止|(?:算了)?(?:不用|不要|别)再?做了|(?:算了)?不做了)${OBJECT}`,
    ),
  ],
  ['stop', whole(`把${NAMED}(?:停|取消|终止|中止)掉?了`)],
  [
    'pause',
    whole(
      `(?:把${OBJECT})?(?:先?暂停|先停|先?停一下|先?停一停|先?停一会儿?)(?:一下|一会儿?|下来?|住)?${OBJECT}`,
    ),
  ],
  ['continue', whole(`(?:继续|接着)(?:做|干|处理|进行|执行|完成|跑|弄)?(?:下去)?${OBJECT}`)],
]

function whole(pattern: string): RegExp {
  return new RegExp(`^${LEAD}${pattern}$`)
}

const STOP_NEGATION = /(?:别|不要|不用|不必|不能|没|先不)(?:再|先)?(?:暂?停|取消|终止|中止)/
const CONTINUE_NEGATION = /(?:别|不要|不用|不必|不能|不|没)(?:再|先)?(?:继续|接着)/

const QUESTION_MARK = /[?？﹖]/

/** A message that is nothing but a short command to a work; anything else is talk, and a question is no command. */
export function roomBrakeIntent(text: string): BrakeAction | null {
  if (QUESTION_MARK.test(text)) return null
  const words = essenceOf(text).replace(/[吧呀啊哈哦嘛呢喔噢]+$/, '')
  if (words === '' || [...words].length > BRAKE_MAX_CHARS) return null
  if (STOP_NEGATION.test(words) || CONTINUE_NEGATION.test(words)) return null
  return BRAKES.find(([, template]) => template.test(words))?.[0] ?? null
}

const clausesOf = (text: string) => text.replace(MENTION, ' ').split(/[，。；！,.;!\n]+/)

/** Somebody who asks how it is, or what would be if, wants nothing done. */
const ASKING =
  /[?？﹖]|吗|么$|为什么|为何|怎么|是不是|有没有|什么时候|多久|会不会|会怎|了没|如果|要是|万一|的话|假如|是否/
/** "停了，对吗？" asks about the clause before. */
const TAG = /^(?:对不对|是不是|(?:对|是|真的|没错)[吗吧么嘛?？﹖])/
/** "能停下吗？" is a request, politely. */
const POLITE = /^(?:你|请|麻烦)?(?:能不能|可不可以|可以|能)(?!.*(?:为什么|怎么|什么时候))/

/** Whether one of the clauses asks for it, and none of its words takes that back. */
function asksFor(text: string, wish: RegExp, not: RegExp): boolean {
  return clausesOf(text).some((clause, index, clauses) => {
    const words = clause.trim()
    const isAsked =
      (ASKING.test(words) && !POLITE.test(words.replace(QUESTION_MARK, ''))) ||
      TAG.test(clauses[index + 1]?.trim() ?? '')
    return !isAsked && wish.test(words) && !not.test(words)
  })
}

const WORK_VERB = '(?:做|弄|搞|跑|查|写|处理|跟进|跟|管|整理|汇总|统计|继续|出|要)'
const STOP = new RegExp(
  [
    // "停车", "停产" and "停止合作" are what works are about.
    '停(?:下来?|掉|手|了|一下|一停|一会儿?|吧|止(?:吧|掉|这|那|它|执行|处理|工作|任务|汇总|$)|$)',
    '(?:取消|终止|中止|撤销|作废)(?:掉|吧|了吧|这|那|它|工作|任务|执行|汇总|$)',
    `(?:不用|不要|别|不必|不需要|甭)(?:再|继续)?${WORK_VERB}了`,
    '不(?:做|弄|搞|要|用|需要)了',
  ].join('|'),
)
const NOT_STOP = /(?:别|不要|不用|不必|不能|不想|没有?|已经?|被|刚)(?:再|先)?(?:停|取消|终止|中止|撤销|作废)/

export const hasExplicitStopIntent = (text: string) => asksFor(text, STOP, NOT_STOP)

const CONTINUE = /继续|接着(?:做|干|处理|弄|跑|来|往下)|往下做|恢复(?:执行|处理|吧|$)/
const NOT_CONTINUE = /(?:别|不要|不用|不必|不能|不想|不|没有?|暂时?)(?:再|先|急着?)?(?:继续|接着|往下|恢复)/

export const hasExplicitContinueIntent = (text: string) => asksFor(text, CONTINUE, NOT_CONTINUE)

const NARROW = new RegExp(
  [
    '(?:不|别|不用|不要|甭)(?:再)?等(?!于|价|同)',
    '(?:只|仅)(?:要|用|需要?|做|看|算|统计|汇总|出|含|包括|包含|覆盖|按|留|保留|管)',
    '去掉|剔除|除掉|排除|拿掉|删掉|减掉|撤掉|缩小|缩减|少做|跳过',
    '(?:不|不用|不要|别|不必|先不|暂不|不需要)(?:再)?(?:算|统计|管|包括|包含|含|覆盖|做|要|加|带|看|汇总)',
    '先?(?:按|用|出)(?:已有|现有|手头|手上|目前)',
  ].join('|'),
)
const NOT_NARROW =
  /(?:别|不要|不能|不用|不许)(?:再|先)?(?:只|仅|去掉|剔除|排除|拿掉|删掉|缩小|缩减|少做|跳过|漏)|不只|不仅/

export const hasExplicitNarrowingIntent = (text: string) => asksFor(text, NARROW, NOT_NARROW)

/** A few letters stand in almost every sentence, unless they are all that was said. */
const MIN_QUOTE_CHARS = 4

/** Whether the words that a model quotes are really the user's, and not what it makes of them. */
export function quoteAnchored(quote: string, sources: readonly string[]): boolean {
  const words = essenceOf(quote)
  const said = sources.map(essenceOf)
  if (words.length >= MIN_QUOTE_CHARS) return said.some((text) => text.includes(words))
  return words.length > 1 && said.includes(words)
}
