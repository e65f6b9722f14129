import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    reporters: ['./test/kit/closingLineReporter.ts'],
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{server,contracts,desktop,bench}/**/*.test.ts'],
          isolate: false,
          sequence: { groupOrder: 0 },
        },
      },
      {
        test: {
          name: 'system',
          include: ['test/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
