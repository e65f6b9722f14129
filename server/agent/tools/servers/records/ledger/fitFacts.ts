import { shrinkRecordToFit } from '../../../../../records/datasets/reads/queryBudget.ts'

/** The agent program shows the model only the beginning of an answer that has more than 50,000. */
const MAX_CHARACTERS = 48_000

/** As many facts as the model gets to see, but at least one, so that the next page begins further on. */
export function fitFacts<Shown extends object>(facts: readonly Shown[]) {
  const fitting: ReturnType<typeof shrinkRecordToFit<Shown>>[] = []
  let room = MAX_CHARACTERS
  for (const fact of facts) {
    const characters = JSON.stringify(fact).length + ','.length
    if (characters > room && fitting.length > 0) break
    fitting.push(characters > room ? shrinkRecordToFit(fact, room) : fact)
    room -= characters
  }
  return fitting
}
