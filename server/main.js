import { enableCompileCache, registerHooks } from 'node:module'

// Before anything else is loaded: compiled modules are kept for the next start, and so is TypeScript without its types.
// Hence this file has none, and nothing has to take them out.
enableCompileCache()

registerHooks({
  resolve(name, importer, resolve) {
    // Our own imports name the file itself: Node.js would look around it on the disk, for a seventh of the start.
    if (name.startsWith('.') && name.endsWith('.ts')) {
      return { url: new URL(name, importer.parentURL).href, format: 'module-typescript', shortCircuit: true }
    }
    // zod brings its messages along in sixty languages. Whoever wants one imports it by its own name.
    const isOfAll = name === '../locales/index.js' && importer.parentURL?.includes('/node_modules/zod/')
    return resolve(isOfAll ? '../locales/en.js' : name, importer)
  },
})

const { runServer } = await import('./lifecycle.ts')
await runServer()
