import { enableCompileCache, registerHooks } from 'node:module'

// Before anything else is loaded: compiled modules are kept for the next start, and so is TypeScript without its types.
// Hence this file has none, and nothing has to take them out.
enableCompileCache()

// Our own imports name the file itself: Node.js would look around it on the disk, for a seventh of the start.
registerHooks({
  resolve: (name, importer, resolve) =>
    name.startsWith('.') && name.endsWith('.ts')
      ? { url: new URL(name, importer.parentURL).href, format: 'module-typescript', shortCircuit: true }
      : resolve(name, importer),
})

const { runServer } = await import('./lifecycle.ts')
await runServer()
