import { isJsonObject } from '../../../../base/data/jsonValues.ts'
import { firstCharacters } from '../../../../base/text/clipText.ts'
import { MOST_ANSWER_CHARACTERS, type ToolAnswer, toolAnswer } from '../../builtInTool.ts'

/** For the words that say that something was left out. */
const ROOM_FOR_NOTE = 500
const CELL_CHARACTERS = 1000

type Payload = Record<string, unknown>
type WithData = Payload & { data: Payload }

/** The payload as an answer that the model gets to read. What doesn't fit is left out at the end, and that is said. */
export function fittingAnswer(payload: Payload): ToolAnswer {
  const { data } = payload
  const answer = (fitting: Payload) => toolAnswer(fitting, { textOnly: true })
  if (!isJsonObject(data)) return answer(payload)
  const { schemaGroups, ...rest } = data
  if (schemaGroups !== undefined && lengthOf(payload) <= MOST_ANSWER_CHARACTERS) return answer(payload)
  // Without the same tables once more, and then without a long statement, which the model has written itself.
  const candidates = [
    { ...payload, data: rest },
    { ...payload, data: { ...rest, sql: undefined, params: undefined }, artifact: undefined },
  ]
  const fitting = candidates
    .values()
    .map(shortenList)
    .find((each) => each !== null)
  return answer(fitting ?? { ...payload, data: TOO_LONG })
}

const TOO_LONG = { truncated: true, note: '结果太长，无法显示。请少选一些列，或缩小查询范围。' }

/** Null when it doesn't fit even without its list. */
function shortenList(payload: WithData): Payload | null {
  const { name, list, room } = measure(payload)
  if (room < 0) return null
  if (!name) return payload
  const shown = takeFitting(list, room)
  if (shown === list) return payload
  if (shown.length === 0) return null
  const isKept = isJsonObject(payload.artifact) && payload.artifact.dataRef !== undefined
  const rest = isKept
    ? '完整结果在 artifact 的数据引用里，用户在表格中能看到。'
    : '需要其余部分时请缩小范围再次调用。'
  const note = `这里只有 ${list.length} 项中的前 ${shown.length} 项，过长的值也被截短。${rest}`
  const data = { ...payload.data, truncated: true, shownCount: shown.length, note, [name]: shown }
  return { ...payload, data }
}

/** The one long list of a payload, and how many characters everything else leaves for it. */
function measure({ data, ...payload }: WithData) {
  const name = ['rows', 'tables', 'plan'].find((each) => Array.isArray(data[each]))
  const list = name ? (data[name] as unknown[]) : []
  const withoutList = { ...payload, data: name ? { ...data, [name]: [] } : data }
  return { name, list, room: MOST_ANSWER_CHARACTERS - ROOM_FOR_NOTE - lengthOf(withoutList) }
}

/**
 * The list itself when there is room for it; else as many of it as fit with shortened values. The others, which may be
 * thousands, aren't looked at.
 */
function takeFitting(list: readonly unknown[], room: number): readonly unknown[] {
  const taken: unknown[] = []
  let left = room
  let leftForWhole = room
  for (const item of list) {
    const short = shortenCells(item)
    const length = lengthOf([[[short]]])
    left -= length
    leftForWhole -= short === item ? length : lengthOf([[[item]]])
    if (left < 0) return taken
    taken.push(short)
  }
  return leftForWhole < 0 ? taken : list
}

/** The same item when none of its values is too long. */
function shortenCells(item: unknown): unknown {
  const isLong = (value: unknown) => typeof value === 'string' && value.length > CELL_CHARACTERS
  if (!isJsonObject(item) || !Object.values(item).some(isLong)) return item
  const shorten = (value: unknown) =>
    isLong(value) ? `${firstCharacters(value as string, CELL_CHARACTERS)}…` : value
  return Object.fromEntries(Object.entries(item).map(([name, value]) => [name, shorten(value)]))
}

const lengthOf = (value: unknown) => JSON.stringify(value, null, 2).length
