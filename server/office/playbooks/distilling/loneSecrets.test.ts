/*
 * Checks which arguments of a tool server lose a key and which go through unchanged. A row of the
 * table holds an argument and what is expected of it; the texts in the nested lists are paired
 * with themselves.
 */
import { expect, test } from 'vitest'
import { withoutLoneSecrets } from './loneSecrets.ts'

test.each([
  ['9f86d081884c7d659a2feaa0c55ad015', 'REDACTED'],
  ['tenant=c0ffee11-94a7-4b2e-8d31-5f6a7b8c9d0e', 'tenant=REDACTED'],
  ['https://mcp.example/s/Zx81kQ0vP3mT7yB2nW9c/sse', 'https://mcp.example/s/REDACTED/sse'],
  ['postgres://reader:known-elsewhere/books', 'postgres://reader:REDACTED/books'],
  ['https://mcp.example/@team/Zx81kQ0vP3mT7yB2nW9c', 'https://mcp.example/@team/REDACTED'],
  ['me@corp.com:Zx81kQ0vP3mT7yB2nW9c', 'REDACTED'],
  ['bot-123456789012-1234567890123-ZxabkQvPmTByBnWcqRsT4uLd', 'REDACTED'],
  ...[
    ...['claude-sonnet-4-5-20250929', 'postgres-main-eu-west-1a-replica', '2026-01-01T00:00:00Z'],
    ...[
      '@scope/server-files@1.2.3',
      'image@sha256:9f86d081884c7d659a2feaa0c55ad015',
      './a1b2c3d4e5f6a7b8c9d0.js',
    ],
    ...['git+https://host.example/tool.git@9f86d081884c7d659a2feaa0c55ad015', 'me@corp.com'],
    ...['git+https://host.example/tool.git#9f86d081884c7d659a2feaa0c55ad015', '--max-old-space-size=4096'],
  ].map((harmless) => [harmless, harmless]),
])('of the argument %s goes along %s', (argument, told) => {
  const server = { name: 'x', command: 'node', args: [argument!] }
  // Both are passed as secrets, but 'postgres' is all letters and isn't searched for. So the
  // scheme of the books address stays, while 'known-elsewhere', which has a hyphen, is replaced.
  expect(withoutLoneSecrets(server, ['known-elsewhere', 'postgres']).args).toEqual([told])
})
