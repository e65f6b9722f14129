/*
 * Builds the errors with which the ledger turns down a request. Each exported function only
 * returns an `AppError`, so nothing is raised until the caller throws it. They go through
 * `refuse`, which answers with status 400 unless given another: 403 for writes to system accounts,
 * 404 for an unknown fact, 409 for one that is no longer active. Programs tell refusals apart by
 * code, and where several functions share one code, the message carries the difference.
 */
import { AppError } from '../../base/errors.ts'
import { type ActorKind, LEDGER_ACTOR_KINDS, LEDGER_REFERENCE_SOURCE_KINDS } from './vocabulary.ts'

/**
 * Refusals. An agent reads the message and tries again, so it says what is missing and how to give it.
 */
const refuse = (code: string, message: string, details?: Record<string, unknown>, statusCode = 400) =>
  new AppError(code, message, details ? { statusCode, details } : { statusCode })

export const factTypeRequired = () =>
  refuse('LEDGER_FACT_TYPE_REQUIRED', '写入台账必须指明 factType（科目），且科目须已注册。')

export const subjectKeyRequired = (factType: string) =>
  refuse(
    'LEDGER_SUBJECT_KEY_REQUIRED',
    `科目 ${factType} 的 subjectKey 为空：自然键是查重锚点，按该科目的 subject_key_rule 构一个再写。`,
  )

/**
 * Names the kinds by position, so the order of `LEDGER_ACTOR_KINDS` matters: the first must be the
 * one a person stamps, the second the one a rule stamps. A missing value shows up as empty quotes.
 */
export const actorKindInvalid = (received: unknown) =>
  refuse(
    'LEDGER_ACTOR_KIND_INVALID',
    `actorKind 只能是 '${LEDGER_ACTOR_KINDS[0]}'（判定型，人盖章）或 '${LEDGER_ACTOR_KINDS[1]}'（机器型，规则盖章），收到 "${received ?? ''}"。`,
  )

export const confirmedByRequired = (kind: ActorKind) =>
  refuse(
    'LEDGER_CONFIRMED_BY_REQUIRED',
    kind === 'human'
      ? 'confirmedBy 为空：判定型账目必须记下是谁盖的章（用户标识）。'
      : "confirmedBy 为空：机器型账目按 'skill:版本' 记规则归因。",
  )

/**
 * The kind decides what counts as a credential: an interaction or confirmation token for a person,
 * a rule with its version otherwise. The code is the same for both.
 */
export const confirmationRefRequired = (kind: ActorKind) =>
  refuse(
    'LEDGER_CONFIRMATION_REF_REQUIRED',
    kind === 'human'
      ? 'confirmationRef 为空：判定型账目必须带确认凭据（interactionId / 确认令牌 id）。没有凭据的事实不进台账——先让人盖章，再写账。要人工确认某条记录：请用户点开这条记录的引用，在打开的记录里点「确认这一版」，不要自己填凭据。'
      : 'confirmationRef 为空：机器型账目必须带 ruleRef（规则标识 + 版本）。没有凭据的事实不进台账。',
  )

export const confirmedAtInvalid = (received: unknown) =>
  refuse(
    'LEDGER_CONFIRMED_AT_INVALID',
    `confirmedAt 不是能识别的时间（收到 "${received}"）。请传 ISO 8601（如 2026-08-31T08:00:00Z），或不传以当前时间为准。`,
  )

export const payloadNotJson = () =>
  refuse(
    'LEDGER_PAYLOAD_INVALID',
    'payload 传了字符串但不是合法 JSON。请直接传对象，或传能被 JSON.parse 的文本。',
  )

/**
 * Shares its code with `payloadNotJson`: there a text could not be parsed, here an object could
 * not be turned into text.
 */
export const payloadNotSerialisable = () =>
  refuse('LEDGER_PAYLOAD_INVALID', 'payload 无法序列化为 JSON（可能有循环引用）。请传纯数据对象。')

export const factTypeUnregistered = (factType: string) =>
  refuse(
    'LEDGER_FACT_TYPE_UNREGISTERED',
    `科目 "${factType}" 未注册，台账拒收。先注册科目（说明 + subject_key 规则）再写入；已注册科目见 list_fact_types。`,
    { factType },
  )

export const factTypeDeprecated = (factType: string) =>
  refuse(
    'LEDGER_FACT_TYPE_DEPRECATED',
    `科目 "${factType}" 已停用，不再收新账目（历史账目仍可查）。换用现行科目，或先把它恢复为 active。`,
    { factType },
  )

/**
 * Differs from `factTypeUnregistered` in that the account exists, but the skill at work hasn't
 * declared it. Being able to look an account up gives no right to write to it.
 */
export const factTypeUndeclared = (factType: string) =>
  refuse(
    'LEDGER_FACT_TYPE_UNDECLARED',
    `科目 "${factType}" 已注册，但当前技能契约未声明它，台账拒收。写入授权跟着技能契约走：在技能的 ledger.factTypes 里声明该科目后再写；别的技能注册过、或你能查到它，都不构成写入授权。`,
    { factType },
  )

/**
 * Same code and status as `reservedTypeWrite`, for the case where a skill's contract claims the
 * system account. The message leaves the account's name out, so it is found in the details alone.
 */
export const reservedTypeDeclared = (factType: string) =>
  refuse(
    'LEDGER_RESERVED_TYPE_WRITE',
    '"ledger." 前缀是系统科目，技能契约声明不了它，也就拿不到它的写入授权。',
    { factType },
    403,
  )

export const reservedTypeWrite = (factType: string) =>
  refuse(
    'LEDGER_RESERVED_TYPE_WRITE',
    `科目 "${factType}" 是系统科目，只由平台写入和更正，技能与用户都不能直接写。请换用技能声明的科目。`,
    { factType },
    403,
  )

export const reservedTypePrefix = (factType: string) =>
  refuse(
    'LEDGER_RESERVED_TYPE_PREFIX',
    `科目 "${factType}" 注册不了："ledger." 前缀留给平台的系统科目。请换一个前缀。`,
    { factType },
  )

export const factTypeInvalid = (received: unknown) =>
  refuse(
    'LEDGER_FACT_TYPE_INVALID',
    `科目名 "${received ?? ''}" 不可用：必须给出，且中间不能有空白，用点号分隔的小写标识（如 sample.entry）。`,
  )

export const factTypeDescriptionRequired = (factType: string) =>
  refuse(
    'LEDGER_FACT_TYPE_DESCRIPTION_REQUIRED',
    `科目 "${factType}" 缺少 description：用一句话说明它记什么。`,
  )

export const subjectKeyRuleRequired = (factType: string) =>
  refuse(
    'LEDGER_SUBJECT_KEY_RULE_REQUIRED',
    `科目 "${factType}" 缺少 subjectKeyRule：写清自然键怎么构，读写两边才会用同一个键查重。`,
  )

/**
 * The caller supplies the code, so one function serves several members. With member `status` and
 * choices `a` and `b`, the message lists them as `a | b` and then quotes what was received.
 */
export const choiceInvalid = (member: string, code: string, choices: readonly string[], received: unknown) =>
  refuse(code, `${member} 只能是 ${choices.join(' | ')}，收到 "${received ?? ''}"。`)

export const correctionTargetRequired = () =>
  refuse('LEDGER_FACT_ID_REQUIRED', '更正必须指明 factId（要更正哪一笔）。')

export const correctionTargetNotFound = (factId: string) =>
  refuse('LEDGER_FACT_NOT_FOUND', `账目 ${factId} 不存在，无法更正。`, { factId }, 404)

/**
 * Any status other than `voided` is reported as already corrected, so a further status would need
 * wording of its own. The details carry the real status.
 */
export const correctionTargetInactive = (factId: string, status: string) =>
  refuse(
    'LEDGER_FACT_NOT_ACTIVE',
    status === 'voided'
      ? `账目 ${factId} 已作废，不能更正。需要的话请重新记一笔。`
      : `账目 ${factId} 已被更正过，不能再改。请更正当前有效的那一笔。`,
    { factId, status },
    409,
  )

export const voidTargetRequired = () => refuse('LEDGER_FACT_ID_REQUIRED', '作废必须指明 factId。')

export const voidedByRequired = () =>
  refuse('LEDGER_VOIDED_BY_REQUIRED', '作废必须记下是谁作废的（voidedBy）。')

/**
 * Code and status are those of `correctionTargetNotFound`; only the wording tells which operation
 * failed.
 */
export const voidTargetNotFound = (factId: string) =>
  refuse('LEDGER_FACT_NOT_FOUND', `账目 ${factId} 不存在，无法作废。`, { factId }, 404)

export const referenceSourceKindInvalid = (received: unknown) =>
  refuse(
    'LEDGER_REFERENCE_SOURCE_KIND_INVALID',
    `sourceKind 只能是 ${LEDGER_REFERENCE_SOURCE_KINDS.join(' | ')}，收到 "${received ?? ''}"。`,
  )

export const referenceSourceRefRequired = () =>
  refuse('LEDGER_REFERENCE_SOURCE_REF_REQUIRED', '依据链必须带 sourceRef（run_id / artifactId 等定位串）。')
