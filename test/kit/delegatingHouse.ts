/*
 * Runs a server against a scripted model, so that a test can hand work from an assistant to an
 * employee and follow it. The model starts first, since the cloud is given its address and the
 * server takes its variables from the cloud; then come the workspaces and the employee. Model
 * requests go to one of two scripts, told apart by the tools they offer. All methods look up
 * server, socket and scripts on one shared object at each call, so a test may swap a script
 * midway, and a restart reaches them all.
 */
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { expect } from 'vitest'
import type { ChatSocket } from './chatSocket.ts'
import { type Conversation, openConversation } from './conversation.ts'
import { startScriptedCloud } from './scriptedCloud.ts'
import { type ModelRequest, type Script, type ScriptedModel, startScriptedModel } from './scriptedModel.ts'
import { type RunningServer, startServer } from './startServer.ts'

export const SUBMIT = 'mcp__delegated-work__submit_work_outcome'
export const WORKS = '/api/mivo/works'

/**
 * The output key `report` is the one that reports() submits; a contract with other keys needs a
 * submission that replaces `outputs`.
 */
export const CONTRACT = {
  goal: '汇总本周费用',
  period: null,
  coverage: { expectedUnits: ['财务部', '销售部'] },
  inputRefs: [],
  outputs: [{ key: 'report', required: true, purpose: 'deliverable' }],
  requirements: [],
  constraints: [],
}

/** Who speaks to the model: an employee at its delegated work, or anybody else. */
export const isEmployee = ({ body }: Pick<ModelRequest, 'body'>): boolean =>
  body.tools?.some(({ name }) => name === SUBMIT) ?? false

/** Calls what it is told to call, one call a line, and repeats the answers. */
export const callsAsTold: Script = ({ said, toolResults }) => {
  // Comes before the words are looked at, so a request that carries results ends in text instead
  // of calling the tools again.
  if (toolResults.length > 0) return toolResults.map(({ text }) => text).join('\n')
  // The line `mcp__a__b {"x":1}` becomes a call of `mcp__a__b` with the input `{ x: 1 }`. The JSON
  // has to stay on that one line.
  const calls = [...said.matchAll(/^(mcp__[\w-]+) (.+)$/gm)]
  if (calls.length === 0) return said
  return { toolCalls: calls.map(([, name, input]) => ({ name: name!, input: JSON.parse(input!) })) }
}

const DELIVER = 'mcp__artifact__create_artifact'

/** An employee who writes a report, delivers it, says so and has a last word. */
export function reports(
  submission: object = {},
  { lastWord = '做完了' }: { lastWord?: string | (() => Promise<string>) } = {},
): Script {
  // Keeps no state: the last tool call in the messages decides the step, from Bash to delivery to
  // submission to the last word. One script can thus serve several runs.
  return ({ toolResults: [result], body }) => {
    const blocks = body.messages.flatMap(({ content }) => (typeof content === 'string' ? [] : content))
    const last = result && blocks.findLast(({ type }) => type === 'tool_use')!.name
    if (!last) return { toolCalls: [{ name: 'Bash', input: { command: 'echo 一共 42 笔 > 周汇总.md' } }] }
    if (last === 'Bash') {
      const source = { kind: 'file', path: '周汇总.md' }
      return { toolCalls: [{ name: DELIVER, input: { source, title: '周汇总' } }] }
    }
    if (last === SUBMIT) return typeof lastWord === 'string' ? lastWord : lastWord()
    // Reached after any tool but the two above. The result must be JSON with a `delivery`, or the
    // script throws.
    const { requestId } = JSON.parse(result.text).delivery
    const outputs = [{ key: 'report', deliveryRequestId: requestId }]
    // The submission comes last and replaces whole members, so its `outputs` are not merged with
    // these.
    const input = { outcome: 'completed', summary: '两个部门都汇总好了', outputs, ...submission }
    return { toolCalls: [{ name: SUBMIT, input }] }
  }
}

/** A house in which the assistant gives work to an employee of another workspace. */
export async function startDelegatingHouse(variables: Record<string, string> = {}) {
  const house = {
    model: null as unknown as ScriptedModel,
    server: null as unknown as RunningServer,
    socket: null as unknown as ChatSocket,
    /** What the employee does with each request of its own run. */
    employee: reports() as Script,
    /** What anybody else does. */
    others: callsAsTold as Script,

    async enter(): Promise<void> {
      await house.server.signIn()
      house.socket = await house.server.openSocket()
    },
    // A conversation holds on to the socket it was opened with, so open a new one after this.
    async restart(): Promise<void> {
      house.server = await house.server.restart()
      await house.enter()
    },

    /** Lets the assistant call one of its tools, and answers what came of it. */
    async call(talk: Conversation, tool: string, input: object) {
      // JSON.stringify without indentation yields the single line that callsAsTold matches. The
      // reply parses only if `others` repeats the tool's answer and adds no words.
      const turn = talk.say(`mcp__mivo-work__${tool} ${JSON.stringify(input)}`)
      await turn.ended
      return JSON.parse(turn.reply())
    },
    /** Gives the job away in a conversation of its own. */
    async delegate(contract: object = CONTRACT): Promise<{ talk: Conversation; workId: string }> {
      const talk = openConversation(house.socket, mivo.key)
      const { routingId } = await house.call(talk, 'list_work_targets', {})
      const target = { workspaceId: '费用', executor: { kind: 'employee', employeeId } }
      const evidenceRefs = [`staff:${employeeId}`]
      const input = { target, contract, routingId, evidenceRefs }
      const { workId } = await house.call(talk, 'delegate_work', input)
      return { talk, workId }
    },

    work: async (workId: string) => (await house.server.json('GET', `${WORKS}/${workId}`)).work,
    // Looks every 20 ms, so a status that lasts for less can be missed.
    until: (workId: string, status: string) =>
      expect.poll(async () => (await house.work(workId)).executionStatus, { interval: 20 }).toBe(status),
    press: (workId: string, button: 'cancel' | 'continue' | 'pause') =>
      house.server.json('POST', `${WORKS}/${workId}/${button}`, {}),
    /** What a conversation shows of its works. */
    async cards(talk: Conversation): Promise<Record<string, string>[]> {
      const path = `/api/projects/${encodeURIComponent(mivo.key)}/sessions/${talk.sessionId}/messages`
      const { messages } = await house.server.json('GET', path)
      return messages.filter(({ messageKind }: { messageKind?: string }) => messageKind?.startsWith('work_'))
    },
    runs: () =>
      rows(join(finance.folder, '.task/tasks.db'), 'SELECT * FROM runs ORDER BY rowid') as Record<
        string,
        unknown
      >[],

    async end(): Promise<void> {
      await house.server.stop()
      await Promise.all([cloud.close(), house.model.close()])
    },
  }

  // The arrow reads the script anew for each request; passing `house.employee` itself would fix
  // the first one.
  house.model = await startScriptedModel((request) =>
    isEmployee(request) ? house.employee(request) : house.others(request),
  )
  const ai = { api_key: 'any key', base_url: house.model.url, model: 'scripted' }
  const cloud = await startScriptedCloud({ ai })
  house.server = await startServer({ ...cloud.variables, KAVRO_LOCAL_ROUTINES: '1', ...variables })
  await house.enter()
  const mivo = await house.server.addWorkspace('mivo')
  const finance = await house.server.addWorkspace('费用')
  const staff = '/api/mivo/employees'
  const { employeeId } = (await house.server.json('POST', staff, { name: '小王', role: '审核员' })).data
  await house.server.json('POST', `${staff}/${employeeId}/assign`, { workspaceId: finance.key })
  // Object.assign extends the same object that the methods close over; a copy would miss the
  // server and socket of a restart.
  return Object.assign(house, { cloud, mivo, finance, employeeId: employeeId as string })
}

export type DelegatingHouse = Awaited<ReturnType<typeof startDelegatingHouse>>

export function rows(file: string, sql: string): unknown[] {
  const database = new Sqlite(file, { readonly: true })
  try {
    return database.prepare(sql).all()
  } finally {
    database.close()
  }
}
