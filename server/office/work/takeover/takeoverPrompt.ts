import { buildInjectedPromptPrefix } from '../../../../contracts/conversation/injectedPromptContext.ts'
import type { RoomTakeover, VerifiedRoom } from '../../../agent/rooms/index.ts'
import { clipLine } from '../clip.ts'
import { stripAssistantSelfLabel } from './takeoverMarker.ts'

/** An answer that begins with it asks the user something, and waits. */
export const TAKEOVER_QUESTION_MARKER = '[[追问]]'

const KIND_WORDS: Readonly<Record<RoomTakeover['kind'], string>> = {
  follow: '跟进',
  revise: '修订',
  handoff: '交出',
}

export interface TakeoverTurn {
  takeover: Pick<RoomTakeover, 'kind' | 'trigger'>
  room: Pick<VerifiedRoom, 'displayName' | 'workspaceId' | 'employeeName'>
  /** What the user said: the words that began it, or the answer. Nothing from the menu. */
  inbound: { text: string | null }
  /** The user has answered. */
  resume: boolean
  /** What the assistant has to know of such jobs; it stands in the session's first turn. */
  guide: string
  workFacts: string
}

/** The user sees the title alone; everything else is put in front of it as the host's own. */
export function buildTakeoverPrompt({ takeover, room, inbound, resume, guide, workFacts }: TakeoverTurn): {
  prompt: string
  title: string
} {
  const said = `“${clipLine(inbound.text, 2000)}”`
  const place = room.displayName || room.workspaceId || '这个会话'
  const word = KIND_WORDS[takeover.kind] ?? takeover.kind
  const lines = resume
    ? ['## 用户回答了你的追问', said, '接着办这件接活；还缺的只能用户补时，再用 [[追问]] 问一件事。']
    : [
        guide,
        '',
        '## 这次接活',
        `- 种类：${word}`,
        `- 发起的会话：「${place}」${room.employeeName ? `（员工：${room.employeeName}）` : ''}`,
        takeover.trigger === 'menu'
          ? '- 触发方式：用户在会话菜单里点了“交给 Oza 跟进”，没有附带原话；约定只能依据这个会话里用户说过的话。'
          : `- 触发它的用户原话：${said}`,
      ]
  const title = resume ? `回答：${clipLine(inbound.text, 60)}` : `${word}：${clipLine(place, 40)}`
  const context = [...lines, ...(workFacts ? ['', workFacts] : [])].join('\n')
  return { prompt: buildInjectedPromptPrefix(context) + title, title }
}

/** Models put their own name before the marker as well as behind it. */
export function splitTakeoverReply(reply: string): { question: boolean; text: string } {
  const text = stripAssistantSelfLabel(reply.trim()).trim()
  if (!text.startsWith(TAKEOVER_QUESTION_MARKER)) return { question: false, text }
  const asked = text.slice(TAKEOVER_QUESTION_MARKER.length).trim()
  return { question: true, text: stripAssistantSelfLabel(asked).trim() }
}
