import type { Variables } from '../../base/processes.ts'

/** By which the cloud knows this installation. */
export interface InstanceCredentials {
  instanceId: string
  instanceToken: string
  /** From the server's environment, or from the enrolment at the first sign-in. */
  source: 'env' | 'enrolled'
}

interface Enrolment {
  instance_id: string
  instance_token: string
}

/** Null before the enrolment; fails when the stored token can't be deciphered. */
export function resolveInstanceCredentials(
  variables: Variables,
  readEnrolment: () => Enrolment | null,
  decipher: (text: string) => string,
): InstanceCredentials | null {
  const instanceId = variables.KAVRO_INSTANCE_ID?.trim()
  const instanceToken = variables.KAVRO_INSTANCE_TOKEN?.trim()
  if (instanceId && instanceToken) return { instanceId, instanceToken, source: 'env' }
  const enrolled = readEnrolment()
  if (!enrolled) return null
  return {
    instanceId: enrolled.instance_id,
    instanceToken: decipher(enrolled.instance_token),
    source: 'enrolled',
  }
}
