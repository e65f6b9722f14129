/*
 * Brings the default style file into a workspace's `.claude` folder and then makes the local
 * settings name a style that can be used. The returned function copies first and selects second,
 * so a failed copy leaves the settings untouched. Everything that goes wrong on the way ends as
 * `false` and a log line, not as an exception. The only state kept between calls is the last
 * complaint, which all folders share.
 */
import { join } from 'node:path'
import { isJsonObject, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { writeFileAtomic } from '../../base/files/atomicFile.ts'
import { pathExists } from '../../base/files/pathExists.ts'
import { readSmallFile } from '../../base/files/readSmallFile.ts'
import type { Assistant } from '../../office/assistant/index.ts'

const DEFAULT_STYLE = 'mivo-default'
const STYLE_FILE = `${DEFAULT_STYLE}.md`
const SETTINGS_FILE = 'settings.local.json'

/** Styles of earlier releases. */
const ALIASES = new Set(['mivo-balanced', 'mivo-core'])

export interface OutputStylesNeeds {
  assistant: Pick<Assistant, 'resolveMivoImplementationDir'>
}

/** Gives the assistant's workspace its way of speaking: the style file, and the setting that selects it. */
export type EnsureMivoOutputStyles = (folder: string | null | undefined) => Promise<boolean>

export function createEnsureMivoOutputStyles(
  env: Environment,
  needs: OutputStylesNeeds,
): EnsureMivoOutputStyles {
  let lastComplaint = ''

  // Versions are compared for equality, not order: a present "3" gives way to a wanted "2" as
  // well. Edits under an unchanged version stay, and so does a file when neither side has a
  // version. A missing source is worth a warning only when there is no earlier copy to go on with.
  async function copyStyle(source: string, destination: string): Promise<void> {
    const [wanted, present] = await Promise.all([readText(source), readText(destination)])
    if (wanted === null) {
      if (present === null) env.log.warn('[Mivo] Output style source missing:', source)
    } else if (present === null || readOutputStyleVersion(present) !== readOutputStyleVersion(wanted)) {
      await writeFileAtomic(destination, wanted)
    }
  }

  async function selectStyle(folder: string, stylesFolder: string, resources: string): Promise<void> {
    const settingsPath = join(folder, '.claude', SETTINGS_FILE)
    await env.stateFiles.update(
      settingsPath,
      async (settings) => {
        if (isJsonObject(settings)) {
          const outputStyle = await resolveStyle(settings.outputStyle, stylesFolder)
          // `undefined` means nothing to write. Otherwise only `outputStyle` changes: `{
          // permissions, outputStyle: 'mivo-core' }` keeps its `permissions` and gets
          // "mivo-default".
          return settings.outputStyle === outputStyle ? undefined : { ...settings, outputStyle }
        }
        // There is a file, but no JSON object came out of it: begin with the default. Only a
        // workspace without the file takes its first choice from the resources.
        if (await pathExists(settingsPath)) {
          env.log.warn('[Mivo] Failed to read settings.local.json, resetting:', settingsPath)
          return { outputStyle: DEFAULT_STYLE }
        }
        return { outputStyle: await resolveStyle(await initialStyle(resources), stylesFolder) }
      },
      { damaged: 'setAside', within: folder },
    )
  }

  return async (folder) => {
    if (!folder) return false
    try {
      const resources = needs.assistant.resolveMivoImplementationDir()
      const stylesFolder = join(folder, '.claude', 'output-styles')
      await copyStyle(join(resources, STYLE_FILE), join(stylesFolder, STYLE_FILE))
      await selectStyle(folder, stylesFolder, resources)
      // Forgetting the complaint after a success lets the same failure be logged again when it
      // returns.
      lastComplaint = ''
      return true
    } catch (error) {
      // Every listing comes by here.
      const complaint = messageOf(error)
      if (complaint !== lastComplaint) env.log.warn('[Mivo] Failed to ensure output styles:', complaint)
      lastComplaint = complaint
      return false
    }
  }
}

/** The `version:` of the block between the first line `---` and the next. */
export function readOutputStyleVersion(text: string): string | null {
  const block = /^---\r?\n([\s\S]*?)\r?\n---(?:\r?\n|$)/.exec(text)?.[1]
  // The value must be one word at the start of a line: "version: 1 2" and an indented `version:`
  // both give null.
  return block?.match(/^version:[ \t]*(\S+)[ \t]*\r?$/m)?.[1] ?? null
}

/**
 * The first spelling that has a file wins, so an exact name goes before its lower-case and
 * hyphenated forms. "Mivo-Core" without a file of that name becomes "mivo-core", an alias, and
 * ends at the default.
 */
async function resolveStyle(value: unknown, stylesFolder: string): Promise<string> {
  const name = textOf(value)
  const lower = name.toLowerCase()
  for (const candidate of [name, lower, lower.replace(/\s+/g, '-'), name.replace(/\s+/g, '-')]) {
    if (candidate === '' || ALIASES.has(candidate)) return DEFAULT_STYLE
    // A separator would let the setting point outside the styles folder.
    if (!/[/\\]/.test(candidate) && (await pathExists(join(stylesFolder, `${candidate}.md`))))
      return candidate
  }
  return DEFAULT_STYLE
}

/**
 * A missing, broken or differently shaped settings file gives `undefined`, so that it can't stop
 * the workspace's own settings from being written.
 */
async function initialStyle(resources: string): Promise<unknown> {
  try {
    const settings: unknown = JSON.parse((await readText(join(resources, SETTINGS_FILE))) ?? 'null')
    return isJsonObject(settings) ? settings.outputStyle : undefined
  } catch {
    return undefined
  }
}

async function readText(path: string): Promise<string | null> {
  return readSmallFile(path).catch(() => null)
}
