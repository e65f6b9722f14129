import { clipText } from '../../../base/text/clipText.ts'
import { type ItemFact, rowToFact } from '../items/itemFact.ts'
import type { AttentionRow, ItemRow } from '../store/index.ts'

/** An item with what was said of it before. */
export type SpokenItem = Omit<ItemRow, 'seq' | 'source_version' | 'updated_at'> &
  Pick<AttentionRow, 'revision' | 'voice_line' | 'voice_revision'>

type Told = Pick<ItemFact, 'title' | 'phase' | 'outcome' | 'waitingFor' | 'gist'> & { kind: string }

/** The one sentence in the assistant's voice that devices show with an item. */
export function lineOf(item: SpokenItem): string {
  const told = { kind: item.kind, ...rowToFact(item) }
  return deterministicLine(told) ?? storedLine(item) ?? fallbackLine(told)
}

/** Only as long as the item is what it was then. */
export const storedLine = ({ revision, voice_line, voice_revision }: SpokenItem): string | null =>
  voice_revision === revision ? voice_line : null

/** A turn speaks for itself. */
export function deterministicLine({ kind, title, phase, outcome, gist }: Told): string | null {
  if (kind !== 'turn' || phase !== 'closed' || outcome !== 'done') return null
  return gist ? `${title}做完了：${gist}` : `${title}做完了，回电脑看。`
}

/** By phase, and then by how it ended or for what it waits. */
const LINES: Record<string, string> = {
  doing: '{title}在做了。',
  waiting: '{title}先停着，回到工作台可以接着做。',
  'waiting:material': '{title}缺点东西，等你补上就接着做。',
  'waiting:decision': '{title}等你拿个主意。',
  'closed:done': '{title}做完了。',
  'closed:done_review': '{title}做完了，有几处要你看一眼。',
  'closed:failed': '{title}没做成，要你看一下。',
  'closed:cancelled': '{title}已经停下了。',
  'closed:expired': '{title}已经过去了，不用管了。',
}

export function fallbackLine(item: Told): string {
  const { kind, title, phase, outcome, waitingFor } = item
  if (kind === 'answer' && phase === 'closed') return '你问的写好了。'
  if (kind === 'decision' && outcome === 'done') return '你已经答复过了。'
  const line = LINES[`${phase}:${outcome ?? waitingFor}`] ?? LINES[phase] ?? '{title}有新进展。'
  return deterministicLine(item) ?? line.replace('{title}', () => clipTitle(title))
}

const TITLE_MAX = 24

/** A title in the middle of a sentence. */
export const clipTitle = (title: string): string => clipText(title, TITLE_MAX)
