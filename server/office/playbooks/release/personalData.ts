const PATTERNS: readonly [label: string, pattern: RegExp][] = [
  ['邮箱', /[A-Za-z0-9._%+-]{1,64}@[A-Za-z0-9.-]{1,255}\.[A-Za-z]{2}/],
  ['手机号', /(?<!\d)1[3-9]\d{9}(?!\d)/],
  ['身份证号', /(?<!\d)\d{17}[\dXx](?!\d)/],
]

/** What looks like somebody's own in a text that goes out; names of customers nobody can list. */
export function findPersonalDataInMaterial(text: string): string[] {
  return PATTERNS.filter(([, pattern]) => pattern.test(text)).map(([label]) => label)
}
