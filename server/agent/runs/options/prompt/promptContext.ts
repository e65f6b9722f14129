import {
  CONTEXT_BUDGETS,
  type ContextManifest,
  type ContextManifestFields,
  createContextManifest,
  fitContextSources,
} from '../context/contextManifest.ts'
import {
  type ContextSourceFields,
  createContextSource,
  getContextSourceText,
} from '../context/contextSource.ts'
import { PRODUCT_IDENTITY_PROMPT } from '../context/productIdentity.ts'

/** What a run is told besides the agent's own prompt and the user's words; a missing text is left out. */
export interface PromptTexts {
  employeeDirective: string | null
  employeeVersion: string | null
  /** The instructions that the user picked for this message, whole. */
  pickedSkills: string | null
  preferredName: string | null
  firstVoyage: string | null
  /** How to let the user follow the work. */
  planning: string | null
  temporaryFiles: string | null
  workspaceCapability: string | null
  capabilityVersion: string
  toolGuidance: string | null
  projectionVersion: string
}

/** The text for the system prompt, and the account of where it came from. */
export function assemblePromptContext(
  texts: PromptTexts,
  about: Pick<ContextManifestFields, 'workspaceId' | 'conversationId' | 'providerConversationRef'>,
): { append: string; manifest: ContextManifest } {
  const trusted = true
  const fields: ContextSourceFields[] = [
    // Who the agent is in particular stands after it, and wins.
    { id: 'product-identity', scope: 'product', sourceVersion: '1', text: PRODUCT_IDENTITY_PROMPT, trusted },
    {
      id: 'employee-directive',
      scope: 'employee',
      sourceVersion: texts.employeeVersion ?? 'none',
      text: texts.employeeDirective,
      trusted,
    },
    { id: 'picked-skills', scope: 'turn', text: texts.pickedSkills, trusted },
    { id: 'preferred-name', scope: 'user', text: texts.preferredName, trusted },
    { id: 'first-voyage', scope: 'conversation', text: texts.firstVoyage, trusted },
    { id: 'planning', scope: 'turn', text: texts.planning, trusted },
    { id: 'temporary-files', scope: 'workspace', text: texts.temporaryFiles, trusted },
    {
      id: 'tool-guidance',
      scope: 'turn',
      sourceVersion: texts.projectionVersion,
      text: texts.toolGuidance,
      trusted,
    },
    {
      id: 'workspace-capability',
      scope: 'workspace',
      sourceVersion: texts.capabilityVersion,
      text: texts.workspaceCapability,
    },
  ]
  const given = fields.map((source, precedence) => createContextSource({ ...source, precedence }))
  // What the user has picked is no reason to leave out anything else.
  const total = CONTEXT_BUDGETS.total + (texts.pickedSkills?.length ?? 0)
  const sources = fitContextSources(given, total)
  return {
    append: sources.map(getContextSourceText).filter(Boolean).join('\n\n'),
    manifest: createContextManifest({ ...about, sources, budgets: { total } }),
  }
}
