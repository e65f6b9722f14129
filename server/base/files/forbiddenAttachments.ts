import { HANDED_IN_DIRS, SYSTEM_STATE_DIRS } from './systemPaths.ts'

/** Folders whose contents never leave in a mail, in lower case: keys, received mail, the platform's own state. */
const FORBIDDEN_ATTACHMENT_SEGMENTS: ReadonlySet<string> = new Set([
  ...SYSTEM_STATE_DIRS,
  // Other people's mail, and the codes with which they may write.
  ...HANDED_IN_DIRS,
  ...['.aws', '.azure', '.docker', '.git', '.gnupg', '.kube', '.ssh'],
])

/** Files that hold passwords or keys. Not "*.key", which is a presentation more often. */
const FORBIDDEN_ATTACHMENT_BASENAME =
  /^(?:\.env(?:\..*)?|\.git-credentials|\.netrc|\.npmrc|\.pgpass|\.pypirc|credentials(?:\.json)?|id_(?:dsa|ecdsa|ed25519|rsa)|.*\.(?:jks|kdbx|p12|pem|pfx|ppk))$/i

/** Why a file of a workspace may not be attached to a mail, and gets no identity either; null when it may. */
export function whyNotAttachable(path: string): 'forbidden_segment' | 'credential_file' | null {
  const segments = path.split('/')
  if (segments.some((segment) => FORBIDDEN_ATTACHMENT_SEGMENTS.has(segment.toLowerCase()))) {
    return 'forbidden_segment'
  }
  return FORBIDDEN_ATTACHMENT_BASENAME.test(segments.at(-1)!) ? 'credential_file' : null
}
