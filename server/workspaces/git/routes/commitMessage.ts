/** Words for a commit, from nothing but which files changed and by how many lines. */
export function generateSimpleCommitMessage(files: readonly string[], diff: string): string {
  const action = actionOf(countLines(diff, /^\+[^+]/gm), countLines(diff, /^-[^-]/gm))
  if (files.length === 1) {
    const name = files[0]!.split('/').at(-1)!
    return `${action} ${name.replace(/\.(jsx?|tsx?|s?css)$/, '')}`
  }
  const [component, ...others] = new Set(files.map(componentOf))
  return others.length === 0 ? `${action} ${component} component` : `${action} multiple components`
}

/** The headers of a diff begin with the same sign more than once. */
function countLines(diff: string, changed: RegExp): number {
  return diff.match(changed)?.length ?? 0
}

function actionOf(additions: number, deletions: number): string {
  if (additions > 0 && deletions === 0) return 'Add'
  if (deletions > 0 && additions === 0) return 'Remove'
  if (additions > deletions * 2) return 'Enhance'
  if (deletions > additions * 2) return 'Refactor'
  return 'Update'
}

function componentOf(file: string): string {
  const parts = file.split('/')
  return parts.at(-2) ?? parts[0]!
}
