import type { Submission } from '../../../contracts/work/submission.ts'

const ADDRESSES = /\bhttps?:\/\/\S+/gi
/** Whatever can't be part of a name that somebody has typed in one go. */
const BETWEEN_WORDS = /[\s，。；：、！？（）「」“”‘’《》【】()[\]{}"'`<>|,;]+/
const FILE = /\.(?:csv|db|docx?|html?|json|log|md|pdf|png|jpe?g|pptx?|py|sql|ts|txt|xlsx?|xml|ya?ml|zip)$/i

/** What is no path: "A/B", "2026/10", "收入/支出", "24/7". */
function isPath(word: string): boolean {
  if (/^[a-z]:[\\/]/i.test(word) || /\w\\\w/.test(word)) return true
  if (!word.includes('/') || !/[a-z]/i.test(word)) return false
  const isRooted = /^(?:\.{1,2}|~)?\/[\w.-]+\//.test(word) || /^(?:\.{1,2}|~)\/./.test(word)
  const isHidden = /(?:^|\/)\.[\w-]/.test(word)
  return isRooted || isHidden || FILE.test(word) || /^[\w./-]+\/$/.test(word)
}

const IDENTIFIERS = [
  // A tool as the model calls it.
  /\bmcp__[\w-]+/g,
  /\b[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\b/gi,
  /\b(?:sha256:)?[\da-f]{32,}\b/gi,
  // An id with the prefix that tells its kind.
  /\b[a-z]{2,}_(?=[\da-f_-]*\d)[\da-f_-]{8,}\b/g,
  // A field or tool: two words at least, for "q3_2026" is somebody's own name for something.
  /\b[a-z]{2,}(?:_[a-z]{2,})+\b(?!\.[a-z])/g,
  // By its last word, for products are written this way, too.
  /\b[a-z]{2,}(?:[A-Z][a-z]+)*(?:Ids?|Refs?|Keys?|Path|Hash|Units|Issues|Outputs|Revision|Type|Code|Seq|Status|Json)\b/g,
  // An error's code. With digits it is the number of somebody's order.
  /\b[A-Z]{2,}(?:_[A-Z]{2,})+\b/g,
]

/**
 * What in a text is meant for machines: paths, tools, fields, error codes, ids. The user reads such texts as they are,
 * so whoever writes them is told to use the words of the business.
 */
export function findTechnicalText(text: string): string[] {
  const words = text.replace(ADDRESSES, ' ')
  const paths = words.split(BETWEEN_WORDS).filter(isPath)
  const rest = paths.reduce((left, path) => left.replace(path, ' '), words)
  return [...new Set([...paths, ...IDENTIFIERS.flatMap((kind) => rest.match(kind) ?? [])])]
}

/** The same in everything that the user reads of a declaration, each with the field in which it stands. */
export function findSubmissionTechnicalText({ summary, openIssues, gaps = [] }: Submission): string[] {
  const texts = [
    ['summary', summary],
    ...openIssues.map((text, index) => [`openIssues[${index}]`, text]),
    ...gaps.flatMap(({ need, impact }, index) => [
      [`gaps[${index}].need`, need],
      [`gaps[${index}].impact`, impact],
    ]),
  ] as [field: string, text: string][]
  return texts.flatMap(([field, text]) => findTechnicalText(text).map((found) => `${field}: ${found}`))
}
