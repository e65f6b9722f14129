import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    // Every run hears that the question tool needs no permission, which is what it is for.
    execArgv: ['--disable-warning=CLAUDE_SDK_CAN_USE_TOOL_SHADOWED'],
    reporters: ['./test/kit/closingLineReporter.ts'],
    // On a machine that is busy with other things, too.
    expect: { poll: { timeout: 45_000 } },
    globalSetup: ['./test/kit/temporaryFolder.ts'],
    // The other cores are for the programs that they start.
    maxWorkers: '75%',
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{server,contracts,desktop,bench}/**/*.test.ts'],
          isolate: false,
          testTimeout: 120_000,
          hookTimeout: 120_000,
          sequence: { groupOrder: 0 },
        },
      },
      {
        test: {
          name: 'system',
          globalSetup: ['./test/kit/measureMachine.ts'],
          include: ['test/**/*.test.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
