/** Who reports something, as one reads it: the workspace and its employee. */
export const speakerLine = (speaker: { workspace: string | null; employee: string | null }): string =>
  [speaker.workspace, speaker.employee].filter(Boolean).join(' · ')
