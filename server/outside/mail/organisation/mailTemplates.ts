/*
 * Turns an organisation's mailbox template into an email instance, or updates the one that already
 * has its installation id. The template first becomes a config, in which a personal mailbox gets
 * its expected address from the template or else from the bound login. A missing instance is then
 * created, and in both cases an update adds the metadata.
 */
import { recordOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Connectors } from '../../connectors/index.ts'

export interface MailTemplatesNeeds {
  connectors: Pick<Connectors, 'createEmailInstance' | 'listInstances' | 'updateEmailInstance'>
  identity: Pick<Identity, 'resolveBoundIdentity' | 'stampProvenance'>
}

/** What the organisation says about a mailbox that its people are to connect. */
export interface MailTemplate {
  key: string
  name: string
  version: string | null
  entry: Record<string, unknown>
}

const ACTOR = { source: 'kavro-cloud' }

/** Makes a mailbox from the organisation's template. To their own one only people themselves give a password. */
export function createProvisionMailTemplate({ connectors, identity }: MailTemplatesNeeds) {
  function configOf({ key, version, entry }: MailTemplate): Record<string, unknown> {
    const given = recordOf(entry.config ?? entry.definition)
    // Without a kind it counts as personal. Key and version come last, so the template's config
    // can't replace them.
    const config = { kind: 'personal', ...given, templateKey: key, templateVersion: version }
    if (config.kind !== 'personal') return config
    const login = textOf(identity.resolveBoundIdentity()?.username)
    const isLogin = given.ownership === 'login_email' && !given.blockedReason && login.includes('@')
    const expectedAddress = textOf(given.expectedAddress) || (isLogin ? login : '')
    // Where it isn't settled, people say which address is theirs.
    const address = expectedAddress ? { address: expectedAddress } : {}
    // An address in the template's config is dropped; only the expected one may take its place. If
    // there is none, the undefined key is filtered out by `definedOf`, while `expectedAddress`
    // stays as an empty string.
    return { ...config, address: undefined, ...address, expectedAddress }
  }

  return async function provisionMailTemplate(
    template: MailTemplate,
    { owner, installationId }: { owner: { orgId: string; sub: string }; installationId: string },
  ): Promise<void> {
    const { key, name, entry } = template
    const config = configOf(template)
    const present = (await connectors.listInstances()).find((each) => each.installationId === installationId)
    // Somebody else may have had it before.
    const anew = present?.quarantined ? { address: '', displayName: '' } : {}
    const password = config.kind === 'personal' ? '' : textOf(recordOf(entry.secrets).password)
    // The config wins over the emptied fields, so a quarantined mailbox keeps a blank address only
    // if the config has none. An empty password adds no key at all.
    const input = { name, config: { ...anew, ...definedOf(config) }, ...(password && { password }) }
    const policyVersion = 'kavro-cloud-v1'
    const id =
      present?.id ??
      (await connectors.createEmailInstance({ ...input, installationId, policyVersion }, ACTOR)).id
    const provenance = identity.stampProvenance({ ...owner, sourceKey: key, materializedBy: 'provisioning' })
    const metadata = { source: 'kavro-cloud', kavroPresetId: key, provenance }
    const rights = { allowCloudManaged: true, revive: true }
    // A new instance already has its input from the creation and gets only the metadata here.
    await connectors.updateEmailInstance(id, { ...(present && input), metadata }, ACTOR, rights)
  }
}

const definedOf = (fields: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))
