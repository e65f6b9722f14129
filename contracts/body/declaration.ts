import { z } from 'zod'
import { PRESENCE_STATES } from './bodyProtocol.ts'

/** How a device is reached: it talks to the instance, or an outside platform stands between. */
export const ACCESS = Object.freeze(['direct', 'managed'] as const)

/** The graded fields of a declaration, each from its weakest value to its strongest. */
export const DECLARATION_GRADES = Object.freeze({
  venue: ['public', 'private'],
  /** How sure the device is of who is in front of it. */
  identity: ['weak', 'medium', 'strong'],
  /** How much it can show. */
  density: ['state', 'line', 'card', 'page'],
  /** The most that may be settled on it. */
  ceiling: ['notify', 'light_reply', 'summary', 'handoff'],
  /** How it knows that its user saw something. */
  seenSignal: ['none', 'inferred', 'explicit'],
} as const)
export type DeclarationGrade = keyof typeof DECLARATION_GRADES

/** Whether what is needed is at most what a device has; throws for a value that has no grade. */
export function notStrongerThan(dimension: DeclarationGrade, needed: string, have: string): boolean {
  const gradeOf = (value: string): number => {
    const grades: readonly string[] = DECLARATION_GRADES[dimension]
    const grade = grades?.indexOf(value) ?? -1
    if (grade < 0) throw new RangeError(`"${value}" is no value of ${dimension}`)
    return grade
  }
  return gradeOf(needed) <= gradeOf(have)
}

/**
 * What a device says of itself when it pairs. Its kind is any word: the server grants what it knows of the kind
 * and refuses a kind that it doesn't know, just as it refuses a protocol that is too old.
 */
export const declarationSchema = z.strictObject({
  protocol: z.int().min(0),
  kind: z.string().regex(/^[a-z][a-z0-9_]{0,39}$/),
  access: z.enum(ACCESS),
  /** Claimed by the workbench itself; the server goes by the kind. */
  homeBase: z.boolean().optional(),
  venue: z.enum(DECLARATION_GRADES.venue),
  identity: z.enum(DECLARATION_GRADES.identity),
  density: z.enum(DECLARATION_GRADES.density),
  ceiling: z.enum(DECLARATION_GRADES.ceiling),
  seenSignal: z.enum(DECLARATION_GRADES.seenSignal),
  wake: z.enum(['none', 'envelope_fetch']),
  contentLeavesInstance: z.boolean(),
  senses: z
    .array(z.enum(['text', 'voice', 'photo', 'share', 'tap', 'voice_wake', 'touch', 'occupancy']))
    .max(20),
  expressions: z
    .array(z.enum(['text', 'card', 'page', 'icon_state', 'haptic', 'light', 'face', 'pose']))
    .max(20),
  presenceSignals: z.array(z.enum(PRESENCE_STATES)).max(20),
  attached: z.array(z.enum(['watch'])).max(20),
})
export type BodyDeclaration = z.infer<typeof declarationSchema>
