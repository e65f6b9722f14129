import { enableCompileCache } from 'node:module'

// Before anything else is loaded: compiled modules are kept for the next start.
enableCompileCache()

// The terminal may be closed before the application is.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})

const { missingForWindows } = await import('./platform/chromium/missingForWindows.ts')
const missing = missingForWindows(process.env)
if (missing.length > 0) {
  process.stderr.write(`${missing.join('\n')}\n`)
  process.exit(1)
}

const { createShellEnvironment } = await import('./environment.ts')
const { describeError } = await import('./logs/describeError.ts')
const { createChromiumPlatform } = await import('./platform/chromium/index.ts')
const { runShell } = await import('./shell.ts')

const env = createShellEnvironment(createChromiumPlatform(process.env), process.env)
process.on('uncaughtExceptionMonitor', (error) => env.logs.logMain('ERROR', describeError(error)))
await runShell(env)
