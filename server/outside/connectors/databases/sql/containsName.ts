/** Whether a name stands in a text as a word of its own, in any script. Both are given in lower case. */
export function containsName(text: string, name: string): boolean {
  return new RegExp(`(?<![\\p{L}\\p{N}_$])${RegExp.escape(name)}(?![\\p{L}\\p{N}_$])`, 'u').test(text)
}
