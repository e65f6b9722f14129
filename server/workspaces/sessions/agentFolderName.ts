const LONGEST = 200

/**
 * The name under which the agent program files the sessions that it started in a folder. Several folders
 * can have the same one: `a-b`, `a_b` and `a/b` for instance.
 */
export function agentFolderName(folder: string): string {
  const name = folder.replace(/[^A-Za-z0-9]/g, '-')
  return name.length <= LONGEST ? name : `${name.slice(0, LONGEST)}-${digest(folder)}`
}

function digest(text: string): string {
  let sum = 0
  for (let at = 0; at < text.length; at++) sum = (sum * 31 + text.charCodeAt(at)) | 0
  return Math.abs(sum).toString(36)
}
