/*
 * Hands a body the bytes of a file that its item brought, either directly or through a ticket that
 * works once, and reports each step to the audit. Both ways end in `open`, which checks the grant,
 * finds the file in the item's present manifest and only then opens the stream. Tickets live in
 * memory and hold ids alone, so redeeming one looks up body, item and file afresh.
 */
import { randomBytes } from 'node:crypto'
import type { Readable } from 'node:stream'
import {
  FILE_LIMITS,
  FILE_PREVIEW_PREFIX,
  type SHARE_TARGETS,
} from '../../../../../contracts/body/bodyProtocol.ts'
import type { Permissions } from '../../../../agent/permissions/index.ts'
import type { FileEntry } from '../../items/outputFiles.ts'
import { refusal } from '../../refusal.ts'
import { allow } from '../gate.ts'
import type { OrgPolicyOf } from '../orgPolicy.ts'
import type { BodyRecord, BodyRegistry } from '../registry.ts'
import type { ItemsForBodies } from '../views/itemsForBodies.ts'
import { type FileContentNeeds, openFileContent } from './fileContent.ts'
import { manifestOf } from './manifest.ts'

export interface FileGatewayNeeds extends FileContentNeeds {
  permissions: Pick<Permissions, 'auditPermissionEvent'>
}

interface Parts {
  registry: Pick<BodyRegistry, 'get'>
  items: ItemsForBodies
  orgOf: OrgPolicyOf
  now(): number
}

interface Ticket {
  bodyId: string
  ownerUserId: string
  itemId: string
  fileId: string
  endsAt: number
}

export interface OpenedFile {
  name: string
  mime: string
  bytes: number
  stream: Readable
}

const TICKETS_MAX = 1000

/** The files that an item has brought, for a body that names the item and the file and never a path. */
export function createFileGateway(needs: FileGatewayNeeds, { registry, items, orgOf, now }: Parts) {
  /** They open a file once, for programs that can't send a token. A restart ends them. */
  const tickets = new Map<string, Ticket>()

  function requireFile({ ownerUserId, effective }: BodyRecord, itemId: string, fileId: string): FileEntry {
    // Where the organisation's `filesToPhone` is false, the ceiling counts as 'notify' instead of
    // the 'summary' that 'fetch' needs, and even a phone gets `capability_denied`.
    const permission = allow('fetch', effective, { org: orgOf(ownerUserId) })
    if (!permission.ok) throw refusal(permission.code)
    const row = items.find(ownerUserId, itemId)
    // An item that isn't closed, or that stands at revision 4 with files from revision 3, has no
    // manifest and ends in the same `not_found` as an unknown item or file.
    const file = row && manifestOf(row)?.files.find((file) => file.fileId === fileId)
    if (!file) throw refusal('not_found')
    return file
  }

  function audit(eventType: string, { bodyId }: BodyRecord, metadata: Record<string, string>): void {
    void needs.permissions.auditPermissionEvent({
      eventType: `touchpoints.${eventType}`,
      decision: 'allow',
      source: 'companion',
      metadata: { bodyId, ...metadata },
    })
  }

  async function open(body: BodyRecord, itemId: string, fileId: string): Promise<OpenedFile> {
    const file = requireFile(body, itemId, fileId)
    const stream = await openFileContent(needs, file)
    if (!stream) throw refusal('not_found')
    // Comes after the stream is open, so content that was withdrawn or no longer matches its hash
    // and size leaves no fetch in the audit.
    audit('file_fetched', body, { itemId, fileId })
    const { name, mime, bytes } = file
    return { name, mime, bytes, stream }
  }

  return {
    open,

    issueTicket(body: BodyRecord, itemId: string, fileId: string) {
      // Called for its refusals alone: a body that couldn't open the file gets no ticket for it
      // either.
      requireFile(body, itemId, fileId)
      // Redeeming removes just the ticket it was given, so those that ran out unused are cleared
      // here, before they count towards the limit. At the limit the new ticket is refused; no live
      // one is pushed out.
      for (const [name, { endsAt }] of tickets) if (endsAt <= now()) tickets.delete(name)
      if (tickets.size >= TICKETS_MAX) throw refusal('instance_busy')
      const ticket = `tkt_${randomBytes(24).toString('base64url')}`
      const { bodyId, ownerUserId } = body
      const endsAt = now() + FILE_LIMITS.ticketTtlSec * 1000
      tickets.set(ticket, { bodyId, ownerUserId, itemId, fileId, endsAt })
      audit('file_ticket_issued', body, { itemId, fileId })
      return { ticket, url: `${FILE_PREVIEW_PREFIX}${ticket}`, expiresAt: new Date(endsAt).toISOString() }
    },

    /** What may be done with a file is asked once more: much may have changed since the ticket was issued. */
    async redeem(name: string): Promise<OpenedFile> {
      const ticket = tickets.get(name)
      // Gone before any check and before the first await, so two requests with the same ticket
      // can't both open the file. An attempt that fails uses the ticket up too.
      tickets.delete(name)
      const body = ticket && ticket.endsAt > now() ? registry.get(ticket.bodyId) : null
      // A null body fails the state test as well, so unknown, expired, no longer active and
      // changed owner all give one answer.
      if (body?.state !== 'active' || body.ownerUserId !== ticket?.ownerUserId) throw refusal('not_found')
      return open(body, ticket.itemId, ticket.fileId)
    },

    /** The app tells what kind of place a file went to, and never to whom. */
    reportShared(
      body: BodyRecord,
      itemId: string,
      fileId: string,
      target: (typeof SHARE_TARGETS)[number],
    ): void {
      requireFile(body, itemId, fileId)
      audit('file_shared', body, { itemId, fileId, target })
    },
  }
}
