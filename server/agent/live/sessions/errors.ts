/*
 * Builds the errors of the input queue and of a live session's turns; each factory only returns
 * its error, and throwing or rejecting is left to the caller.
 */
import { AppError } from '../../../base/errors.ts'

export const inputEnded = () => new AppError('AGENT_INPUT_ENDED', 'pushQueue: 队列已结束，不能再 push')

export const inputFull = (limit: number) =>
  new AppError('AGENT_INPUT_FULL', `pushQueue: 待消费消息超过上限 ${limit}，拒绝继续入队`)

export const inputTaken = () => new AppError('AGENT_INPUT_TAKEN', 'pushQueue: 只允许单消费者，迭代器已被取走')

/**
 * Three factories share this code, so only the message tells a refused turn from one that was cut
 * off.
 */
const CLOSED = 'LIVE_SESSION_CLOSED'

export const closedForTurns = () => new AppError(CLOSED, '长活会话已关闭，无法派发新一轮')

export const closedUnderTurn = (reason: string) =>
  new AppError(CLOSED, `长活会话已关闭（${reason}），本轮未收到终态`)

export const streamEnded = () => new AppError(CLOSED, '长活会话的 SDK 流已结束，本轮未收到终态')

/** Dispatching without the slot is how two turns would write at once. */
export const slotNotOwned = (state: string) =>
  new AppError(
    'LIVE_SESSION_SLOT_NOT_OWNED',
    `长活会话状态为 ${state}，本轮拒绝派发（须先经 acquire/waitForTurnSlot 占位）`,
  )

/**
 * Exit code and signal become fields of the error itself, since the message names neither.
 */
export const agentExited = (exit: { exitCode: number | null; signal: NodeJS.Signals | null }) =>
  Object.assign(new AppError('AGENT_EXITED', '对话服务意外中断，请继续对话；课程进度将重新核实。'), exit)
