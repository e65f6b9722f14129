/*
 * Replaces file references in the arguments of a tool call with the files' contents, as base64 or
 * as a data URL. For each argument the field's name and the text decide whether it looks like a
 * reference, then the file is resolved, checked against the workspace and read. The tool's schema
 * decides which field receives the contents and what becomes of the one that held the name. Lists
 * and objects in fields meant for files are handled in place. The given arguments aren't changed:
 * new objects are built, and a list of changes tells the caller what was sent.
 */
import { readFile, realpath, stat } from 'node:fs/promises'
import { basename, extname, relative, resolve, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { isProtectedSegment } from '../../../agent/permissions/paths/pathScope.ts'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import { codeOf } from '../../../base/errors.ts'
import { isPathInside } from '../../../base/files/pathInside.ts'

/**
 * A remote server can't read the user's disk. Where the agent names a file of the workspace to one of its tools, the
 * contents take the place of the name.
 */

type Fields = Record<string, unknown>

export interface InlinedFile {
  kind: 'argument' | 'container'
  originalField: string
  targetField: string
  mimeType: string
  bytes: number
}

interface Payload {
  base64: string
  dataUrl: string
  mimeType: string
  fileName: string
}

/**
 * Measured on the file itself. Base64 makes four characters of three bytes, so 20 MiB on disk
 * become almost 27 MiB of text.
 */
const MAX_INLINE_FILE_BYTES = 20 * 1024 * 1024

/** Such references stay as the agent has written them. */
const UNUSABLE = ['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM', 'ELOOP', 'ENAMETOOLONG', 'EOUTSIDE_WORKSPACE']

/**
 * The base64 and data URL parts match anywhere in a name, as in imageBase64. The words in brackets
 * must be the whole name, so 'text' matches and 'context' doesn't.
 */
const HOLDS_CONTENTS = /base64|b64|data_?url|^(text|content|contents|prompt|query)$/i
/**
 * Takes 'file_path' and 'localFile', but not 'output_path' or 'savePath': those say where a tool
 * should write, and such a file isn't meant to be sent.
 */
const NAMES_PATH = /^(?!out|save|dest|target).*(path|local_?file)$/i
const HOLDS_FILES = /^(input_?)?(file|image|document|picture|photo|attachment|media|pdf)s?$/i
const IS_ABOUT_PICTURES = /image|img|picture|photo|screenshot/i

/**
 * The order is the preference: the first of these names that the schema declares is the one
 * considered.
 */
const BASE64_FIELDS = [
  ...['imageBase64', 'image_base64', 'fileBase64', 'file_base64', 'base64', 'b64'],
  ...['base64Data', 'base64_data', 'contentBase64', 'content_base64', 'data'],
]
const URL_FIELDS = ['imageUrl', 'image_url', 'fileUrl', 'file_url', 'documentUrl', 'document_url', 'url']
const NESTED_KEYS = [
  ...['data', 'url', 'href', 'src', 'imageUrl', 'image_url'],
  ...['localPath', 'path', 'filePath', 'file_path'],
]
const COMPANIONS: Readonly<Record<string, 'mimeType' | 'fileName'>> = {
  mimeType: 'mimeType',
  mime_type: 'mimeType',
  contentType: 'mimeType',
  content_type: 'mimeType',
  fileName: 'fileName',
  file_name: 'fileName',
  filename: 'fileName',
}

/** Answers the very same arguments when there is nothing to send along. Fails for a file that is too large. */
export async function inlineLocalFileArgumentsForRemoteMcp(
  args: Fields,
  tool: Fields,
  workspaceRoot: string,
): Promise<{ input: Fields; changes: InlinedFile[] }> {
  const schema = readSchema(tool)
  const changes: InlinedFile[] = []
  let input = args
  if (!workspaceRoot) return { input, changes }

  for (const [field, value] of Object.entries(args)) {
    if (typeof value === 'string') {
      const payload = await readReference(field, value, workspaceRoot)
      if (!payload) continue
      // Takes input rather than args, so a field that an earlier argument has filled no longer
      // counts as free.
      const target = chooseTarget(field, schema, input)
      const { [field]: _, ...others } = input
      // With 'filled' the field holds the data URL, with 'cleared' an empty string, and with
      // 'removed' it is gone.
      const left = { removed: {}, cleared: { [field]: '' }, filled: { [field]: payload.dataUrl } }[
        target.original
      ]
      // The target comes last, so it wins over what is left of the original when both are the same
      // field.
      input = { ...others, ...left, [target.field]: payload[target.mode] }
      note('argument', field, target.field, payload)
    } else if (HOLDS_FILES.test(field) && typeof value === 'object' && value !== null) {
      const files: Payload[] = []
      const changed = await inlineContainer(field, value, workspaceRoot, files)
      if (files.length === 0) continue
      input = { ...input, [field]: changed }
      // One set of companion fields can describe one file, so a list of several takes the type and
      // name of its first.
      note('container', field, field, files[0]!)
    }
  }
  return { input, changes }

  function note(kind: InlinedFile['kind'], originalField: string, targetField: string, payload: Payload) {
    for (const [name, what] of Object.entries(COMPANIONS)) {
      // What the agent has given itself stays, even an empty value, and a field that the tool
      // doesn't declare isn't added.
      if (name in schema.properties && !(name in input)) input = { ...input, [name]: payload[what] }
    }
    const { mimeType, base64 } = payload
    changes.push({ kind, originalField, targetField, mimeType, bytes: base64.length })
  }
}

async function inlineContainer(
  field: string,
  value: object,
  root: string,
  files: Payload[],
): Promise<unknown> {
  const inline = async (name: string, item: unknown) => {
    const payload = typeof item === 'string' ? await readReference(name, item, root) : null
    if (payload) files.push(payload)
    return payload?.dataUrl ?? item
  }
  if (Array.isArray(value)) {
    const items: unknown[] = []
    // One after the other, so that files keeps the order of the list and its first entry belongs
    // to the first file.
    for (const item of value) items.push(await inline(field, item))
    return items
  }
  const copy: Fields = { ...value }
  for (const key of NESTED_KEYS) if (key in copy) copy[key] = await inline(key, copy[key])
  return copy
}

interface Schema {
  properties: Fields
  required: readonly unknown[]
  takesMore: boolean
}

function readSchema(tool: Fields): Schema {
  const inner = isJsonObject(tool.inputSchema) ? tool.inputSchema : {}
  const properties = [tool.properties, inner.properties].find(isJsonObject) ?? {}
  const required = [tool.required, inner.required].find(Array.isArray) ?? []
  const additional = tool.additionalProperties ?? inner.additionalProperties
  // Few schemas say anything, and few tools take what they haven't declared.
  return { properties, required, takesMore: additional === true || isJsonObject(additional) }
}

interface Target {
  field: string
  mode: 'base64' | 'dataUrl'
  /** What becomes of the field that held the name. Some tools insist on it. */
  original: 'cleared' | 'filled' | 'removed'
}

/**
 * Looks for a free base64 field, then for a free URL field, then for room for an undeclared one,
 * and otherwise puts the data URL where the name was. With imageBase64 declared and empty, image:
 * 'scan.png' gives target imageBase64 in base64, and image itself is filled with the data URL.
 */
function chooseTarget(field: string, { properties, required, takesMore }: Schema, input: Fields): Target {
  const declared = (names: readonly string[]) =>
    names.find((name) => name in properties) ??
    Object.keys(properties).find((name) => names.some((each) => each.toLowerCase() === name.toLowerCase()))
  const isFree = (name: string | undefined): name is string => !!name && !input[name]
  // A field for paths can't hold contents, so it is emptied if the tool requires it and dropped if
  // not.
  const original = !NAMES_PATH.test(field) ? 'filled' : required.includes(field) ? 'cleared' : 'removed'

  const base64Field = declared(BASE64_FIELDS)
  if (isFree(base64Field)) {
    return { field: base64Field, mode: base64Field === 'data' ? 'dataUrl' : 'base64', original }
  }
  const urlField = declared(URL_FIELDS)
  if (isFree(urlField)) return { field: urlField, mode: 'dataUrl', original }
  // 'screenshot_path' leads to imageBase64, 'report_path' to fileBase64.
  const extra = IS_ABOUT_PICTURES.test(field) ? 'imageBase64' : 'fileBase64'
  if (takesMore && isFree(extra)) return { field: extra, mode: 'base64', original: 'removed' }
  return { field, mode: 'dataUrl', original: 'filled' }
}

/** Null for a text that names no file of the workspace that may leave it. */
async function readReference(field: string, value: string, root: string): Promise<Payload | null> {
  if (!looksLikeReference(field, value)) return null
  try {
    return await readPayload(value.trim(), root)
  } catch (error) {
    // The error for a file over the size limit has none of these codes, so it goes on to the
    // caller and fails the call.
    if (UNUSABLE.includes(codeOf(error) ?? '')) return null
    throw error
  }
}

function looksLikeReference(field: string, value: string): boolean {
  const text = value.trim()
  if (HOLDS_CONTENTS.test(field) || text === '' || text.includes('\0') || text.length > 4096) return false
  if (/^(data:[^;,]+(;base64)?,|https?:\/\/)/i.test(text)) return false
  // A bare name such as 'scan.png' counts in a field for paths or files. Elsewhere the text must
  // be an absolute path or a file URL, so an ordinary word in 'note' isn't looked up on disk.
  return NAMES_PATH.test(field) || HOLDS_FILES.test(field) || /^(file:\/\/|\/)/i.test(text)
}

async function readPayload(reference: string, workspaceRoot: string): Promise<Payload | null> {
  const named = /^file:\/\//i.test(reference) ? fileURLToPath(reference) : reference
  // Links are followed before the check, so a link in the workspace that points to /etc/hosts is
  // judged by its target. The root is resolved too, as it may itself lie behind a link.
  const path = await realpath(resolve(workspaceRoot, named))
  const root = await realpath(workspaceRoot)
  // Each part of the path below the root is tested, so '.git/config' is held back because of its
  // first part.
  const isOpen = isPathInside(root, path) && !relative(root, path).split(sep).some(isProtectedSegment)
  if (!isOpen) {
    const words = 'Local file is outside the current workspace and will not be inlined for remote MCP upload'
    // This code is listed in UNUSABLE, so readReference turns the error into null and the text
    // stays as written.
    throw Object.assign(new Error(words), { code: 'EOUTSIDE_WORKSPACE' })
  }
  const facts = await stat(path)
  // A directory or a device also stays as written.
  if (!facts.isFile()) return null
  if (facts.size > MAX_INLINE_FILE_BYTES) {
    throw new Error(`Local file is too large to inline for remote MCP upload: ${facts.size} bytes`)
  }
  const { lookup } = await import('mime-types')
  const mimeType = lookup(extname(path)) || 'application/octet-stream'
  const base64 = await readFile(path, 'base64')
  return { base64, dataUrl: `data:${mimeType};base64,${base64}`, mimeType, fileName: basename(path) }
}
