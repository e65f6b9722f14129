/*
 * Guesses what a workspace is for from the names of its files, without opening any of them, and
 * advises how to keep its versions. Names are collected from the folder and one level below, then
 * each is matched against tables of telling file names and extensions. Matches add points for
 * programming, documents or media. The kind that leads gives the type, its points per file give
 * the confidence, and both together choose the advice. An unreadable folder counts as empty, so
 * one bad subfolder doesn't spoil the result.
 */
import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { extname, join } from 'node:path'
import type { Log } from '../../base/log.ts'

type ProjectType = 'programming' | 'document' | 'media' | 'unknown'

interface ProjectIndicator {
  type: 'programming'
  file: string
  language: string
  weight: number
}

/** How to keep versions of the workspace: together with a remote repository, or on this machine only. */
interface VersioningAdvice {
  gitMode: 'remote' | 'local'
  suggestRemote: boolean
  reason: string
  features?: string[]
}

/**
 * The groups overlap and don't add up to the total: package.json counts under both programming and
 * config, and a file that no table knows raises the total alone.
 */
interface FileStats {
  total: number
  programming: number
  documents: number
  media: number
  config: number
}

interface ProjectAnalysis {
  type: ProjectType
  subType: string | null
  /** 0 to 100. */
  confidence: number
  indicators: ProjectIndicator[]
  recommendation: VersioningAdvice
  /**
   * Empty when the analysis itself failed, so readers can't count on any of the numbers.
   */
  fileStats: Partial<FileStats>
}

const INDICATOR_WEIGHT = 3
/** A licence or a read-me says little. */
const GENERAL_INDICATOR_WEIGHT = 1
/**
 * Points per file. A script outweighs a document and a document outweighs a picture, so a few
 * pictures don't hide what a workspace is about.
 */
const CODE_WEIGHT = 2
const DOCUMENT_WEIGHT = 1
const MEDIA_WEIGHT = 0.5

/** Guesses from its files what a workspace is for. A failure is logged and gives the type "unknown". */
export async function detectProjectType(folder: string, log: Log): Promise<ProjectAnalysis> {
  try {
    return analyse(await listFileNames(folder, log))
  } catch (error) {
    log.error('项目类型检测失败:', error)
    return {
      type: 'unknown',
      subType: null,
      confidence: 0,
      indicators: [],
      recommendation: { gitMode: 'local', suggestRemote: false, reason: '无法分析项目结构' },
      fileStats: {},
    }
  }
}

/** The files of the folder and of its direct subfolders, in the order in which the disk lists them. */
async function listFileNames(folder: string, log: Log, isSubfolder = false): Promise<string[]> {
  let entries: Dirent[]
  try {
    entries = await readdir(folder, { withFileTypes: true })
  } catch (error) {
    log.error(`读取目录失败 ${folder}:`, error)
    // Also reached for a subfolder, whose files are then simply not counted while the rest goes
    // on.
    return []
  }
  const names: string[] = []
  for (const entry of entries) {
    // A symbolic link is neither a file nor a directory in these entries, so it is skipped and
    // can't lead out of the folder or round in circles.
    if (entry.isFile()) {
      // The bare name, without its folder: a package.json in a subfolder tells as much as one at
      // the top, and equal names are kept as separate files.
      names.push(entry.name)
    } else if (entry.isDirectory() && !isSubfolder && !isIgnoredFolder(entry.name)) {
      // Passing true stops the descent after one level. Names are pushed singly because spreading
      // a very long list into one call can exceed the limit on arguments.
      for (const name of await listFileNames(join(folder, entry.name), log, true)) names.push(name)
    }
  }
  return names
}

/**
 * Applies to folders alone; files that start with a dot are still counted.
 */
const isIgnoredFolder = (name: string) => name.startsWith('.') || name === 'node_modules'

function analyse(names: readonly string[]): ProjectAnalysis {
  const scores = { programming: 0, document: 0, media: 0 }
  const fileStats = { total: names.length, programming: 0, documents: 0, media: 0, config: 0 }
  const languages = new Set<string>()
  const indicators: ProjectIndicator[] = []

  // Can run twice for one file. vite.config.js gets 3 points as an indicator and 2 for ".js",
  // which is 5 points and 2 in fileStats.programming.
  const countCode = (language: string, weight: number) => {
    scores.programming += weight
    fileStats.programming++
    languages.add(language)
  }
  for (const file of names) {
    const indicated = languageOfIndicator(file)
    if (indicated !== undefined) {
      const weight = indicated === 'general' ? GENERAL_INDICATOR_WEIGHT : INDICATOR_WEIGHT
      countCode(indicated, weight)
      indicators.push({ type: 'programming', file, language: indicated, weight })
    }
    // Lower case makes "a.MP4" match ".mp4". A name such as ".gitignore" has no extension here, as
    // its only dot comes first.
    const extension = extname(file).toLowerCase()
    const written = languageOfExtension(extension)
    if (written !== undefined) countCode(written, CODE_WEIGHT)
    // Not exclusive with the checks above: README.md gets a point for programming as an indicator
    // and one for documents through ".md".
    if (OFFICE_EXTENSIONS.has(extension)) {
      scores.document += DOCUMENT_WEIGHT
      fileStats.documents++
    }
    if (MEDIA_EXTENSIONS.has(extension)) {
      scores.media += MEDIA_WEIGHT
      fileStats.media++
    }
    if (isConfiguration(file, extension)) fileStats.config++
  }

  const type = decideType(scores)
  // "unknown" is handled first because an empty folder would divide zero by zero. Two media files
  // among three files give 2 × 0.5 / 3, about 33 percent; the cap is needed because one file can
  // bring more than one point.
  const confidence = type === 'unknown' ? 0 : Math.min((scores[type] / names.length) * 100, 100)
  const subType = type === 'programming' ? mainLanguage(languages) : null
  return { type, subType, confidence, indicators, recommendation: advise(type, confidence), fileStats }
}

function isConfiguration(file: string, extension: string): boolean {
  return file.startsWith('.') || file.includes('config') || ['.json', '.yaml', '.yml'].includes(extension)
}

/**
 * Programming and documents have to lead strictly. A lone README.md scores 1 for each, so with no
 * media it stays "unknown".
 */
function decideType(scores: { programming: number; document: number; media: number }): ProjectType {
  const { programming, document, media } = scores
  if (programming > document && programming > media) return 'programming'
  if (document > programming && document > media) return 'document'
  return media > 0 ? 'media' : 'unknown'
}

/** A web project holds scripts of several kinds, so its name goes before theirs. */
function mainLanguage(languages: ReadonlySet<string>): string | null {
  if (languages.has('web')) return 'web'
  // A set keeps the order of insertion, so this is the language met first in the listing, not the
  // most frequent one. With just a README.md and a LICENSE there is no language but "general", and
  // the answer is null.
  return [...languages].find((language) => language !== 'general') ?? null
}

function advise(type: ProjectType, confidence: number): VersioningAdvice {
  // The limit itself is not enough: one ".py" among four files, the others unknown to the tables,
  // gives 2 / 4 = 50 percent and falls through to the last advice.
  if (type === 'programming' && confidence > 50) {
    return {
      gitMode: 'remote',
      suggestRemote: true,
      reason: '检测到编程项目，建议关联远程仓库进行版本管理和协作开发',
      features: ['代码版本控制', '团队协作开发', '持续集成部署', '代码备份同步'],
    }
  }
  // Three PDFs among ten files, the rest unknown, give exactly 30 percent and miss this as well.
  // Media has no advice of its own and ends at the last one too.
  if (type === 'document' && confidence > 30) {
    return {
      gitMode: 'local',
      suggestRemote: false,
      reason: '检测到文档项目，默认使用本地版本管理，可选择关联远程仓库',
      features: ['文档版本管理', '本地历史记录', '可选云端备份', '变更追踪'],
    }
  }
  return {
    gitMode: 'local',
    suggestRemote: false,
    reason: '项目类型不明确，建议从本地版本管理开始',
    features: ['本地版本控制', '历史记录管理', '后续可添加远程仓库'],
  }
}

/** Files that only a project of that language has. */
const INDICATOR_FILES: Readonly<Record<string, readonly string[]>> = {
  web: [
    ...['package.json', 'yarn.lock', 'package-lock.json', 'vite.config.js', 'webpack.config.js'],
    ...['next.config.js', 'nuxt.config.js'],
  ],
  python: ['requirements.txt', 'pyproject.toml', 'setup.py', 'Pipfile', 'poetry.lock', 'conda.yml'],
  java: ['pom.xml', 'build.gradle', 'build.gradle.kts', 'gradlew'],
  csharp: ['project.json'],
  go: ['go.mod', 'go.sum', 'Gopkg.toml'],
  rust: ['Cargo.toml', 'Cargo.lock'],
  php: ['composer.json', 'composer.lock'],
  ruby: ['Gemfile', 'Gemfile.lock'],
  docker: ['Dockerfile', 'docker-compose.yml', 'docker-compose.yaml'],
  general: ['.gitignore', 'README.md', 'LICENSE'],
}

/**
 * The keys are what subType can become. Component files stand under "web", so a single ".tsx"
 * makes a programming project a web project, however many other languages it has.
 */
const CODE_EXTENSIONS: Readonly<Record<string, readonly string[]>> = {
  javascript: ['.js'],
  typescript: ['.ts'],
  web: ['.jsx', '.tsx', '.vue'],
  python: ['.py'],
  java: ['.java'],
  cpp: ['.cpp'],
  c: ['.c'],
  csharp: ['.cs'],
  go: ['.go'],
  rust: ['.rs'],
  php: ['.php'],
  ruby: ['.rb'],
}

const OFFICE_EXTENSIONS: ReadonlySet<string> = new Set([
  ...['.md', '.markdown', '.doc', '.docx', '.pdf', '.txt', '.rtf', '.odt', '.ods', '.odp'],
  ...['.xls', '.xlsx', '.ppt', '.pptx', '.tex', '.latex'],
])

const MEDIA_EXTENSIONS: ReadonlySet<string> = new Set([
  ...[
    '.jpg',
    '.jpeg',
    '.png',
    '.gif',
    '.bmp',
    '.svg',
    '.webp',
    '.mp4',
    '.avi',
    '.mkv',
    '.mov',
    '.wmv',
    '.flv',
  ],
  ...['.mp3', '.wav', '.flac', '.aac', '.ogg', '.psd', '.ai', '.sketch', '.fig'],
])

/**
 * Built once when the module loads, so these lines must stay below the two tables. In analyse the
 * name "indicators" means its own result list; languageOfIndicator reads this map.
 */
const indicators = languagesByMember(INDICATOR_FILES)
const extensions = languagesByMember(CODE_EXTENSIONS)

function languageOfIndicator(fileName: string): string | undefined {
  // These files are named after their project, so the ending decides; the other indicators must
  // match the whole name, including its case.
  return /\.(csproj|sln)$/.test(fileName) ? 'csharp' : indicators.get(fileName)
}

/** For an extension in lower case with its dot. */
function languageOfExtension(extension: string): string | undefined {
  return extensions.get(extension)
}

/**
 * Turns a table from language to names into a lookup from name to language. If a name stood under
 * two languages, the later one would win.
 */
function languagesByMember(table: Readonly<Record<string, readonly string[]>>): Map<string, string> {
  return new Map(Object.entries(table).flatMap(([language, names]) => names.map((name) => [name, language])))
}
