import { isRecord } from '../../../../contracts/isRecord.ts'

/** Why the engine brought a call to the host, fit to be shown. */
export interface SdkEscalation {
  decisionReason?: string
  blockedPath?: string
  /** The ask rule that forced the question. */
  ruleForced?: { source?: string; toolName?: string; ruleContent?: string }
}

/** A text of the engine without terminal colours and control characters; null when nothing is left. */
export function sanitizeSdkText(value: unknown, maxLength = 500): string | null {
  if (typeof value !== 'string') return null
  const text = value
    .replace(/\u001b\[[\d;]*[A-Za-z]/g, '')
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, '')
    .trim()
  if (text === '') return null
  return text.length > maxLength ? `${text.slice(0, maxLength)}…` : text
}

export function buildSdkEscalation(toolOptions: unknown): SdkEscalation | null {
  if (!isRecord(toolOptions)) return null
  const { decisionReason, blockedPath, matchedAskRule } = toolOptions
  const escalation: SdkEscalation = {
    ...cleaned('decisionReason', decisionReason, 500),
    ...cleaned('blockedPath', blockedPath, 300),
    ...(isRecord(matchedAskRule) && {
      ruleForced: {
        ...cleaned('source', matchedAskRule.source, 100),
        ...cleaned('toolName', matchedAskRule.toolName, 100),
        ...cleaned('ruleContent', matchedAskRule.ruleContent, 200),
      },
    }),
  }
  return Object.keys(escalation).length > 0 ? escalation : null
}

/** The same for the audit line, in flat members. */
export function summarizeSdkEscalationForAudit(escalation: SdkEscalation | null | undefined) {
  return {
    ...(escalation?.decisionReason && { sdkDecisionReason: escalation.decisionReason.slice(0, 200) }),
    ...(escalation?.blockedPath && { sdkBlockedPath: escalation.blockedPath }),
    ...(escalation?.ruleForced && { sdkRuleForced: true }),
  }
}

function cleaned<Name extends string>(
  name: Name,
  value: unknown,
  maxLength: number,
): { [Key in Name]?: string } {
  const text = sanitizeSdkText(value, maxLength)
  return (text === null ? {} : { [name]: text }) as { [Key in Name]?: string }
}
