import type { SyntaxNode } from 'unbash'
import { recordOf, textOf } from '../../../base/data/jsonValues.ts'
import { loadShellParser } from '../../../base/text/shellParser.ts'
import type { StageEvidence } from './skillContract.ts'
import type { TriggerFact } from './triggerFacts.ts'

interface ToolUse {
  toolName: string
  toolInput: unknown
}

/** What a turn's skills have really done. */
interface Ledger {
  engaged: string[]
  stageReached: string[]
}

/** Identifies a fact for as long as the turn lasts. */
export const stageKeyOf = ({ artifactType, skillName, stage }: TriggerFact) =>
  JSON.stringify([artifactType, skillName, stage])

/** The skills of which a turn has to know whether they really work in it. */
export function listEngagementTrackedSkillNames(turn: {
  artifactTriggerFacts: readonly TriggerFact[]
  deliveryContractSkillNames: readonly string[]
}): string[] {
  const declared = turn.artifactTriggerFacts.flatMap(({ skillName }) => skillName ?? [])
  return [...new Set([...declared, ...turn.deliveryContractSkillNames])]
}

/** A skill is used by being called, or by what lies in its folder. To speak of it is nothing. */
export function detectSkillEngagement({
  toolName,
  toolInput,
  skillNames,
}: ToolUse & { skillNames: readonly string[] }): string[] {
  if (!toolName || skillNames.length === 0) return []
  const called = toolName === 'Skill' ? textOf(recordOf(toolInput).skill) : null
  const input = JSON.stringify(toolInput) ?? ''
  return skillNames.filter(
    (name) =>
      called === name ||
      new RegExp(`(?:^|[\\s/\\\\"'=:])skills[/\\\\]+${RegExp.escape(name)}(?![\\w.-])`).test(input),
  )
}

/** Answers those that are new. */
export const recordSkillEngagement = (ledger: Ledger | null, names: readonly string[]): string[] =>
  addTo(ledger, 'engaged', names)

/** Notes which stages a successful command has proven. */
export function recordStageEvidence(
  ledger: Ledger | null,
  { triggerFacts, toolName, toolInput }: ToolUse & { triggerFacts: readonly TriggerFact[] },
): string[] {
  const command = toolName === 'Bash' ? textOf(recordOf(toolInput).command) : ''
  if (!ledger || command === '') return []
  const reached = triggerFacts.filter(({ stageEvidence }) =>
    stageEvidence?.some((rule) => commandRunsScript(command, rule)),
  )
  return addTo(ledger, 'stageReached', reached.map(stageKeyOf))
}

function addTo(ledger: Ledger | null, list: keyof Ledger, values: readonly string[]): string[] {
  if (!ledger) return []
  const added = [...new Set(values)].filter((value) => !ledger[list].includes(value))
  ledger[list].push(...added)
  return added
}

/** Whether a shell text runs the script with these words behind it; options between them don't count. */
export function commandRunsScript(text: string, { script, args }: StageEvidence): boolean {
  const { forEachChild, parse } = loadShellParser()
  const parsed = parse(text)
  if (parsed.errors?.length) return false
  const isMatch = (node: SyntaxNode): boolean => {
    if (node.type === 'Command') {
      const words = [node.name, ...node.args].flatMap((word) => (word?.type === 'Word' ? word.value : []))
      const at = words.findIndex((word) => word === script || word.endsWith(`/${script}`))
      const behind = words.slice(at + 1).filter((word) => !word.startsWith('-'))
      if (at >= 0 && args.every((arg, index) => behind[index] === arg)) return true
    }
    let found = false
    forEachChild(node, (child) => {
      found ||= isMatch(child)
    })
    return found
  }
  return parsed.commands.some(isMatch)
}
