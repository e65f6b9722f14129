/** The number that a setting holds; the usual one for everything that is none above zero. */
export function numberSetting(setting: string | undefined, usual: number): number {
  const number = Number(setting)
  return Number.isFinite(number) && number > 0 ? number : usual
}
