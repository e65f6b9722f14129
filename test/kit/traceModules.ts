import { registerHooks } from 'node:module'

/** Loaded into the server before anything else. Prints each file that it loads, as soon as it does. */
registerHooks({
  load(url, context, load) {
    if (url.startsWith('file:')) console.log(`[module] ${url}`)
    return load(url, context)
  },
})
