import { recordOf } from '../../../base/data/jsonValues.ts'
import type { RequestUser } from '../../../base/http/requestUser.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Catalogue } from '../../../workspaces/catalogue/index.ts'
import { normalizeWorkspacePath } from '../store/connectorInstance.ts'
import type { CapabilityBinding } from './capabilityBinding.ts'

export interface ReaderNeeds {
  catalogue: Pick<Catalogue, 'listProjectsMetadata'>
  identity: Pick<Identity, 'isOwner'>
}

/** What somebody may know of what is switched on here, and of who has done what with it. */
export interface Reader {
  maySee(binding: CapabilityBinding): boolean
  /** A line of an audit trail. */
  mayRead(line: Record<string, unknown>): boolean
}

/** The owner of the installation sees everything, anybody else what concerns them and their workspaces. */
export async function readerFor(needs: ReaderNeeds, user: RequestUser): Promise<Reader> {
  if (needs.identity.isOwner(user)) return { maySee: () => true, mayRead: () => true }
  const workspaces = await needs.catalogue.listProjectsMetadata(user.id)
  const own = new Set(workspaces.map(({ fullPath }) => normalizeWorkspacePath(fullPath)))
  const isOwnWorkspace = (path: unknown) => own.has(normalizeWorkspacePath(path))
  const isThem = (id: unknown) => String(id) === String(user.id)
  return {
    maySee({ scope, subjectId, workspacePath }) {
      if (scope === 'workspace') return isOwnWorkspace(workspacePath)
      if (scope === 'session') return isThem(subjectId)
      return scope !== 'user' || subjectId === null || isThem(subjectId)
    },
    mayRead(line) {
      const actor = recordOf(line.actor)
      if (isThem(actor.userId)) return true
      // What somebody else does in a conversation is their own affair, wherever it takes place.
      const isOfConversation = Boolean(line.sessionId ?? actor.sessionId)
      return !isOfConversation && isOwnWorkspace(line.workspacePath ?? actor.workspacePath)
    },
  }
}
