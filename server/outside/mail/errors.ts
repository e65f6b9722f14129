/*
 * Holds the reasons for which a mail is not sent, each with an HTTP status and words for people,
 * and makes errors of them. The type, the error, the bare words and the later check all draw on
 * one table, so a new reason needs just an entry there.
 */
import { AppError } from '../../base/errors.ts'

/**
 * "as const" keeps each entry a pair, so that [0] is typed as a number and [1] as a string.
 */
const REFUSALS = {
  mail_not_found: [404, '没有这封邮件。'],
  mail_not_waiting: [409, '这封邮件已经发出、正在发送或已经作废，不能再操作。'],
  mailbox_not_connected: [409, '本人邮箱还没有连接，请先在「连接器 → 本人邮箱」里授权。'],
  mailbox_changed: [409, '这封邮件是用另一个邮箱准备的，不能再发出。'],
  not_the_owner: [403, '只有这台工作台的主人可以使用本人邮箱。'],
  member_refused: [
    403,
    '企业云已不再接受这个员工账号，邮件没有发出。请重新登录后再发；登录不了的话，请联系管理员。',
  ],
  daily_limit_reached: [429, '今天的发信数量已经用完，邮件留在待发箱里，可以明天再发。'],
  recipient_blocked: [422, '公司的邮件策略不允许发给这些收件人。'],
  invalid_recipient: [422, '收件人地址不正确。'],
  no_recipients: [422, '没有收件人。'],
  invalid_path: [422, '附件要写成工作空间里的相对路径，或 delivery:<id>@<revision>。'],
  attachment_not_found: [422, '找不到附件。'],
  outside_workspace: [422, '附件不在工作空间里。'],
  not_a_file: [422, '附件不是普通文件；要发送文件夹，请先把它作为成果交付。'],
  forbidden_segment: [422, '这个文件夹里的内容不能随邮件发出。'],
  credential_file: [422, '存放密码或密钥的文件不能随邮件发出。'],
  mail_too_large: [422, '邮件和附件合计不能超过 18 MB。'],
} as const

export type MailRefusal = keyof typeof REFUSALS

/** Nothing was sent. The code tells programs why, the words tell people. */
export const refusal = (code: MailRefusal, about = '') =>
  new AppError(code, about ? `${REFUSALS[code][1]}（${about}）` : REFUSALS[code][1], {
    statusCode: REFUSALS[code][0],
  })

export const wordsOf = (code: MailRefusal): string => REFUSALS[code][1]

/**
 * Object.hasOwn passes over inherited names, so a code such as "toString" is not mistaken for a
 * refusal.
 */
export const isRefusal = (error: unknown): error is AppError & { code: MailRefusal } =>
  error instanceof AppError && Object.hasOwn(REFUSALS, error.code)
