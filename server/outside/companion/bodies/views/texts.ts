/** At most so many characters, the last of which says that there was more. */
export function clip(text: string, limit: number): string {
  const characters = [...text.trim()]
  return characters.length > limit ? `${characters.slice(0, limit - 1).join('')}…` : characters.join('')
}

/** Who reports something, as one reads it: the workspace and its employee. */
export const speakerLine = (speaker: { workspace: string | null; employee: string | null }): string =>
  [speaker.workspace, speaker.employee].filter(Boolean).join(' · ')
