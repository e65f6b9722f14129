import type { Stamp } from './responsibility.ts'

/** A moment on the clock of whoever shows it, such as "2026-10-02 14:05"; what is no time stays as it is. */
export function formatStampTime(value: Stamp): string {
  if (value === null || value === undefined || value === '') return ''
  const time = new Date(value)
  if (Number.isNaN(time.getTime())) return String(value)
  const two = (part: number) => String(part).padStart(2, '0')
  const day = [String(time.getFullYear()).padStart(4, '0'), two(time.getMonth() + 1), two(time.getDate())]
  return `${day.join('-')} ${two(time.getHours())}:${two(time.getMinutes())}`
}
