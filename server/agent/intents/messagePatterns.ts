/**
 * One pattern for all these words. A Latin word has to stand alone, though Chinese may touch it on either side:
 * "git" is found in 看看git分支 and not in "digit". Chinese has no word boundaries, so its words are found anywhere.
 */
export function keywordPattern(words: readonly string[]): RegExp {
  return new RegExp(words.map(bounded).join('|'), 'i')
}

/**
 * File names with these extensions, wherever they stand in a message: from the last blank, quote or bracket up to
 * the extension.
 */
export function fileNamePattern(extensions: readonly string[]): RegExp {
  const part = '[^\\s"\'`<>|]'
  // Without the look-behind, a long text without blanks would be searched again from each of its characters.
  return new RegExp(`(?<!${part})${part}+(?:${extensions.map(escaped).join('|')})\\b`, 'gi')
}

function bounded(word: string): string {
  return `${/^\w/.test(word) ? '\\b' : ''}${escaped(word)}${/\w$/.test(word) ? '\\b' : ''}`
}

function escaped(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
}
