/*
 * Builds the JSON Schema for playbook manifests and hands it to the shared exporter with a path
 * beside this module, for importers and for direct runs alike.
 */
import { fileURLToPath } from 'node:url'
import { exportSchema, runSchemaExport } from '../../../base/data/exportSchema.ts'
import { buildPlaybookManifestJsonSchema } from './manifest.ts'

const FILE = fileURLToPath(new URL('playbook-manifest.schema.json', import.meta.url))

/** For the cloud, which checks with it what it publishes. */
export const exportPlaybookManifest = ({ check = false } = {}): Promise<boolean> =>
  exportSchema(buildPlaybookManifestJsonSchema(), { check, file: FILE })

if (import.meta.main) await runSchemaExport(exportPlaybookManifest)
