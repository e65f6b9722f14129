/** A name becomes part of a path and of a prompt, so it holds nothing that means something there. */
export function isSkillName(name: unknown): name is string {
  return typeof name === 'string' && /^[A-Za-z0-9-]{1,64}$/.test(name)
}
