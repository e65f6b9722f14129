import type { Log } from '../../../base/log.ts'
import type { DefinitionNeeds, GroupMatches } from '../intentDefinition.ts'
import type { CapabilitySnapshot, RunRequest } from '../runRequest.ts'
import {
  collectInputFiles,
  getExplicitTaskIntentValue,
  type InputFiles,
  normalizeTaskText,
  rawTaskText,
} from './intentInputs.ts'

/** The material of one run, read once for all intents. */
interface RunMaterial {
  run: RunRequest
  text: string
  lowerText: string
  rawText: string
  explicitRaw: string | null
  channelName: string | null
  /** The words come from somebody outside. */
  untrusted: boolean
  actorType: string | null
  snapshot: CapabilitySnapshot | null
  files(): InputFiles
}

/** What a step of the ladder sees: the material, and what other intents made of it. */
export interface ResolveContext extends RunMaterial {
  log: Pick<Log, 'warn'>
  needs: DefinitionNeeds
  groupMatches: GroupMatches
  viewOf(key: string): unknown
}

/** Decides whether a run comes from outside and over which channel. */
export interface ChannelTrust {
  isUntrustedExternalChannel(run: RunRequest): boolean
  getUntrustedChannelName(run: RunRequest): string | null
}

export function readRunMaterial(run: RunRequest, trust: ChannelTrust): RunMaterial {
  const text = normalizeTaskText(run)
  let files: InputFiles | undefined
  return {
    run,
    text,
    lowerText: text.toLowerCase(),
    rawText: rawTaskText(run),
    explicitRaw: getExplicitTaskIntentValue(run),
    channelName: trust.getUntrustedChannelName(run),
    untrusted: trust.isUntrustedExternalChannel(run),
    actorType: run.actorType ?? null,
    snapshot: run.workspaceCapabilitySnapshot ?? run.workspaceCapabilityContext?.snapshot ?? null,
    files: () => {
      files ??= collectInputFiles(run)
      return files
    },
  }
}
