/*
 * Derives two groups of a snapshot from the databases already found: the artifact family that
 * comes with them, and the state of the mail and database tools. Connectors must therefore be
 * described first, by databaseConnectors.ts. Mail doesn't depend on them; its state comes from an
 * availability gate that is read at each call. Tool and type lists are handed out as copies.
 */
import type { MAIL_SEND_AVAILABILITY_GATE } from '../../intents/availabilityGates.ts'
import { listSystemTools } from '../registry/systemToolRegistry.ts'
import {
  DATABASE_READ_TOOLS,
  DATABASE_WRITE_TOOLS,
  type DatabaseConnectorCapability,
} from './databaseConnectors.ts'

/**
 * The type-only import ties this string to the type of the gate constant without loading that
 * module at run time.
 */
const MAIL_GATE: typeof MAIL_SEND_AVAILABILITY_GATE = 'mail.send'

const MAIL_TOOLS = listSystemTools({ server: 'mail' }).map((tool) => tool.name)

export interface ArtifactCapability {
  id: string
  type: 'artifact-family'
  name: string
  displayName: string
  artifactTypes: string[]
  source: string
  renderer: string
  description: string
}

export interface SystemToolCapability {
  id: string
  name: string
  displayName: string
  runtime: 'sdk-mcp'
  status: 'available' | 'disabled'
  /**
   * Set on the mail entry only, just as connectorCount is set on the database entry only.
   */
  exposure?: 'intent'
  tools: string[]
  connectorCount?: number
}

export interface SystemToolNeeds {
  intents: { readIntentAvailabilityGate(name: string): boolean | null }
}

/** The artifacts that come with databases. */
export function artifactsOf([connector]: readonly DatabaseConnectorCapability[]): ArtifactCapability[] {
  // The first connector stands for all, because findDatabaseConnectors gives each of them the same
  // artifact types. Two databases therefore still yield one family.
  if (!connector) return []
  return [
    {
      id: 'artifact-family:database',
      type: 'artifact-family',
      name: 'database-artifacts',
      displayName: 'Database Artifacts',
      artifactTypes: [...connector.artifactTypes],
      source: 'connector:database',
      renderer: 'database',
      description:
        'Use standard database artifacts for schema maps, table results, query workbooks, and mutation reports.',
    },
  ]
}

/** The system's own tools whose use depends on what somebody has connected. */
export function systemToolsOf(
  needs: SystemToolNeeds,
  connectors: readonly DatabaseConnectorCapability[],
): SystemToolCapability[] {
  const canSendMail = needs.intents.readIntentAvailabilityGate(MAIL_GATE)
  const bound = connectors.length > 0
  // One writable connector is enough to list the write tools. With one writable and one read-only
  // database they appear here, though the read-only one has none in its own entry.
  const writable = connectors.some((connector) => connector.tools.write.length > 0)
  return [
    {
      id: 'system-tool:mail',
      name: 'mail',
      displayName: 'Mail',
      runtime: 'sdk-mcp',
      // Nobody has to have registered the gate: only its no counts.
      status: canSendMail === false ? 'disabled' : 'available',
      exposure: 'intent',
      tools: [...MAIL_TOOLS],
    },
    {
      id: 'system-tool:database',
      name: 'database',
      displayName: 'Database Tools',
      runtime: 'sdk-mcp',
      status: bound ? 'available' : 'disabled',
      tools: bound ? [...DATABASE_READ_TOOLS, ...(writable ? DATABASE_WRITE_TOOLS : [])] : [],
      connectorCount: connectors.length,
    },
  ]
}
