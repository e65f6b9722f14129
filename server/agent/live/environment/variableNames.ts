/** All names here are in upper case; callers compare them that way. */

/** Names further variables of the server that its agents get, whatever they look like. */
export const AGENT_ENV_PASSTHROUGH_KEY = 'KAVRO_AGENT_ENV_PASSTHROUGH'

/** Secrets of the server, also those that only earlier releases have read. No list lets them through. */
export const SERVER_SECRET_ENV_KEYS: ReadonlySet<string> = new Set([
  ...['JWT_SECRET', 'SESSION_SECRET', 'API_KEY', 'ADMIN_TOKEN'],
  ...['KAVRO_ENC_KEY', 'GIT_CREDENTIAL_KEY', 'ARTIFACT_MEDIA_SIGNING_SECRET'],
  ...['KAVRO_OIDC_CLIENT_SECRET', 'KAVRO_INSTANCE_TOKEN', 'EMAIL_APP_PASSWORD'],
  ...['SKILLS_SSH_PRIVATE_KEY', 'SKILLS_MARKETPLACE_TOKEN', 'OPENVIKING_API_KEY'],
  // These addresses hold the password of the store.
  ...['SESSION_STATE_REDIS_URL', 'REDIS_URL'],
])

/**
 * The agent SDK writes it into the server's environment when it is first used. A process that was prepared
 * before would never look like one that is wanted after.
 */
export const SDK_SELF_WRITTEN_HOST_ENV_KEYS: ReadonlySet<string> = new Set(['CLAUDE_AGENT_SDK_VERSION'])

/** Where the host's folders are. */
export const HOST_MCP_LOCATION_KEYS: ReadonlySet<string> = new Set([
  'WORKSPACE_PATH',
  'KAVRO_DESKTOP_USER_DATA_DIR',
  'KAVRO_DESKTOP_RUNTIME_DIR',
])

/** Variables whose values are addresses, or lists of them. */
export const URL_VALUE_KEY_PATTERN = /(_PROXY|_URL|_INDEX|_LINKS|[_:]REGISTRY)$/

/** What every program may need. */
const plainKeys: ReadonlySet<string> = new Set([
  ...['PATH', 'HOME', 'USER', 'LOGNAME', 'SHELL', 'LANG', 'TZ', 'TMPDIR', 'TMP', 'TEMP'],
  ...['SYSTEMROOT', 'SYSTEMDRIVE', 'WINDIR', 'COMSPEC', 'PATHEXT', 'USERPROFILE'],
  ...['APPDATA', 'LOCALAPPDATA', 'PROGRAMDATA', 'PROGRAMFILES', 'PROGRAMFILES(X86)'],
  ...['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'NO_PROXY'],
  // An organisation's proxy signs with a certificate of its own.
  ...['NODE_EXTRA_CA_CERTS', 'SSL_CERT_FILE', 'SSL_CERT_DIR', 'REQUESTS_CA_BUNDLE', 'CURL_CA_BUNDLE'],
  ...['KAVRO_NODE_PATH', 'KAVRO_PYTHON_PATH'],
])
const plainFamilies = /^(LC_|NPM_CONFIG_|PIP_|UV_|PYTHON)/

/** What is the agent program's alone. */
const programKeys: ReadonlySet<string> = new Set([
  ...['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN', 'ANTHROPIC_BASE_URL'],
  ...['ANTHROPIC_MODEL', 'ANTHROPIC_SMALL_FAST_MODEL'],
  ...['DISABLE_AUTOUPDATER', 'MAX_THINKING_TOKENS', 'ENABLE_TOOL_SEARCH'],
])

const programFamilies = /^(ANTHROPIC_DEFAULT_|CLAUDE_CODE_|MCP_)/

/** What programs need to run, to reach the network and to find their packages. */
export const isPlainKey = (key: string) => plainKeys.has(key) || plainFamilies.test(key)

/** What of the server's environment its agents get. */
export const isAllowedKey = (key: string) =>
  isPlainKey(key) || programKeys.has(key) || programFamilies.test(key)

/** The agent can't ask its model without them. */
export const AGENT_CREDENTIALS: ReadonlySet<string> = new Set([
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_AUTH_TOKEN',
  'CLAUDE_CODE_OAUTH_TOKEN',
])

// "TOKENS" counts something; only a "TOKEN" opens something.
const secretShape =
  /TOKEN(?![A-Z])|SECRET|CREDENTIAL|PASSWORD|PASSWD|PASSPHRASE|API_?KEY|_(KEY|AUTH|PASS|PWD)$/

export const looksLikeSecretKey = (key: string) => !AGENT_CREDENTIALS.has(key) && secretShape.test(key)
