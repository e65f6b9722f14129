import type { Measured } from './figure.ts'

interface Sides {
  ours(): Promise<number>
  bare(): Promise<number>
}

/**
 * Measures both sides again and again, one right after the other, so that a noisy machine disturbs both alike.
 * The first turn isn't counted: it pays for what stays warm.
 */
export async function takeTurns(turns: number, sides: Sides): Promise<Measured> {
  const measured: Measured = { ours: [], bare: [] }
  for (let turn = 0; turn <= turns; turn++) {
    // Whoever comes second may find something that the first one left behind.
    const order = turn % 2 === 0 ? (['ours', 'bare'] as const) : (['bare', 'ours'] as const)
    for (const side of order) {
      const value = await sides[side]()
      if (turn > 0) measured[side].push(value)
    }
  }
  return measured
}

/** How many milliseconds something takes. */
export async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now()
  await work()
  return performance.now() - startedAt
}
