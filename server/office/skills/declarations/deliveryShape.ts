import { isJsonObject, stringOf } from '../../../base/data/jsonValues.ts'
import { messageOf } from '../../../base/errors.ts'
import { ANY_DEPTH } from './pathPattern.ts'

const KINDS = ['directory', 'file'] as const
const FIELDS = ['kind', 'path', 'entry', 'title', 'required']

type Kind = (typeof KINDS)[number]

/** The shape of something that the runs of a skill hand over. */
export interface DeliveryContract {
  kind: Kind
  /** In the workspace; a star stands for any characters of one segment. */
  path: string
  /** The page with which a folder opens. */
  entry?: string
  title?: string
  /** Whether a run that used the skill and brought nothing of this shape has failed to deliver. */
  required: boolean
}

export interface DeliveryRules {
  /** The path in its normal form. Fails with what is wrong about it. */
  normalizeRelativePath(path: unknown, options: { field: string }): string
  /** Whether a file belongs to the platform, to version control or to a package manager. */
  isSystemMemberPath(path: string): boolean
  DELIVERY_DEFAULT_ENTRY: string
  DELIVERY_TITLE_MAX: number
}

/** The contract, or everything that is wrong with it. */
export function readDeliveryShape(rules: DeliveryRules, shape: unknown): DeliveryContract | string[] {
  if (!isJsonObject(shape)) return ['必须是对象']
  const others = Object.keys(shape).filter((field) => !FIELDS.includes(field))
  const kind = KINDS.find((known) => known === shape.kind)
  const complaints = thoseThatApply({
    [`未知字段 ${others.join(', ')}`]: others.length > 0,
    'kind 只能是 directory 或 file': !kind,
  })
  /** The empty text for a path that breaks the rules. */
  const readPath = (path: unknown, field: string) => {
    try {
      return rules.normalizeRelativePath(path, { field })
    } catch (error) {
      complaints.push(messageOf(error))
      return ''
    }
  }

  const path = readPath(String(shape.path ?? ''), 'path')
  if (path === '') return complaints
  complaints.push(...complainAboutPath(rules, path, kind))

  const { entry: givenEntry = null, title: givenTitle = null, required = true } = shape
  const hasEntry = givenEntry !== null && givenEntry !== ''
  const entry =
    kind === 'directory' && hasEntry ? readPath(givenEntry, 'entry') : rules.DELIVERY_DEFAULT_ENTRY
  const title = stringOf(givenTitle)
  complaints.push(
    ...thoseThatApply({
      'file 类型不需要 entry': kind !== 'directory' && 'entry' in shape,
      'title 必须是非空字符串': givenTitle !== null && title.trim() === '',
      [`title 超过 ${rules.DELIVERY_TITLE_MAX} 字符`]: title.length > rules.DELIVERY_TITLE_MAX,
      'required 必须是布尔值': typeof required !== 'boolean',
    }),
  )
  if (complaints.length > 0 || !kind) return complaints
  return {
    kind,
    path,
    ...(kind === 'directory' && { entry }),
    ...(title && { title: title.trim() }),
    required: required === true,
  }
}

/** A pattern names what it delivers: not everything, nothing at the top of a workspace, nothing of the system's. */
function complainAboutPath(rules: DeliveryRules, path: string, kind: Kind | undefined): string[] {
  const segments = path.split('/')
  const atAnyDepth = segments[0] === ANY_DEPTH
  const patterns = atAnyDepth ? segments.slice(1) : segments
  const sample = patterns.join('/').replaceAll('*', 'x')
  return thoseThatApply({
    '** 只能作为 path 的第一段': patterns.some((pattern) => pattern.includes(ANY_DEPTH)),
    'directory 的 path 不支持 **：目录范围必须由固定前缀确定': atAnyDepth && kind === 'directory',
    '** 之后至少还要有一段': patterns.length === 0,
    'path 末段必须含字面字符，不能是任意文件': atAnyDepth && /^\*+$/.test(patterns.at(-1) ?? ''),
    'path 至少要有两段（输出根目录 + 成果），不能把工作空间顶层当成果': !atAnyDepth && patterns.length < 2,
    'path 不能落在系统路径里': rules.isSystemMemberPath(kind === 'directory' ? `${sample}/x` : sample),
  })
}

function thoseThatApply(complaints: Record<string, boolean>): string[] {
  return Object.keys(complaints).filter((complaint) => complaints[complaint])
}
