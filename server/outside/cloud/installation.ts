import type { Variables } from '../../base/processes/processes.ts'
import type { Handoff } from './cloudClient.ts'
import type { CloudSecrets } from './cloudSecrets.ts'
import type { CloudNeeds } from './index.ts'

/** By which the cloud knows this installation. */
export interface InstanceCredentials {
  instanceId: string
  instanceToken: string
  /** From the server's environment, or from the enrolment at the first sign-in. */
  source: 'env' | 'enrolled'
}

export type Installation = ReturnType<typeof createInstallation>

/** How the cloud knows this installation, and to whom it belongs. */
export function createInstallation(
  variables: Variables,
  needs: Pick<CloudNeeds, 'accounts' | 'identity'>,
  secrets: CloudSecrets,
) {
  const binding = () => needs.identity.kavroDb.getBinding()

  function describeBinding(): string {
    const { org_id, sub, local_epoch } = binding() ?? {}
    return JSON.stringify([org_id, sub, local_epoch])
  }

  /** Null before the enrolment; fails when the stored token can't be deciphered. */
  function resolveInstanceCredentials(): InstanceCredentials | null {
    const instanceId = variables.KAVRO_INSTANCE_ID?.trim()
    const instanceToken = variables.KAVRO_INSTANCE_TOKEN?.trim()
    if (instanceId && instanceToken) return { instanceId, instanceToken, source: 'env' }
    const enrolled = needs.identity.kavroDb.getInstanceCredentials()
    if (!enrolled) return null
    return {
      instanceId: enrolled.instance_id,
      instanceToken: secrets.decryptKavroSecret(enrolled.instance_token),
      source: 'enrolled',
    }
  }

  return {
    resolveInstanceCredentials,

    /** Whoever signs in next gets everything that others have left here, so it takes somebody at the computer. */
    isLeftBehind: (): boolean => !resolveInstanceCredentials() && needs.accounts.userDb.hasUsers(),

    /**
     * The cloud enrols the installation once, and may renew its token at every later exchange of a code. One that it had
     * lost sight of gets another id, and stays the same for everybody here.
     */
    keepInstance(
      { id, token, runtime_type }: NonNullable<Handoff['instance']>,
      { isSameInstallation = false } = {},
    ): void {
      const { kavroDb } = needs.identity
      kavroDb.saveInstanceCredentials({
        instanceId: id,
        encryptedToken: secrets.encryptKavroSecret(token),
        runtimeType: runtime_type ?? 'local',
      })
      if (isSameInstallation) kavroDb.renameInstance(id)
    },

    /** To this very person, whichever organisation they come for now: they may have changed it since. */
    belongsTo(sub: string): boolean {
      const { org_id, sub: owner } = binding() ?? {}
      return Boolean(org_id) && owner === sub
    },

    /** An installation belongs to one person, also when that person changes the organisation. */
    belongsToSomebodyElse(sub: string): boolean {
      const { org_id, sub: owner } = binding() ?? {}
      return Boolean(org_id && owner) && owner !== sub
    },

    /** Take it before the cloud is asked: its answer is of no use when somebody else was bound meanwhile. */
    rememberBinding(): () => boolean {
      const before = describeBinding()
      return function isSameBinding() {
        return describeBinding() === before
      }
    },
  }
}
