/*
 * Makes the errors of the chat, each with a fixed code that pages and clients can act on, a text
 * to show and an HTTP status.
 */
import { AppError } from '../../../base/errors.ts'

/** Nothing runs; the reason is the guard's. */
export const commandRefused = (reason: string | undefined) =>
  new AppError('SESSION_REFUSED', '这个会话已被删除，不能继续。请开始一个新会话。', {
    statusCode: 409,
    ...(reason && { details: { reason } }),
  })

export const emptyCommand = () => new AppError('EMPTY_COMMAND', '请先输入内容。', { statusCode: 400 })

/**
 * The type may be any value, so it is turned into text and cut to 80 characters.
 */
export const unknownMessage = (type: unknown) =>
  new AppError('UNKNOWN_MESSAGE', `服务器不认识这种消息：${String(type).slice(0, 80)}`, { statusCode: 400 })

export const rpcSwitchedOff = () =>
  new AppError('RPC_SWITCHED_OFF', 'JSON-RPC is switched off on this server', { statusCode: 404 })

export const instanceCredentialsMissing = () =>
  new AppError('NO_INSTANCE_CREDENTIALS', 'instance credentials missing', { statusCode: 503 })
