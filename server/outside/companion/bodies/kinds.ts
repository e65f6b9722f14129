import { PROTOCOL } from '../../../../contracts/body/bodyProtocol.ts'
import {
  type BodyDeclaration,
  DECLARATION_GRADES,
  type DeclarationGrade,
  notStrongerThan,
} from '../../../../contracts/body/declaration.ts'

/** What a kind of body is granted at most. Nobody else decides by the name of a kind. */
interface KindCap extends Pick<BodyDeclaration, DeclarationGrade | 'access' | 'contentLeavesInstance'> {
  /** The workbench: its owner sits in front of the whole system. */
  homeBase: boolean
  /** Who is told first: the lowest. */
  priority: number
}

/** What a body may do and is told by: never more than it says of itself, and never more than its kind. */
export interface EffectiveDeclaration extends BodyDeclaration {
  homeBase: boolean
  priority: number
}

/** A body as whoever has to tell its owner something sees it. */
export interface OwnersBody {
  bodyId: string
  ownerUserId: string
  kind: string
  effective: EffectiveDeclaration
  wakePlatform: string | null
  lastSeenAt: string | null
  /** Whether it was paired; the workbench and the mailbox are there without. */
  registered: boolean
  channelId: string | null
  /** Whether its channel could deliver something now. */
  reachable: boolean
}

const PHONE: KindCap = {
  access: 'direct',
  venue: 'private',
  identity: 'strong',
  density: 'page',
  ceiling: 'handoff',
  seenSignal: 'explicit',
  contentLeavesInstance: false,
  homeBase: false,
  priority: 10,
}

const KINDS: Record<string, KindCap> = {
  ios: PHONE,
  android: PHONE,
  harmony: PHONE,
  robot: {
    access: 'direct',
    venue: 'public',
    identity: 'weak',
    density: 'state',
    ceiling: 'notify',
    seenSignal: 'none',
    contentLeavesInstance: false,
    homeBase: false,
    priority: 40,
  },
  workbench: { ...PHONE, homeBase: true, priority: 0 },
  wecom: {
    access: 'managed',
    venue: 'private',
    identity: 'medium',
    density: 'card',
    ceiling: 'light_reply',
    seenSignal: 'inferred',
    contentLeavesInstance: true,
    homeBase: false,
    priority: 20,
  },
  mail: {
    access: 'managed',
    venue: 'private',
    identity: 'medium',
    density: 'card',
    ceiling: 'notify',
    seenSignal: 'none',
    contentLeavesInstance: true,
    homeBase: false,
    priority: 30,
  },
}

export function bodyKindCap(kind: string): KindCap | null {
  return Object.hasOwn(KINDS, kind) ? KINDS[kind]! : null
}

/** Null for a kind that nobody knows. */
export function clampDeclaration(declaration: BodyDeclaration): EffectiveDeclaration | null {
  const cap = bodyKindCap(declaration.kind)
  if (!cap) return null
  const weaker = Object.keys(DECLARATION_GRADES).map((name) => {
    const grade = name as DeclarationGrade
    return [grade, notStrongerThan(grade, declaration[grade], cap[grade]) ? declaration[grade] : cap[grade]]
  })
  return {
    ...declaration,
    ...(Object.fromEntries(weaker) as Pick<BodyDeclaration, DeclarationGrade>),
    access: cap.access,
    homeBase: cap.homeBase,
    priority: cap.priority,
    contentLeavesInstance: cap.contentLeavesInstance || declaration.contentLeavesInstance,
  }
}

export const WORKBENCH_BODY_ID = 'workbench'

/** What every owner has without pairing anything: the workbench and their own mailbox. */
export const UNREGISTERED_BODIES: readonly Pick<OwnersBody, 'bodyId' | 'kind' | 'effective'>[] = [
  unregistered(WORKBENCH_BODY_ID, 'workbench'),
  unregistered('mail', 'mail'),
]

function unregistered(bodyId: string, kind: string): Pick<OwnersBody, 'bodyId' | 'kind' | 'effective'> {
  const lists = { senses: [], expressions: [], presenceSignals: [], attached: [] }
  return {
    bodyId,
    kind,
    effective: { ...KINDS[kind]!, ...lists, protocol: PROTOCOL, kind, wake: 'none' },
  }
}

/** How an owner can be reached away from the workbench. A phone that only shows what it is looking at doesn't count. */
export function reachOf(bodies: readonly OwnersBody[]): 'body' | 'mail' | 'none' {
  const away = bodies.filter(
    ({ reachable, effective }) => reachable && !effective.homeBase && effective.venue === 'private',
  )
  if (away.some((body) => body.registered && body.effective.wake !== 'none' && body.wakePlatform))
    return 'body'
  return away.some((body) => !body.registered && body.effective.access === 'managed') ? 'mail' : 'none'
}
