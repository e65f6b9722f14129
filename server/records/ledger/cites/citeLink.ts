/** What an agent pastes to refer to something: the whole Markdown link, and its target alone. */
export interface CiteLink {
  cite: string | null
  citeHref: string | null
}

export function buildCiteLink(label: string, href: string | null): CiteLink {
  if (!href) return { cite: null, citeHref: null }
  // Brackets in a file name such as 季度[报告].docx would end the label early.
  return { cite: `[${label.replace(/[[\]]/g, '\\$&')}](${href})`, citeHref: href }
}
