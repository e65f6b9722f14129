/*
 * Checks how evidence picks a workspace, how candidates are chosen and cards shrunk, and which
 * sentences about a workspace are accepted. Small builders fill in default facts and pass them
 * through the real buildCapabilityCard, so refs and hashes are the ones it makes. Each test builds
 * its own cards and shares no state with the others.
 */
import { expect, test } from 'vitest'
import { buildCapabilityCard, type CapabilityCard, type CardFacts } from './capabilityCard.ts'
import {
  acceptCapabilitySummary,
  assembleCapabilitySummary,
  buildCapabilitySummaryPrompt,
} from './capabilitySummary.ts'
import { renderCardForModel } from './cardForModel.ts'
import { diagnoseNeeds, evaluateTargetEvidence, normalizeNeeds, selectCandidates } from './targetChoice.ts'

/**
 * Each dataset id becomes a declaration on the skill, which is how the cards here come by their
 * datasets; more replaces the defaults.
 */
const skill = (name: string, datasets: string[] = [], more = {}): CardFacts['skills'][number] => ({
  name,
  displayName: name,
  description: '',
  missing: false,
  datasetDeclarations: datasets.map((id) => ({ id, label: `${id} 表` })),
  datasetUsage: [],
  ...more,
})

const card = (id: string, facts: Partial<CardFacts> = {}): CapabilityCard =>
  buildCapabilityCard({
    project: { id, name: `p-${id}`, displayName: id, fullPath: `/w/${id}`, description: '' },
    placeNote: null,
    skills: [],
    connectors: [],
    staff: [],
    datasetLabels: new Map(),
    incomplete: [],
    ...facts,
  })

const member = (employeeId: string, role: string | null) => ({ employeeId, name: employeeId, role })

test('a choice is clear only when what was cited speaks for one workspace', () => {
  // Workspaces a and b agree in skill, dataset and post, apart from a space before the post. In c
  // the skills weren't read in full, and in d the employee has no post.
  const cards = [
    card('a', { skills: [skill('review', ['fees'])], staff: [member('e1', ' 审核员')] }),
    card('b', { skills: [skill('review', ['fees'])], staff: [member('e2', '审核员')] }),
    card('c', { connectors: [{ key: 'erp', name: 'ERP' }], incomplete: ['skills'] }),
    card('d', { skills: [skill('only')], staff: [member('e4', null)] }),
  ]
  const judge = (targetWorkspaceId: string, evidenceRefs: string[], more = {}) => {
    const candidateIds = ['a', 'b', 'd']
    const verdict = evaluateTargetEvidence({
      currentCards: cards,
      candidateIds,
      targetWorkspaceId,
      evidenceRefs,
      ...more,
    })
    // One flat list: the outcome, the satisfying ids, then the uncertain ids with a question mark.
    return [verdict.outcome, ...verdict.satisfying, ...(verdict.uncertain ?? []).map((id) => `${id}?`)]
  }
  expect(judge('a', ['skill:review', 'dataset:fees'])).toEqual(['ambiguous', 'a', 'b'])
  expect(judge('a', ['dataset:fees'], { userChoice: true })).toEqual(['user_choice', 'a', 'b'])
  // Somebody in the same post does as well.
  expect(judge('a', ['staff:e1'])).toEqual(['ambiguous', 'a', 'b'])
  // Without a post only the ref itself can match, so e4 speaks for d alone.
  expect(judge('d', ['staff:e4'])).toEqual(['winner', 'd'])
  // The skills of c are incomplete, so it may hold this one too, and that is enough to keep d from
  // winning.
  expect(judge('d', ['skill:only'], { candidateIds: ['a', 'c', 'd'] })).toEqual(['ambiguous', 'd', 'c?'])
  expect(judge('c', ['connector:erp'])).toEqual(['not_candidate'])
  expect(judge('x', ['skill:only'], { candidateIds: ['x'] })).toEqual(['unavailable'])
  // Nothing cited, an employee of b, a track record beside a valid ref, and the short form of a
  // track record: each is refused for a.
  for (const refs of [[], ['staff:e2'], ['trackRecord.completed', 'skill:review'], ['track:a']]) {
    expect(judge('a', refs)).toEqual(['evidence_invalid'])
  }
})

test('of many workspaces those are offered that have what is needed, and a card keeps to its size', () => {
  // With z that makes 16 cards for 12 places. Two digits keep the string order of the ids equal to
  // their number order.
  const many = Array.from({ length: 15 }, (_, index) => card(`w${String(index).padStart(2, '0')}`))
  const rich = card('z', { skills: [skill('review', ['fees'])] })
  const needs = normalizeNeeds({ datasets: [' fees ', 'none'], keywords: ['REVIEW', 3] })
  // z scores 11, ten for the dataset fees and one for the keyword, against 0 for the others.
  const { selected, truncated } = selectCandidates([...many, rich], needs)
  expect([truncated, selected.length, selected[0]?.workspaceId]).toEqual([true, 12, 'z'])
  // Two cards are within the limit, so they are ordered by id and the score plays no part.
  expect(selectCandidates([rich, many[0]!], needs).selected.map(({ workspaceId }) => workspaceId)).toEqual([
    ...['w00', 'z'],
  ])
  expect(diagnoseNeeds([rich], needs).datasets).toMatchObject([
    { id: 'fees', status: 'available', spaces: [{ workspaceId: 'z', role: 'owner' }] },
    { id: 'none', status: 'no_space' },
  ])

  const skills = Array.from({ length: 40 }, (_, index) =>
    skill(`skill-${index}`, [`set-${index}`], {
      displayName: `技能${index}`,
      description: '很长的说明'.repeat(30),
    }),
  )
  const large = card('large', { skills })
  const rendered = renderCardForModel(large, { text: assembleCapabilitySummary(large), source: 'assembled' })
  expect(Buffer.byteLength(JSON.stringify(rendered))).toBeLessThanOrEqual(1536)
  expect(rendered).toMatchObject({ omitted: { skills: expect.any(Number), datasets: expect.any(Number) } })
  // At most 16 skills are rendered, yet refs still holds the last of the 40, and evidence is
  // checked against refs.
  expect(large.refs).toContain('skill:skill-39')
  // Whatever comes first, the same facts are the same card.
  expect(card('large', { skills: skills.toReversed() }).factsHash).toBe(large.factsHash)
})

test('what a model says of a workspace holds only what the facts hold', () => {
  const fees = card('费用审核', { skills: [skill('review', [], { displayName: '报销审核 for ERP' })] })
  // Refused in turn: a name absent from the facts, a text without Chinese, a line break, 61
  // characters, quotes, an empty text, and a value that is no string.
  const said = {
    accepted: ['负责报销审核与周汇总，异常单列', ' 把 ERP 的报销核对一遍 '],
    refused: ['接 SAP 的报销', 'reports only', '第一行\n第二行', '报'.repeat(61), '说“好”', '', 3],
  }
  const accept = (summary: unknown) => acceptCapabilitySummary({ summary }, fees)
  expect(said.accepted.map(accept)).toEqual(said.accepted.map((text) => text.trim()))
  expect(said.refused.map(accept)).toEqual(said.refused.map(() => null))
  expect(assembleCapabilitySummary(fees)).toBe('费用审核：能做：报销审核 for ERP')
  expect(buildCapabilitySummaryPrompt(fees)).toContain('<skill>报销审核 for ERP：')
  expect(buildCapabilitySummaryPrompt(card('空的'))).toBeNull()
  // Added without a name, it is called by the end of its path, which nobody wants to read.
  expect(assembleCapabilitySummary(card('.../clients/阿里'))).toBe('阿里：用途尚未说明')
})
