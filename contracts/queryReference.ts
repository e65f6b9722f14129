/** By what a card names the saved result of a query, whose rows it doesn't hold. */
export const queryReference = (queryId: string): string => `mivo-data://query/${queryId}`

/** Null for any other text. */
export const queryIdOf = (reference: string): string | null =>
  /^mivo-data:\/\/query\/([\w.-]+)$/.exec(reference)?.[1] ?? null
