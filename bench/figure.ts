/** One figure of the system, beside the bare part that it stands on. */
export interface Figure {
  /** Under which it can be run alone. */
  name: string
  what: string
  unit: 'ms' | 'MB' | 'a second'
  /** How many times the bare part's figure ours may be at most, or has to be at least. */
  goal: { atMost: number } | { atLeast: number }
  measure(): Promise<Measured>
}

export interface Measured {
  /** One value for each turn. */
  ours: number[]
  bare: number[]
  /** Limits of their own that the figure has to keep as well. */
  also?: Limit[]
}

interface Limit {
  what: string
  value: number
  unit: string
  below: number
}

export function describe(figure: Figure, { ours, bare, also = [] }: Measured): string {
  const ratio = median(ours) / median(bare)
  const { goal, unit } = figure
  const [keepsGoal, words] =
    'atMost' in goal
      ? [ratio <= goal.atMost, `at most ${goal.atMost}`]
      : [ratio >= goal.atLeast, `at least ${goal.atLeast}`]
  const keepsLimits = also.every(({ value, below }) => value < below)
  const limits = also.map(
    ({ what, value, unit: of, below }) => `${what} ${Math.round(value)} ${of}, limit ${below}`,
  )
  return inColumns(
    figure.name,
    figure.what,
    inWords(median(ours), unit),
    inWords(median(bare), unit),
    ratio.toFixed(2),
    words,
    (keepsGoal && keepsLimits ? 'met' : 'MISSED') + (limits.length > 0 ? ` (${limits.join('; ')})` : ''),
  )
}

export const HEADING = inColumns('name', 'figure', 'ours', 'bare part', 'ratio', 'goal', '')

function inColumns(name: string, what: string, ...rest: string[]): string {
  const [ours = '', bare = '', ratio = '', goal = '', verdict = ''] = rest
  return [
    name.padEnd(14),
    what.padEnd(58),
    ours.padStart(16),
    bare.padStart(16),
    ratio.padStart(7),
    ` ${goal.padEnd(13)}`,
    verdict,
  ]
    .join(' ')
    .trimEnd()
}

function inWords(value: number, unit: Figure['unit']): string {
  const digits = value < 10 ? 2 : value < 100 ? 1 : 0
  return `${value.toLocaleString('en', { minimumFractionDigits: digits, maximumFractionDigits: digits })} ${unit}`
}

export function median(values: readonly number[]): number {
  const sorted = [...values].sort((a, b) => a - b)
  const middle = sorted.length / 2
  return (sorted[Math.floor(middle)]! + sorted[Math.ceil(middle) - 1]!) / 2
}
