/*
 * Builds the normal form in which an output is declared, and derives digests and scope paths from
 * it. `normalizeDeliveryDeclaration` checks texts, binding, path and scope in turn; for a folder
 * it then merges the request with the manifest through `agreed`. The digests take in the whole
 * declaration, so changing a default or a normalizing step can change them for the same request.
 */
import { contentHash } from '../../../base/data/canonicalJson.ts'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'
import { isSystemMemberPath, normalizeRelativePath } from '../paths.ts'
import { type ContractBinding, normalizeContractBinding } from './contractBinding.ts'
import { assertEntry, type DeliveryManifest } from './manifest.ts'
import { DELIVERY_SUMMARY_MAX, DELIVERY_TITLE_MAX, invalid, normalizeText } from './texts.ts'

export const DELIVERY_DEFAULT_ENTRY = 'index.html'

/** Paths in their normal form; `entry` is relative to `root`. */
export type DeliverySource =
  { kind: 'file'; path: string } | { kind: 'directory'; root: string; entry: string }

/** One output of the workspace, as it was meant. Stored with every request and revision. */
export interface DeliveryDeclaration {
  schema: 1
  source: DeliverySource
  title: string
  summary: string
  contractBinding: ContractBinding | null
}

export interface DeclarationRequest {
  source: unknown
  title?: unknown
  summary?: unknown
  contractBinding?: unknown
}

interface DeclarationOptions {
  /** Found at the root of a folder. Where both say something, manifest and request have to agree. */
  manifest?: DeliveryManifest | null
  extraSystemPrefixes?: readonly string[]
}

export function normalizeDeliveryDeclaration(
  request: DeclarationRequest,
  { manifest = null, extraSystemPrefixes = [] }: DeclarationOptions = {},
): DeliveryDeclaration {
  const { source } = request
  if (!isJsonObject(source)) throw invalid('缺少 source', 'source')
  const title = normalizeText(request.title, { max: DELIVERY_TITLE_MAX, field: 'title' })
  const summary = normalizeText(request.summary, { max: DELIVERY_SUMMARY_MAX, field: 'summary' })
  const contractBinding = normalizeContractBinding(request.contractBinding)

  // A manifest plays no part for a single file, even if one is passed in.
  if (source.kind === 'file') {
    const path = normalizeRelativePath(source.path, { field: 'source.path' })
    assertDeclarableScope(path, { kind: 'file', extraSystemPrefixes })
    return {
      schema: 1,
      source: { kind: 'file', path },
      title: title || lastSegment(path),
      summary,
      contractBinding,
    }
  }
  if (source.kind === 'directory') {
    const root = normalizeRelativePath(source.root, { field: 'source.root' })
    assertDeclarableScope(root, { kind: 'directory', extraSystemPrefixes })
    const given = source.entry ?? ''
    // An empty entry means that none was given. It has to bypass `normalizeRelativePath`, which
    // refuses an empty path.
    const entry = given === '' ? '' : normalizeRelativePath(given, { field: 'source.entry' })
    // Defaults come last, after request and manifest are merged. Filled in earlier, `index.html`
    // would clash with a manifest that names `report.html`.
    return {
      schema: 1,
      source: {
        kind: 'directory',
        root,
        entry: assertEntry(agreed(entry, manifest?.entry, 'entry') || DELIVERY_DEFAULT_ENTRY, 'entry'),
      },
      title: agreed(title, manifest?.title, 'title') || lastSegment(root),
      summary: agreed(summary, manifest?.summary, 'summary'),
      contractBinding,
    }
  }
  throw invalid('source.kind 只能是 file 或 directory', 'source.kind')
}

export function assertDeclarableScope(
  path: string,
  {
    kind,
    extraSystemPrefixes = [],
  }: { kind: DeliverySource['kind']; extraSystemPrefixes?: readonly string[] },
): void {
  const refuse = (message: string) => new DeliveryError(DELIVERY_ERROR_CODES.SCOPE_DENIED, message, { path })
  if (path === '') throw refuse('工作空间根不能作为交付范围')
  // A folder is probed with a made-up child as well, since a rule may match what lies in
  // `.sorvane` but not the bare name.
  const probes = kind === 'directory' ? [path, `${path}/_`] : [path]
  if (probes.some((probe) => isSystemMemberPath(probe, { extraSystemPrefixes }))) {
    throw refuse('系统路径不能作为交付范围')
  }
}

/** The same for equal declarations. */
export const declarationDigest = (declaration: DeliveryDeclaration): string => contentHash(declaration)

/** The same for the same contents under equal declarations: how an undo recognises an earlier revision. */
export const revisionDigestOf = (declaration: DeliveryDeclaration, treeDigest: string): string =>
  contentHash({ declaration, treeDigest })

/** Where the file or the folder lies. */
export const scopePathOf = (source: DeliverySource): string =>
  source.kind === 'file' ? source.path : source.root

/**
 * Without a slash `lastIndexOf` gives -1, so the slice starts at 0 and returns the whole path.
 */
export const lastSegment = (path: string): string => path.slice(path.lastIndexOf('/') + 1)

function agreed(requested: string, declared: string | undefined, field: string): string {
  // An empty value on either side is no disagreement. `normalize()` brings both to one Unicode
  // form, so an `é` stored as one code point or as two counts as equal.
  if (requested && declared && requested.normalize() !== declared.normalize()) {
    throw invalid(`提交参数的 ${field} 与清单不一致`, field)
  }
  // Where the two differ in Unicode form alone, the manifest's spelling is kept. If both are empty
  // the result is empty, and the caller's default applies where it has one.
  return declared || requested
}
