/*
 * Checks the wording, status and blocking of the steps for skills and blueprints at three moments:
 * while things arrive, once the wait is over, and after a failure. The connector step in between
 * is left out.
 */
import { expect, test } from 'vitest'
import { buildChannelProvisionSteps } from './flowSteps.ts'

/** What the page says of skills and blueprints while, or after, the organisation has sent them. */
function tell(state: { status: string; skill?: object; playbook?: object; startedAt?: number }) {
  const { status, startedAt = Date.now(), ...channels } = state
  const [skills, , blueprints] = buildChannelProvisionSteps({
    status,
    startedAt,
    stage: '下载中',
    error: '网络不通',
    channels,
  })
  return [skills!, blueprints!].map(({ status, description, blocking }) => [status, description, blocking])
}

test('the page follows what the organisation sends, and waits for its blueprints a while', () => {
  // One of three is done, so the page speaks of the second: "2/3".
  const planned = { total: 3, ok: 1, failed: 0, planned: true }
  const underWay = ['in_progress', '正在准备（2/3） · 下载中']
  expect(tell({ status: 'running', skill: planned, playbook: planned })).toEqual([
    [...underWay, false],
    [...underWay, true],
  ])
  // The wait must be shorter than 90 seconds, so at exactly 90 the blueprints no longer block.
  // Skills have no counts here and are still being read.
  expect(tell({ status: 'running', playbook: planned, startedAt: Date.now() - 90_000 })).toEqual([
    ['in_progress', '正在读取企业配置...', false],
    [...underWay, false],
  ])
  // Skills have counts and report their one failure; blueprints have none and report that of the
  // whole sync.
  const [skills, blueprints] = tell({ status: 'failed', skill: { ...planned, ok: 2, failed: 1 } })
  expect(skills).toEqual(['failed', expect.stringMatching(/^1\/3 项未能在本机就绪/), false])
  expect(blueprints).toEqual(['failed', expect.stringContaining('企业配置同步失败：网络不通'), false])
})
