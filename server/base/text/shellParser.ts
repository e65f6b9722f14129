import { createRequire } from 'node:module'

const require = createRequire(import.meta.url)

/** Reads shell texts as a shell does. Only agents write any, and `require` keeps its users synchronous. */
export const loadShellParser = () => require('unbash') as typeof import('unbash')
