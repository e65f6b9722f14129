import { isRecord } from '../../../../contracts/isRecord.ts'
import { toolsOf } from '../defineIntent.ts'
import type { ArtifactTypeModule, DefinitionNeeds } from '../definitionNeeds.ts'
import { ARTIFACT_INTENT_GROUP } from '../gatedArtifactIntent.ts'
import type { FileMaterial, IntentDefinition, RecallHint } from '../intentDefinition.ts'
import { JUDGE_PERFORMERS } from '../vocabulary.ts'

export const ARTIFACT_TYPE_CONTRIBUTOR = 'artifact-types'

/** A type keeps its definition as long as it stays registered, whatever types come and go beside it. */
const known = new WeakMap<ArtifactTypeModule, IntentDefinition>()

/** One intent for each artifact type that is only made when somebody asks for it. */
export function provideArtifactTypeIntents({ artifacts }: DefinitionNeeds): IntentDefinition[] {
  return artifacts.listArtifactTypeModules().flatMap((type) => {
    const { gated, intent } = type.trigger ?? {}
    if (gated !== true || !intent) return []
    const definition = known.get(type) ?? Object.freeze(toDefinition(type.artifactType, { ...intent }))
    known.set(type, definition)
    return [definition]
  })
}

/**
 * A definition with one wrong entry is refused whole, and nobody would notice that the type is no longer recognised.
 * So entries that can't be used are left out here.
 */
function toDefinition(artifactType: string, declared: Record<string, unknown>): IntentDefinition {
  const name = artifactType.trim().toLowerCase()
  const material = toMaterial(declared.material)
  const hints = listOf(declared.recallHints).flatMap(toHint)
  const names = textsOf(declared.names)
  const performer = JUDGE_PERFORMERS.find((someone) => someone === declared.performer)
  return {
    key: artifactType,
    group: ARTIFACT_INTENT_GROUP,
    exposure: { mcpServer: 'artifact', toolPack: 'artifact', tools: toolsOf({ toolPack: 'artifact' }) },
    sources: {
      suppress: listOf(declared.suppressPatterns).flatMap(toPattern),
      fast: [
        { contains: name, quote: name, matchedBy: 'explicit_type_name' },
        ...listOf(declared.fastPatterns)
          .flatMap(toPattern)
          .map((pattern) => ({ pattern, ...(material && { requiresMaterial: material }) })),
      ],
      ...((hints.length > 0 || names.length > 0) && {
        recall: {
          hints,
          names,
          criterion: String(declared.criterion ?? ''),
          ...(performer && { performer }),
        },
      }),
    },
    trust: { untrustedChannel: 'deny' },
    // Some models that pass for small ones spend hundreds of tokens before they answer.
    arbiter: { blocking: false, maxTokens: 800 },
    legacy: { judgeSwitch: 'artifact-arbiter' },
  }
}

/** The same pattern without memory of where it stopped. A sticky one starts at the first character. */
function toPattern(value: unknown): RegExp[] {
  if (!(value instanceof RegExp)) return []
  const { source, flags, global, sticky } = value
  if (!global && !sticky) return [value]
  return [new RegExp(sticky ? `(?<![^])(?:${source})` : source, flags.replace(/[gy]/g, ''))]
}

function toHint(value: unknown): RecallHint[] {
  if (typeof value === 'string') return value.trim() === '' ? [] : [value]
  if (!isRecord(value) || typeof value.token !== 'string' || value.token.trim() === '') return []
  return [{ token: value.token.trim(), requires: textsOf(listOf(value.requires).map(String)) }]
}

function toMaterial(value: unknown): FileMaterial | null {
  if (!isRecord(value)) return null
  const extensions = textsOf(value.extensions).map((extension) =>
    extension.startsWith('.') ? extension.toLowerCase() : `.${extension.toLowerCase()}`,
  )
  if (extensions.length === 0) return null
  const mimeTypes = textsOf(value.mimeTypes).map((type) => type.toLowerCase())
  const { textPattern } = value
  return {
    extensions,
    ...(mimeTypes.length > 0 && { mimeTypes }),
    ...(textPattern instanceof RegExp && { textPattern }),
  }
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

function textsOf(value: unknown): string[] {
  return listOf(value).flatMap((item) => (typeof item === 'string' && item.trim() ? [item.trim()] : []))
}
