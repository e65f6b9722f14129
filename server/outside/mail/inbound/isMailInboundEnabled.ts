import type { Variables } from '../../../base/processes/processes.ts'

/** Mail is anybody's words to an agent: it is fetched only where the operator wants it. */
export const isMailInboundEnabled = ({ KAVRO_MAIL_INBOUND = '' }: Variables): boolean =>
  ['true', '1'].includes(KAVRO_MAIL_INBOUND.trim().toLowerCase())
