/*
 * Builds a wheel in memory: the given files, zipped with the metadata that an installer expects.
 */
import { zipSync } from 'fflate'

/** A package for Python, as a registry would hand it out. */
export function packWheel(name: string, version: string, files: Record<string, string>): Uint8Array {
  const info = `${name}-${version}.dist-info`
  const all: Record<string, string> = {
    ...files,
    [`${info}/METADATA`]: `Metadata-Version: 2.1\nName: ${name}\nVersion: ${version}\n`,
    [`${info}/WHEEL`]: 'Wheel-Version: 1.0\nGenerator: test\nRoot-Is-Purelib: true\nTag: py3-none-any\n',
  }
  // RECORD lists itself too; hashes and sizes stay empty, as in `a.py,,`.
  all[`${info}/RECORD`] = [...Object.keys(all), `${info}/RECORD`].map((path) => `${path},,`).join('\n')
  return zipSync(Object.fromEntries(Object.entries(all).map(([path, text]) => [path, Buffer.from(text)])))
}
