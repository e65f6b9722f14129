/**
 * What a test puts in a subsystem's surroundings: every operation that it needs, each answering with no more than
 * the test is about. A new need shows as a compile error in the tests that lack it.
 */
export type TestNeighbours<Needs> = Needs extends (...input: infer Input) => unknown
  ? { answer(...input: Input): unknown }['answer']
  : Needs extends readonly unknown[]
    ? Needs
    : Needs extends object
      ? { [Name in keyof Needs]: TestNeighbours<Needs[Name]> }
      : Needs

export const asNeighbours = <Needs>(neighbours: TestNeighbours<Needs>): Needs => neighbours as Needs
