/*
 * Splits a shell command into its parts and returns the first rule hit, or null when none applies.
 * judgeShell asks in a fixed order: raw PDF reads, guarded or artifact places, scripts over
 * tables, PDF library installs, git queries; a command that fits several is reported under the
 * earliest. The helpers go by program name and operands, and rawReadsPdf also by what stands
 * downstream, so it gets the whole list. Rule ids must keep their prefixes and suffixes, because
 * the hints for the next run are chosen by them.
 */
import { classifyFileKind } from '../../../base/fileKinds/fileKinds.ts'
import { isSkillAssetReadPath } from '../paths/pathScope.ts'
import { gitEffect, isPackageInstall } from '../shell/commandKinds.ts'
import { readShellCommands, type ShellCommand } from '../shell/shellCommands.ts'
import {
  GIT_SUMMARY_TOOL,
  INSPECT_DOCUMENT_TOOL,
  INSPECT_SPREADSHEET_TOOL,
  LIST_ARTIFACTS_TOOL,
  makeDecision,
  type PolicyHit,
  RUNTIME_STATE_TOOL,
} from './policyResult.ts'
import { isPdfPath, type PolicyCircumstances, pdfDecision } from './readRules.ts'

/** Programs that put a file's bytes before the model as they are. */
const RAW_READERS = new Set(['cat', 'less', 'more', 'head', 'tail'])

/** Programs with which people work on tables without a spreadsheet. */
const TABLE_PROGRAMS =
  /^(python[\d.]*|node|ruby|perl|rscript|awk|gawk|sed|cut|sort|csvcut|csvlook|cat|head|tail|less|more)$/

const READING_PROGRAMS = new Set([
  ...RAW_READERS,
  'grep',
  'egrep',
  'rg',
  'sed',
  'awk',
  'jq',
  'strings',
  'sqlite3',
])

/**
 * What follows the name may be a version or an extra: `pdfplumber==0.11` fits, `pdfplumber-extra`
 * does not.
 */
const PDF_LIBRARY =
  /^(pypdf\d?|pdfplumber|pdfminer(\.six)?|pymupdf\w*|fitz|pdf-parse|pdfjs-dist|pdf2json|poppler(-utils)?|pikepdf)([=<>~@[].*)?$/i

/**
 * The folder has to be a whole path segment: `app/.output/x` fits, `my.output` does not.
 */
const ARTIFACT_PATH = /(^|\/)(\.output|\.kavro\/artifacts)(\/|$)/
const SYSTEM_STATE_PATH = /(^|\/)\.(system|sorvane|task|mivo|claude)(\/|$)/

/**
 * Skill files are exempt although `.claude` fits the pattern, so `cat .claude/skills/pdf/SKILL.md`
 * passes.
 */
const isSensitive = (path: string) => SYSTEM_STATE_PATH.test(path) && !isSkillAssetReadPath(`/${path}`)

/** Judges a shell command by what its commands do and on which files. */
export function judgeShell(command: string, given: PolicyCircumstances): PolicyHit | null {
  const { policyMode } = given
  if (policyMode === 'off') return null
  const { commands } = readShellCommands(command, '/')
  if (commands.some((part) => rawReadsPdf(part, commands))) {
    const reason = 'The command loads the raw bytes of a PDF. Use document MCP PDF extraction instead.'
    return pdfDecision(command, reason, given)
  }
  // A rule that names no decision leaves it to the mode: advice under `warn`, denial under
  // `enforce`. Those that set `warn` themselves stay at advice in both.
  const hit = (found: Omit<Parameters<typeof makeDecision>[1], 'command'>) =>
    makeDecision(policyMode, { command, ...found })

  for (const part of commands) {
    const listed = listedPlace(part)
    if (listed) return hit(listed)
  }
  if (given.spreadsheetMcpAvailable && commands.some((part) => scriptsOverTable(part, command))) {
    return hit({
      decision: 'warn',
      ruleId: 'script_before_spreadsheet_inspection',
      reason: 'The command scripts over a spreadsheet file that has not been inspected.',
      guidance:
        'Look at its sheets, columns and size first; a script may follow once the structure is known.',
      recommendedTool: INSPECT_SPREADSHEET_TOOL,
      allowsScriptFallback: true,
    })
  }
  if (given.documentMcpAvailable && commands.some(installsPdfLibrary)) {
    return hit({
      decision: 'warn',
      ruleId: 'pdf_library_install_before_document_mcp',
      reason: 'The command installs a PDF library although the document tools are available.',
      guidance: 'Try the document tools first; install a library only when they cannot read the file.',
      recommendedTool: INSPECT_DOCUMENT_TOOL,
      allowsLibraryFallback: true,
    })
  }
  // The first part with such a verb counts: `cd app && git status` gives `status`.
  const verb = commands.map(answeredGitVerb).find(Boolean)
  if (!verb) return null
  return hit({
    ruleId: `git_${verb}_bash`,
    reason: `The git tools answer "git ${verb}" in a structured form.`,
    guidance: 'Use the git tools where they are mounted; plain git stays right for everything else.',
    recommendedTool: GIT_SUMMARY_TOOL,
  })
}

/**
 * The value of an option stays in: `head -c 100 a.pdf` yields `100` and `a.pdf`. Callers ask
 * whether some operand fits, so the extra word does no harm there.
 */
const operandsOf = ({ args }: ShellCommand) =>
  args.map((word) => word.text).filter((text) => !text.startsWith('-'))

/** A reader at the head of a conversion, or one whose output goes into a file, shows the model nothing. */
function rawReadsPdf(command: ShellCommand, all: readonly ShellCommand[]): boolean {
  if (!RAW_READERS.has(command.name ?? '') || command.writesFile) return false
  if (!operandsOf(command).some(isPdfPath)) return false
  // In `cat a.pdf | pdftotext - out.txt` the converter has `cat` upstream, so this is no raw read;
  // in `cat a.pdf | head` it remains one, since `head` passes the bytes on. The comparison is by
  // identity, so the command must be an element of `all`.
  return !all.some(({ name, upstream }) => !RAW_READERS.has(name ?? '') && upstream.includes(command))
}

/** The folders that ripgrep lists; none unless it is asked for files. */
export function rgFilesTargets({ name, args }: Pick<ShellCommand, 'name' | 'args'>): string[] {
  const words = args.map((word) => word.text)
  if ((name !== 'rg' && name !== 'ripgrep') || !words.includes('--files')) return []
  const targets = words.filter((text) => !text.startsWith('-'))
  // Without a folder ripgrep starts where it stands. `.` fits neither the artifact nor the state
  // pattern, so a bare `rg --files` passes.
  return targets.length > 0 ? targets : ['.']
}

/** Listings of artifacts, and reads of the platform's own state. */
function listedPlace(command: ShellCommand): Pick<PolicyHit, 'ruleId' | 'reason' | 'recommendedTool'> | null {
  const { name, args } = command
  const operands = operandsOf(command)
  // Only the capital letter means recursion, also within a cluster such as `-laR`; `-r` merely
  // reverses the order.
  const isRecursiveLs = name === 'ls' && args.some(({ text }) => /^-[a-zA-Z]*R|^--recursive$/.test(text))
  const rgTargets = rgFilesTargets(command)
  const lister = isRecursiveLs
    ? 'recursive_ls'
    : name === 'tree'
      ? 'tree'
      : rgTargets.length > 0
        ? 'rg_files'
        : null
  const targets = rgTargets.length > 0 ? rgTargets : operands

  if (targets.some(isSensitive)) {
    const enumerates = name === 'ls' || name === 'find' || name === 'du'
    const plain = enumerates
      ? 'sensitive_system_state_enumeration'
      : READING_PROGRAMS.has(name ?? '')
        ? 'sensitive_system_state_read'
        : null
    // The recursive form has its own id: `ls -R ../.system` gives `recursive_ls_sensitive_path`,
    // plain `ls ../.system` gives `sensitive_system_state_enumeration`. A program in neither
    // group, such as `mkdir`, leaves null and thus no hit.
    const ruleId = lister ? `${lister}_sensitive_path` : plain
    const reason =
      "The command looks into the platform's own state, which is no part of the workspace's content."
    return ruleId ? { ruleId, reason, recommendedTool: RUNTIME_STATE_TOOL } : null
  }
  if (!lister || !targets.some((path) => ARTIFACT_PATH.test(path))) return null
  return {
    ruleId: `${lister}_artifact_path`,
    reason: 'The artifact tools list published artifacts with their titles and versions.',
    recommendedTool: LIST_ARTIFACTS_TOOL,
  }
}

/**
 * `text` is the entire command, so for an interpreter a table's name counts wherever it stands, as
 * in `python3 -c "…'a.xlsx'"`. Programs such as `sed` or `head` need it as an operand.
 */
function scriptsOverTable(command: ShellCommand, text: string): boolean {
  if (!TABLE_PROGRAMS.test(command.name ?? '')) return false
  if (operandsOf(command).some((path) => classifyFileKind(path) === 'spreadsheet')) return true
  // A script names its files in its own text.
  return (
    /^(python|node|ruby|perl|rscript)/.test(command.name ?? '') && /\.(csv|tsv|xls[xm]?|ods)\b/i.test(text)
  )
}

const installsPdfLibrary = (command: ShellCommand) =>
  isPackageInstall(command) && operandsOf(command).some((name) => PDF_LIBRARY.test(name))

function answeredGitVerb(command: ShellCommand): string | undefined {
  // Keeps out `git commit -m status` and `git branch topic`, which write although a listed word
  // occurs in them.
  if (gitEffect(command) !== 'read') return undefined
  return command.args.map((word) => word.text).find((text) => /^(status|log|diff|branch)$/.test(text))
}
