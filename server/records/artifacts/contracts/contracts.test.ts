/*
 * Follows a skill's declared artifacts from the raw metadata to the reminder that an agent gets.
 * The contract is normalized, turned into trigger facts, and compared with a ledger that simulated
 * Bash calls fill. Separate cases check which shell commands prove a stage.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Artifacts } from '../index.ts'
import { createTestArtifacts, type TestArtifacts } from '../testArtifacts.ts'
import { FINDING_REVIEW } from '../types/findings/payload.ts'
import { commandRunsScript } from './engagement.ts'

let held: TestArtifacts
let artifacts: Artifacts
beforeEach(() => {
  held = createTestArtifacts()
  artifacts = held.artifacts
})
afterEach(() => held.end())

/**
 * Mixes complete, shortened and useless entries, so that normalizing has something to fill in and
 * something to drop.
 */
const DECLARED = {
  review: [
    {
      artifactType: FINDING_REVIEW,
      required: true,
      stage: 'after_audit',
      stageEvidence: [
        { script: 'scripts/daily.py', args: ['finalize'] },
        './scripts/build.py',
        { args: ['x'] },
      ],
    },
    { purpose: 'review' },
  ],
  types: ['nonsense', { type: 'plain.report' }],
}

// The script must be a whole word or follow a slash, so `other-scripts/daily.py` fails while
// `$SK/scripts/daily.py` passes unexpanded. A `finalize` in another command doesn't count, and an
// unclosed quote is a parse error.
test.each([
  [
    'SK=.claude/skills/audit; python3 -u "$SK/scripts/daily.py" finalize b-1 --history h.json > log.txt',
    true,
  ],
  ['cd .claude/skills/audit && python3 scripts/daily.py --fast finalize | tail', true],
  ['python3 scripts/daily.py prepare b-1; echo finalize', false],
  ['python3 other-scripts/daily.py finalize', false],
  ['python3 scripts/daily.py "finalize', false],
])('%s proves the stage: %s', (command, proves) => {
  expect(commandRunsScript(command, { script: 'scripts/daily.py', args: ['finalize'] })).toBe(proves)
})

test('a skill owes its board once it has really come so far', () => {
  const contract = artifacts.normalizeSkillArtifactContract(
    { metadata: { artifacts: DECLARED } },
    { skillName: 'audit' },
  )!
  // `nonsense` and the evidence without a script are gone, and the bare path `./scripts/build.py`
  // has become a rule with empty `args`.
  expect(contract).toMatchObject({
    artifactTypes: ['plain.report', FINDING_REVIEW],
    types: [
      { required: false },
      { purpose: 'review', stageEvidence: [{ args: ['finalize'] }, { args: [] }] },
    ],
  })
  const projection = { actorType: 'workspace_agent', artifact: { contracts: [contract] } }
  const triggerFacts = artifacts.deriveArtifactTriggerFacts(projection)
  expect(triggerFacts).toMatchObject([{ source: 'skill_contract', skillName: 'audit', stage: 'after_audit' }])
  expect(artifacts.deriveArtifactTriggerFacts({ ...projection, actorType: 'mivo' })).toEqual([])

  // Each `call` adds to these arrays, and `owed` reads them afresh, so the order of the calls
  // below matters.
  const ledger = { engaged: [], stageReached: [] }
  const owed = (more = {}) =>
    artifacts.listUnfulfilledArtifactObligations({
      triggerFacts,
      createdArtifactTypes: [],
      engagedSkillNames: ledger.engaged,
      stageReachedKeys: ledger.stageReached,
      ...more,
    })
  const skillNames = artifacts.listEngagementTrackedSkillNames({
    artifactTriggerFacts: triggerFacts,
    deliveryContractSkillNames: ['weekly', 'audit'],
  })
  const call = (command: string) => {
    const use = { toolName: 'Bash', toolInput: { command } }
    const engaged = artifacts.detectSkillEngagement({ ...use, skillNames })
    artifacts.recordSkillEngagement(ledger, engaged)
    artifacts.recordStageEvidence(ledger, { ...use, triggerFacts })
    return [engaged.join(), owed().length]
  }
  expect(call('echo audit')).toEqual(['', 0])
  expect(call('cat .claude/skills/audit-old/SKILL.md')).toEqual(['', 0])
  // Running `prepare` engages the skill but proves no stage, so nothing is owed yet; `finalize`
  // then makes it one.
  expect(call('S=.claude/skills/audit; python3 $S/scripts/daily.py prepare')).toEqual(['audit', 0])
  expect(call('python3 .claude/skills/audit/scripts/daily.py finalize')).toEqual(['audit', 1])
  // Created types are trimmed before they are compared.
  expect(owed({ createdArtifactTypes: [` ${FINDING_REVIEW} `] })).toEqual([])
  expect(owed({ returnedArtifactTypes: [FINDING_REVIEW] })).toEqual([])
  expect(artifacts.renderObligationStopReminder(owed())).toMatch(
    /^本次运行携带尚未履行的硬性产出义务：\n- `evidence.finding-review`（.*audit，约定阶段：after_audit）/,
  )
  const skill = { toolName: 'Skill', toolInput: { skill: 'weekly' }, skillNames }
  expect(artifacts.detectSkillEngagement(skill)).toEqual(['weekly'])
})
