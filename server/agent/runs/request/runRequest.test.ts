/*
 * Pins down how loose run payloads become one complete request. Most cases are table rows that
 * pair a payload with the fields it must lead to, and toMatchObject ignores fields a row leaves
 * out, so a row proves nothing about those. The rows cover the conversation, permissions, tools,
 * questions and unknown fields; the last test sends a card's answer through its own entry point,
 * which builds on the same normalizer.
 */
import { describe, expect, it } from 'vitest'
import { normalizeRunRequest, normalizeToolResultRequest, type RunPayload } from './runRequest.ts'

const normalize = (payload: RunPayload, variables = {}) => normalizeRunRequest(payload, variables)

describe('which conversation a request goes on with', () => {
  const none = { providerConversationRef: null, conversationId: null, resume: false, resumeMode: 'new' }
  const s1 = { providerConversationRef: 's1', conversationId: 's1', resumeMode: 'resume_by_id' }
  // A forced new session drops both session references, yet a conversationId given by the caller
  // survives, as with "c1". Asking for "resume_by_id" with no reference, or an empty one, falls
  // back to "new", whereas an explicit "new" is kept even beside "s1".
  it.each<[RunPayload, object]>([
    [{}, none],
    [{ sessionId: 's1' }, s1],
    [{ sessionId: 's1', resume: true, forceNewSession: true }, none],
    [
      { forceNewSession: true, conversationId: 'c1', sessionId: 's1' },
      { ...none, conversationId: 'c1' },
    ],
    [{ sessionId: 'old', providerConversationRef: 's1' }, s1],
    [{ resumeMode: 'resume_by_id' }, none],
    [{ resumeMode: 'resume_by_id', sessionId: '' }, none],
    [
      { sessionId: 's1', resumeMode: 'new' },
      { ...s1, resumeMode: 'new' },
    ],
    [{ resumeMode: 'continue_latest' }, { ...none, resumeMode: 'continue_latest' }],
  ])('%j', (payload, expected) => expect(normalize(payload)).toMatchObject(expected))
})

describe('what a request may do', () => {
  // Each setting falls back to the option bag by itself: the request's own "ask" beats the bag's
  // "full_access", while planMode still comes from the bag and makes the mode "plan". A
  // networkAccess that isn't a boolean becomes null.
  it.each<[RunPayload, object]>([
    [{}, { approvalPreset: 'auto', planMode: false, permissionMode: 'default' }],
    [
      { permissionMode: 'bypassPermissions' },
      { approvalPreset: 'full_access', permissionMode: 'bypassPermissions' },
    ],
    [{ permissionMode: 'acceptEdits' }, { approvalPreset: 'auto', permissionMode: 'default' }],
    [{ approvalPreset: 'everything' }, { approvalPreset: 'auto' }],
    [
      { approvalPreset: 'ask', options: { approvalPreset: 'full_access', planMode: true } },
      { approvalPreset: 'ask', planMode: true, permissionMode: 'plan' },
    ],
    [
      { approvalPreset: 'full_access', executionPolicy: { permissionMode: 'plan', networkAccess: 'yes' } },
      { permissionMode: 'plan', executionPolicy: { permissionMode: 'plan', networkAccess: null } },
    ],
  ])('%j', (payload, expected) => expect(normalize(payload)).toMatchObject(expected))

  it('takes the tool lists from the policy when it has any, else from the older settings', () => {
    // Permissions for single tools replace the older lists entirely, so "Write" disappears.
    const toolsSettings = { toolPermissions: { Read: 'allow', Bash: 'deny' }, allowedTools: ['Write'] }
    expect(normalize({ toolsSettings }).toolPolicy).toMatchObject({
      allowedTools: ['Read'],
      disallowedTools: ['Bash'],
    })
    // The policy's skipPermissions isn't copied: the result is true only under
    // "bypassPermissions", and this payload ends in "default".
    const toolPolicy = { allowedTools: ['Grep'], skipPermissions: true, enableMcpAutoAuth: false }
    expect(normalize({ toolPolicy }).toolPolicy).toMatchObject({
      allowedTools: ['Grep'],
      disallowedTools: [],
      skipPermissions: false,
      enableMcpAutoAuth: false,
    })
  })

  it('lets a run that only plans read and ask', () => {
    const planned = normalize({ permissionMode: 'plan', toolsSettings: { allowedTools: ['Grep', 'Read'] } })
    // toEqual also fixes the order: the caller's tools come first, and "Read", present in both
    // lists, appears once.
    expect(planned.toolPolicy.allowedTools).toEqual([
      ...['Grep', 'Read', 'Task', 'exit_plan_mode', 'TodoRead', 'TodoWrite'],
      ...['AskUserQuestion', 'askUserQuestion', 'ask_user_question', 'PermissionApproval'],
    ])
  })
})

// Any mode in the policy outranks the older flag, so the unknown "silent" ends as "manual"
// although the flag asks for "auto".
it.each<[RunPayload, object]>([
  [{ autoHandleAskUserQuestion: true }, { askUserQuestion: 'auto', autoStrategy: 'recommended' }],
  [{ autoHandleAskUserQuestion: true, interactionPolicy: { mode: 'silent' } }, { askUserQuestion: 'manual' }],
  [
    { interactionPolicy: { ask_user_question: 'deny', strategy: 'firstOption' } },
    { askUserQuestion: 'deny', autoStrategy: 'firstOption' },
  ],
  [
    { interactionPolicy: { decisionTimeouts: { question: 5 } } },
    { decisionTimeouts: { question: 5, permission: 7 } },
  ],
])('answers questions as %j says', (payload, expected) => {
  // Variables are strings; the last row expects the number 7 beside the payload's own 5.
  const variables = { KAVRO_DECISION_TIMEOUT_PERMISSION_MS: '7' }
  expect(normalize(payload, variables).interactionPolicy).toMatchObject(expected)
})

it('keeps what it does not know, and what others read in the execution policy', () => {
  const payload = {
    projectName: 'sales',
    novelty: 1,
    executionPolicy: { taskIntent: 'artifact', timeoutMs: 9 },
  }
  expect(normalize(payload)).toMatchObject({
    projectName: 'sales',
    novelty: 1,
    executionPolicy: { taskIntent: 'artifact', timeoutMs: 9 },
  })
})

it('turns the answer to a card into words and the id that it answers', () => {
  const answer = { sessionId: 's1', tool_use_id: 'toolu_1', content: { decision: 'allow_once' } }
  expect(normalizeToolResultRequest(answer, {})).toMatchObject({
    userMessage: '{"decision":"allow_once"}',
    content: { decision: 'allow_once' },
    toolCallId: 'toolu_1',
    resumeMode: 'resume_by_id',
  })
  // Without a session even an answer can't resume, so the forced "resume_by_id" becomes "new";
  // missing content is written as an empty object.
  expect(normalizeToolResultRequest({}, {})).toMatchObject({ userMessage: '{}', resumeMode: 'new' })
})
