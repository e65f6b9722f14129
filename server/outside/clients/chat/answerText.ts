import type { StreamedText } from '../../../agent/runs/index.ts'
import { listOf, recordOf, stringOf } from '../../../base/data/jsonValues.ts'

const BETWEEN_BLOCKS = '\n\n'
/** What the agent program says in the model's place, when a command was typed for instance. */
const SYNTHETIC = '<synthetic>'

/**
 * The agent's own words out of the frames of its turn, each once: neither what tools return nor what its helpers say.
 * Who listens gets them while they are written, and can't be made to forget them: where the agent begins an answer
 * anew, only what goes on from the words already told is told.
 */
export class AnswerText {
  readonly #blocks = new Map<string, string>()
  /** Those that go on in the middle of the one before. */
  readonly #joined = new Set<string>()
  readonly #tell: ((piece: string) => void) | undefined
  #told = ''
  #last: string | undefined
  #isRewriting = false
  /** The agent has begun anew and says something else now. */
  hasDiverged = false

  constructor(tell?: (piece: string) => void) {
    this.#tell = tell
  }

  get text(): string {
    const blocks = [...this.#blocks].filter(([, text]) => text !== '')
    return blocks
      .map(([key, text], index) => (index === 0 || this.#joined.has(key) ? text : BETWEEN_BLOCKS + text))
      .join('')
  }

  /** A piece of a block that is being written. */
  stream({ blockKey, text, replaces = false, continues = false }: StreamedText): void {
    if (continues) this.#joined.add(blockKey)
    const before = replaces ? '' : (this.#blocks.get(blockKey) ?? '')
    const isPlain = !replaces && !this.#isRewriting && before !== '' && blockKey === this.#last
    this.#blocks.set(blockKey, before + text)
    // By far the most pieces go on where the last one ended.
    if (isPlain) this.#say(text)
    else this.#catchUp(blockKey)
  }

  /** A message that is complete. Not every answer was streamed before. */
  complete(message: unknown): void {
    const { type, parent_tool_use_id: parent, message: inner, blockKeys } = recordOf(message)
    const { model, content } = recordOf(inner)
    if (type !== 'assistant' || parent || model === SYNTHETIC) return
    for (const [index, block] of listOf(content).entries()) {
      const { type: kind, text } = recordOf(block)
      const key = stringOf(listOf(blockKeys)[index]) || `${this.#blocks.size}`
      if (kind !== 'text' || this.#blocks.get(key) === text) continue
      this.#blocks.set(key, stringOf(text))
      this.#catchUp(key)
    }
  }

  #catchUp(blockKey: string): void {
    this.#last = blockKey
    const { text } = this
    this.#isRewriting = text.length < this.#told.length
    if (text.startsWith(this.#told)) this.#say(text.slice(this.#told.length))
    else if (!this.#told.startsWith(text)) this.hasDiverged = true
  }

  #say(piece: string): void {
    if (piece === '' || this.hasDiverged) return
    this.#told += piece
    this.#tell?.(piece)
  }
}
