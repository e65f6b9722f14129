/*
 * Turns the loosely typed config entry of a workspace into the metadata that is shown, dropping
 * values of the wrong kind. Banner and icon may also stand in the entry's nested `workspace`
 * object, and the entry's own value goes first.
 */
import { isJsonObject, textOf } from '../../base/jsonValues.ts'
import { type ProjectEntry, textsOf } from './projectEntry.ts'

/** How a workspace presents itself, as far as somebody has said so. */
export interface WorkspaceMetadata {
  category?: string
  template?: string
  banner?: string
  icon?: WorkspaceIcon
  tags: string[]
  capabilities: { enabled: string[]; config: Record<string, unknown> }
  capabilityOnboarding?: Record<string, unknown>
}

export interface WorkspaceIcon {
  abbr?: string
  color?: string
}

export function buildWorkspaceMetadata(entry: ProjectEntry): WorkspaceMetadata | undefined {
  const category = textOf(entry.category)
  const template = textOf(entry.template)
  const banner = bannerOf(entry)
  // Unlike a blank banner, an icon that is present but unusable still hides the nested one.
  const icon = normalizeWorkspaceIcon(entry.icon ?? nestedOf(entry).icon)
  const onboarding = isJsonObject(entry.capabilityOnboarding) ? entry.capabilityOnboarding : undefined
  const tags = textsOf(entry.tags)
  const enabled = textsOf(entry.capabilities)
  // The lists count by their length, since an empty array would be truthy and the metadata would
  // never be undefined.
  const said = [category, template, banner, icon, onboarding, tags.length, enabled.length]
  if (!said.some(Boolean)) return undefined
  return {
    ...(category && { category }),
    ...(template && { template }),
    ...(banner && { banner }),
    ...(icon && { icon }),
    tags,
    capabilities: { enabled, config: {} },
    ...(onboarding && { capabilityOnboarding: onboarding }),
  }
}

/** At most two characters and one colour, each kept only when it can be shown. */
export function normalizeWorkspaceIcon(icon: unknown): WorkspaceIcon | undefined {
  if (!isJsonObject(icon)) return undefined
  // By code points, so that an emoji is one character.
  const abbr = [...textOf(icon.abbr)].slice(0, 2).join('')
  // Six digits are required: `#AB12CD` becomes `#ab12cd`, while `#abc` and `red` are dropped and
  // the abbreviation stays.
  const color = /^#[0-9a-f]{6}$/.exec(textOf(icon.color).toLowerCase())?.[0]
  if (!abbr && !color) return undefined
  return { ...(abbr && { abbr }), ...(color && { color }) }
}

export function bannerOf(entry: ProjectEntry): string {
  return textOf(entry.banner) || textOf(nestedOf(entry).banner)
}

function nestedOf(entry: ProjectEntry): Record<string, unknown> {
  return isJsonObject(entry.workspace) ? entry.workspace : {}
}
