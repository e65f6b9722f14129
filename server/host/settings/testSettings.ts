/*
 * Builds the real settings on a fresh test environment and surrounds them with small hand-written
 * neighbours for identity, cloud, live and mail. The result hands back the environment, the
 * organisation row and the path of the document, so a test can alter what the settings read and
 * look at what they stored. File access here goes straight to disk and not through the settings.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { JsonRecord } from '../../base/data/jsonValues.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import type { OrgRow } from '../identity/organisations.ts'
import { createSettings, type SettingsNeeds } from './index.ts'

/** Settings on a new data folder, beside an organisation whose configuration a test can set. */
export function createTestSettings(variables: Variables = {}) {
  // A test's own variables come last and so win over the file store chosen here.
  const env = createTestEnvironment({ KAVRO_SECRET_STORE: 'file', ...variables })
  // The very object that getOrg hands out: a test that assigns to its fields changes what the next
  // lookup finds.
  const organisation: OrgRow = {
    org_id: 'org-1',
    name: 'Example Ltd',
    updated_at: '2026-01-01T00:00:00.000Z',
    ai_api_key: 'enciphered:organisation-key',
    ai_base_url: 'https://gateway.example/ai',
    ai_model: 'org-model',
    ai_auth_style: null,
    ai_model_policy: null,
    ai_quota: 5,
  }
  const needs: SettingsNeeds = {
    identity: { kavroDb: { getOrg: (orgId) => (orgId === organisation.org_id ? organisation : null) } },
    cloud: {
      // 'enciphered:organisation-key' becomes 'organisation-key'; null or text without the prefix
      // throws, as a key that can't be read would.
      decryptKavroSecret(text) {
        if (!text?.startsWith('enciphered:')) throw new Error(`cannot decipher ${text}`)
        return text.slice('enciphered:'.length)
      },
      requireLocalConfigMutable: async (request, reply) =>
        request.user.auth_mode === 'kavro-cloud' ? reply.code(423).send({ success: false }) : undefined,
    },
    live: {
      // Keeps three variables and turns missing ones into empty strings; the argument itself may
      // be left out.
      filterHostEnvForAgent: ({ PATH = '', ANTHROPIC_MODEL = '', CLAUDE_CODE_USE_BEDROCK = '' } = {}) => ({
        PATH,
        ANTHROPIC_MODEL,
        CLAUDE_CODE_USE_BEDROCK,
      }),
    },
    mail: {
      serializeEmailSettingsForClient: async () => ({ connectorCount: 1, meta: 'of the mailbox' }),
      saveEmailSettingsFromClient: async () => {
        throw new Error('请先在连接器中添加邮件连接')
      },
      getEffectiveEmailRuntimeForClient: async () => ({ source: 'connector' }),
      getEmailEnvFallbackSnapshot: () => ({ configured: true }),
      importEmailEnvSettings: async () => ({ connectorCount: 2 }),
    },
  }
  // Must stay the path that settingsDocument.ts builds, or tests would write a document that
  // nobody reads.
  const documentPath = join(env.paths.getSorvaneDir(), 'app-settings.json')
  return {
    env,
    organisation,
    needs,
    settings: createSettings(env, needs),
    documentPath,
    // Goes past the cache of the settings document, which may answer from an earlier read for up
    // to 2000 ms.
    writeDocument: (document: unknown) => writeFile(documentPath, JSON.stringify(document)),
    readDocument: async () => JSON.parse(await readFile(documentPath, 'utf8')) as JsonRecord,
  }
}
