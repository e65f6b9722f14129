/*
 * Checks both sides of findTechnicalText: ordinary business wording must yield nothing, and
 * machine wording exactly the listed finds.
 */
import { expect, test } from 'vitest'
import { findTechnicalText } from './technicalText.ts'

test('what is meant for machines is told from the words of a business', () => {
  const business = [
    ...['A/B 测试', '2026/10 的收入/支出', '24/7 支持', 'USD/CNY 汇率', '客户A/客户B', 'TCP/IP', '¥1,200.50'],
    ...['weekly.xlsx', 'q3_2026', 'PO_2026_001', 'SKU-123', 'iOS 和 eBay', 'https://example.com/a/b_c'],
  ]
  expect(business.flatMap(findTechnicalText)).toEqual([])
  // No space or punctuation parts "读" from "out/a.csv", so the find includes it.
  const technical = {
    '读out/a.csv，再看 /srv/data/b': ['读out/a.csv', '/srv/data/b'],
    'C:\\data\\a.csv 和 .kavro/work-inbox': ['C:\\data\\a.csv', '.kavro/work-inbox'],
    '用 mcp__mivo-work__get_work 查 expectedUnits': ['mcp__mivo-work__get_work', 'expectedUnits'],
    '按 dept_name 分，报 ORDER_NOT_FOUND': ['dept_name', 'ORDER_NOT_FOUND'],
    '见 wk_3f2b1c9a-1111-2222-3333-444444444444': ['wk_3f2b1c9a-1111-2222-3333-444444444444'],
  }
  for (const [text, found] of Object.entries(technical)) {
    // Both sides are sorted because paths come before identifiers in the result, whatever their
    // order in the text.
    expect(findTechnicalText(text).sort()).toEqual(found.sort())
  }
})
