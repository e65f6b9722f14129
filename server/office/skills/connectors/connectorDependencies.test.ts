/*
 * Checks which connectors get switched on when skills that name them come into a workspace. `held`
 * plays the organisation's offer and the record of active connectors, and the skills' frontmatter
 * supplies the demands. The report has to account for the connectors that were not switched on,
 * too.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestSkills, markdown, writeFiles } from '../testSkills.ts'

let { env, held, workspace, places, skills, end } = {} as ReturnType<typeof createTestSkills>
beforeEach(() => {
  ;({ env, held, workspace, places, skills, end } = createTestSkills())
})
afterEach(() => end())

/**
 * The keys go into the YAML without quotes, so `{ key: x }` arrives as a mapping, not as a
 * connector's name.
 */
const needs = (...keys: string[]) => markdown(`requires: { connectors: [${keys}] }`)
const activate = (...skillNames: string[]) =>
  skills.activateSkillConnectorDependencies({
    workspacePath: workspace,
    skillNames,
    actor: { employeeId: 'e' },
  })

test('prescribed connectors are switched on once, the others are left alone', async () => {
  const onDemand = { activation: 'on_demand', policy: 'required' }
  held.connectors = {
    crm: onDemand,
    mail: onDemand,
    broken: onDemand,
    always: { activation: 'always', policy: 'required' },
    chosen: { activation: 'on_demand', policy: 'optional' },
  }
  // Already switched on by the user, so `mail` must be skipped and keep that origin.
  held.active.set('mail', 'user')
  writeFiles(places.pool, {
    'a/SKILL.md': needs('crm', 'crm', '{ key: x }', 'mail', 'always', 'chosen'),
    'b/SKILL.md': needs('crm', 'broken', 'gone'),
    'c/SKILL.md': needs('chosen'),
  })
  // The workspace's own copy says something else.
  writeFiles(places.workspace, { 'c/SKILL.md': needs('crm') })
  // " b " counts after trimming, while `not_a_name` and `missing` drop out without a trace. `c`
  // depends on `crm` because the workspace's copy replaces the pool's, which names `chosen`.
  // `broken` carries the reason of its failed activation; `gone` has none, since it isn't offered
  // at all.
  expect(await activate('a', ' b ', 'c', 'not_a_name', 'missing')).toEqual({
    declared: expect.arrayContaining([{ key: 'crm', skills: ['a', 'b', 'c'] }]),
    activated: [{ key: 'crm', skills: ['a', 'b', 'c'] }],
    skipped: [
      { key: 'mail', skills: ['a'], reason: 'already-active' },
      { key: 'always', skills: ['a'], reason: 'always' },
      { key: 'chosen', skills: ['a'], reason: 'optional' },
    ],
    unavailable: [
      { key: 'broken', skills: ['b'], reason: 'no room' },
      { key: 'gone', skills: ['b'] },
    ],
    degraded: false,
  })
  // Three skills need `crm`; the first of them is recorded as the cause.
  expect(held.active.get('crm')).toBe('skill-dependency:a')
})

test('without knowing what the organisation offers nothing is switched on', async () => {
  writeFiles(places.pool, { 'a/SKILL.md': needs('crm'), 'b/SKILL.md': '' })
  const nothing = { declared: [], activated: [], skipped: [], unavailable: [], degraded: false }
  // A getter that throws makes reading the offer fail.
  Object.defineProperty(held, 'connectors', {
    get() {
      throw new Error('unreadable')
    },
  })
  // `b` names no connector, so the offer is never read and no warning is logged.
  expect(await activate('b')).toEqual(nothing)
  expect(env.logged).toEqual([])
  expect(await activate('a')).toEqual({
    ...nothing,
    declared: [{ key: 'crm', skills: ['a'] }],
    degraded: true,
  })
})
