/** The items of a setting that names several, with commas between them. */
export function commaSeparated(setting = ''): string[] {
  return setting
    .split(',')
    .map((item) => item.trim())
    .filter((item) => item !== '')
}
