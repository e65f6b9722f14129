import { enableCompileCache } from 'node:module'

// Before anything else is loaded: compiled modules are kept for the next start.
enableCompileCache()

const { runServer } = await import('./lifecycle.ts')
await runServer()
