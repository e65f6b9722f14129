/** The JSON object in a model's answer, in spite of code fences and words around it; null when there is none. */
export function extractJsonObject(text: string | null | undefined): Record<string, unknown> | null {
  const whole = (text ?? '').trim()
  const inside = /```(?:json)?(.*?)```/is.exec(whole)?.[1] ?? whole
  const start = inside.indexOf('{')
  const end = inside.lastIndexOf('}')
  if (start === -1 || end < start) return null
  try {
    return JSON.parse(inside.slice(start, end + 1))
  } catch {
    return null
  }
}
