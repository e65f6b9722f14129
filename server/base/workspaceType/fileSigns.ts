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
 * The keys are the names handed back, so `.ts` gives `typescript`, while `.tsx` gives `web`.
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

/**
 * A set compares exactly, so what is looked up must be in lower case and start with the dot.
 */
export const OFFICE_EXTENSIONS: ReadonlySet<string> = new Set([
  ...['.md', '.markdown', '.doc', '.docx', '.pdf', '.txt', '.rtf', '.odt', '.ods', '.odp'],
  ...['.xls', '.xlsx', '.ppt', '.pptx', '.tex', '.latex'],
])

export const MEDIA_EXTENSIONS: ReadonlySet<string> = new Set([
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
 * Both tables are turned round once, when the module loads, so that a lookup is a single map
 * access.
 */
const indicators = languagesByMember(INDICATOR_FILES)
const extensions = languagesByMember(CODE_EXTENSIONS)

export function languageOfIndicator(fileName: string): string | undefined {
  // These files carry the project's own name, so only their ending can be matched: `Shop.sln`
  // gives `csharp`. Other names must match in full, capitals included.
  return /\.(csproj|sln)$/.test(fileName) ? 'csharp' : indicators.get(fileName)
}

/** For an extension in lower case with its dot. */
export function languageOfExtension(extension: string): string | undefined {
  return extensions.get(extension)
}

/**
 * `{ go: ['go.mod', 'go.sum'] }` becomes `go.mod` to `go` and `go.sum` to `go`. A map keeps the
 * last value for a key, so a name listed under two languages would go to the later one.
 */
function languagesByMember(table: Readonly<Record<string, readonly string[]>>): Map<string, string> {
  return new Map(Object.entries(table).flatMap(([language, names]) => names.map((name) => [name, language])))
}
