import { globSync, readFileSync } from 'node:fs'
import { join, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { findImportFaults, findSideDoors, readImports } from './imports.ts'
import { findSpreads } from './spreads.ts'
import { findUpwardTypes } from './upwardTypes.ts'
import { findVariableFaults } from './variables.ts'

/** The rules of the house that no linter knows; part of `npm run check`. */
const root = fileURLToPath(new URL('../..', import.meta.url))
const read = (file: string) => readFileSync(join(root, file), 'utf8')
const paths = globSync('{server,contracts,desktop,test,bench}/**/*.ts', { cwd: root })
const files = new Map(paths.map((path) => [path.split(sep).join('/'), read(path)]))
/** Without tests and their helpers, which may do as they like. */
const product = new Map(
  [...files].filter(([path]) => !/\.test\.ts$|\/test[A-Z]\w*\.ts$|^(test|bench)\//.test(path)),
)

const faults = [
  ...findImportFaults(readImports(product)),
  ...findSideDoors(product),
  ...findUpwardTypes(product),
  ...findSpreads(files),
  ...findVariableFaults(product, read('docs/settings.md')),
]
for (const fault of faults) console.error(fault)
if (faults.length > 0) process.exitCode = 1
