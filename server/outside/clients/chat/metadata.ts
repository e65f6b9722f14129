/*
 * Gathers what is kept about the caller: values on the authenticated client go before those the
 * body claims under metadata, and client_instance_id falls back as far as the key's id.
 */
import type { FastifyRequest } from 'fastify'
import { recordOf, textOf } from '../../../base/data/jsonValues.ts'

/** Who has asked, as it is kept with a task. */
export function getClientMetadata({ client, body, headers, id }: FastifyRequest) {
  const metadata = recordOf(recordOf(body).metadata)
  // First non-empty value wins, in the order of the names; otherwise null.
  const either = (...names: string[]) => names.map((name) => textOf(metadata[name])).find(Boolean) ?? null
  const clientId = client.clientId ?? either('client_id', 'clientId')
  const deviceId = client.deviceId ?? either('device_id', 'deviceId')
  return {
    client_id: clientId,
    device_id: deviceId,
    client_instance_id:
      either('client_instance_id', 'clientInstanceId') ?? clientId ?? deviceId ?? String(client.key.id),
    user_agent: headers['user-agent'] ?? null,
    request_id: id,
  }
}
