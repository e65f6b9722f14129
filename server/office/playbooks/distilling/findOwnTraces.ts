import { homedir } from 'node:os'
import { findPersonalDataInMaterial } from '../release/personalData.ts'

/** As people write keys and passwords into instructions; one without a digit is an example, or a word. */
const SECRETS: readonly RegExp[] = [
  /-----BEGIN [A-Z ]*PRIVATE KEY-----/,
  /\b(?:Bearer|Basic)\s+[A-Za-z0-9._~+/=-]{12,}/,
  /\bsk-[\w-]{16,}/,
  /(?:key|secret|token|password|密码|口令|密钥)["'`]?\s{0,3}(?:[:=：]|是)\s{0,3}["'`]?(?=[^\s"'`，。；]{0,80}\d)[^\s"'`，。；<>${}]{6}/i,
]

/** What in a text belongs to this installation or to somebody here, and would travel with it: in words for the user. */
export function findOwnTraces(text: string, dataFolder: string): string[] {
  const asInJson = (path: string) => JSON.stringify(path).slice(1, -1)
  const folders = [dataFolder, homedir()].filter((folder) => folder.length > 1)
  const isOfThisMachine = folders.some((folder) => text.includes(folder) || text.includes(asInJson(folder)))
  return [
    ...(SECRETS.some((pattern) => pattern.test(text)) ? ['疑似密钥或密码'] : []),
    ...findPersonalDataInMaterial(text),
    ...(isOfThisMachine ? ['本机路径'] : []),
  ]
}
