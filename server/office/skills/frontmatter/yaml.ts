import { createRequire } from 'node:module'

const require = createRequire(import.meta.url)

/** The YAML library: seventy modules that a start can do without. `require` keeps its users synchronous. */
export const loadYaml = () => require('yaml') as typeof import('yaml')
