import { expect, test } from 'vitest'
import { createLog } from '../../base/log.ts'
import development from './development.json' with { type: 'json' }
import { resolveTokenSecret } from './tokenSecret.ts'

const resolve = (mode: string, secret?: string) =>
  resolveTokenSecret(
    { NODE_ENV: mode, JWT_SECRET: secret },
    createLog(() => {}),
  )

test('production signs only with a strong secret of its own', () => {
  const strong = 's'.repeat(32)
  expect(resolve('production', ` ${strong} `)).toBe(strong)
  expect(() => resolve('production', strong.slice(1))).toThrow('长度不足 32 字符')
  expect(() => resolve('production', development.tokenSecret)).toThrow('开发期默认值')
  expect(() => resolve('production', '  ')).toThrow('必须设置 JWT_SECRET')
  expect(resolve('development', 'short')).toBe('short')
  expect(resolve('development')).toBe(development.tokenSecret)
})
