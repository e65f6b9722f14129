import type { BodyFileKind } from './fileKindOf.ts'
import type { BodyItem } from './item.ts'
import type { NoticeDisplay } from './notification.ts'
import type { Now } from './now.ts'
import type { TipKind } from './paper.ts'
import type { SayResult } from './say.ts'

/** What a device shows for a value that it doesn't know yet, by what the value is. */
export const ENUM_FALLBACKS = Object.freeze({
  itemKind: 'work',
  phase: 'doing',
  outcome: 'done',
  waitingFor: 'decision',
  attention: 'none',
  pageMode: 'none',
  promiseState: 'open',
  tier: 'quiet',
  workState: 'idle',
  noticeCategory: 'info',
  sayRoute: 'answer',
  fileKind: 'document',
  tipKind: 'amend',
  /** No server sends it: the device says that a newer version shows this part. */
  blockType: 'unsupported',
} as const satisfies {
  itemKind: BodyItem['kind']
  phase: BodyItem['phase']
  outcome: BodyItem['outcome']
  waitingFor: BodyItem['waitingFor']
  attention: BodyItem['attention']
  pageMode: BodyItem['page']['mode']
  promiseState: NonNullable<BodyItem['promise']>['state']
  tier: Now['tier']
  workState: Now['workState']
  noticeCategory: NoticeDisplay['category']
  sayRoute: SayResult['route']
  fileKind: BodyFileKind
  tipKind: TipKind
  blockType: string
})
