import { textOf } from '../../../base/data/jsonValues.ts'

/** A file as somebody has named it in a conversation. */
export interface NamedFile {
  /** To be tried in this order: where words run into a name, only the disk tells them apart. */
  paths: string[]
  label: string
  /** Attached, or called by "@"; otherwise the words only look like a name. */
  explicit: boolean
}

const IN_NAME = String.raw`[^\s@，。；：、！？（）()「」“”‘’"'《》【】\[\]<>|,;:]`
/** An address has something in front of its "@". */
const MENTION = new RegExp(String.raw`(?<![\w.+-])@(?:"([^"\n]+)"|(${IN_NAME}+))`, 'g')
const FILE_NAME = new RegExp(String.raw`(?<!@|${IN_NAME})${IN_NAME}*\.[a-z][a-z\d]{0,7}(?![\w-])`, 'gi')
const DOCUMENT =
  /\.(?:csv|docx?|html?|jpe?g|json|md|numbers|pages|pdf|png|pptx?|rtf|tsv|txt|wps|xlsm?|xlsx?|xml|ya?ml|zip|et|dps)$/i

/** The files that a user has named, in the order of what was attached, called and mentioned. */
export function namedFileCandidates(
  texts: readonly string[],
  fileRefs: readonly unknown[] = [],
): NamedFile[] {
  const found: NamedFile[] = []
  const known = new Set<string>()
  const add = (given: string[], explicit: boolean) => {
    const paths = [...new Set(given.map(cleanPath))].filter((path) => /[./]/.test(path))
    // The same file is mostly named several times, each time with other words around it.
    if (paths.length === 0 || paths.some((path) => known.has(path))) return
    for (const path of paths) known.add(path)
    found.push({ paths, label: paths.at(-1)!.split('/').at(-1)!, explicit })
  }

  for (const ref of fileRefs) {
    add([typeof ref === 'string' ? ref : textOf((ref as { path?: unknown } | null)?.path)], true)
  }
  for (const text of texts) {
    for (const [, quoted, plain] of text.matchAll(MENTION)) {
      add([quoted ?? withoutFollowingWords(plain!)], true)
    }
    const rest = text.replace(MENTION, (mention) => ' '.repeat(mention.length))
    for (const { 0: name, index } of rest.matchAll(FILE_NAME)) {
      const isAddress = /[a-z]:$/i.test(rest.slice(0, index))
      // "只读我点名的complete.json": the name begins where the Latin letters do.
      if (!isAddress) add([name, name.replace(/^.*[^\x21-\x7e]/, '')], false)
    }
  }
  return found
}

/** "@complete.json里的数字" ends with its extension. */
const withoutFollowingWords = (path: string) => /^.*?\.[a-z\d]{1,8}(?![\w./-])/i.exec(path)?.[0] ?? path

const cleanPath = (path: string) =>
  path
    .trim()
    .replace(/^["'`(]+|["'`).,;!?]+$/g, '')
    .replace(/^(?:\.\/)+/, '')

/** Whether somebody who says such a name means a file of theirs. */
export const isDocumentLikeName = (name: string) => DOCUMENT.test(name) && !name.includes('@')
