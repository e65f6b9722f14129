/*
 * Keeps delivery figures as one JSON text with a sum for each day; nothing is written here,
 * callers store the text that addDelivery returns. A missing day or a number that isn't finite is
 * read as 0.
 */
import { isRecord } from '../../../../contracts/isRecord.ts'
import { readRecord } from '../storedJson.ts'

/** What one catch-up brought a participant, or all of one day. */
export interface Delivery {
  chars: number
  truncated: boolean
}

export interface DeliveryFigures {
  count: number
  chars: number
  truncated: number
}

/** The stored figures, by UTC day, with one delivery more. */
export function addDelivery(stored: string, day: string, delivery: Delivery): string {
  // A day at count 1, chars 30, truncated 1 becomes 2, 42, 1 with an untruncated delivery of 12
  // chars.
  const figures = readFigures(readRecord(stored)[day])
  const sum: DeliveryFigures = {
    count: figures.count + 1,
    chars: figures.chars + delivery.chars,
    truncated: figures.truncated + (delivery.truncated ? 1 : 0),
  }
  return JSON.stringify({ ...readRecord(stored), [day]: sum })
}

/**
 * Days are compared as text, which suits YYYY-MM-DD; sinceDay itself is included.
 */
export function listFigures(stored: string, sinceDay: string): DeliveryFigures[] {
  return Object.entries(readRecord(stored)).flatMap(([day, figures]) =>
    day >= sinceDay ? [readFigures(figures)] : [],
  )
}

function readFigures(value: unknown): DeliveryFigures {
  const figures = isRecord(value) ? value : {}
  const number = (name: string) => (Number.isFinite(figures[name]) ? (figures[name] as number) : 0)
  return { count: number('count'), chars: number('chars'), truncated: number('truncated') }
}
