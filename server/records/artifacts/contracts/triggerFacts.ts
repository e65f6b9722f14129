/*
 * Decides whether a run may make artifacts of types that are gated. Facts are first derived from
 * the contracts of the run's skills and from the user's matched requests; later the authorization
 * check looks for a fact of the wanted type in the list that it is handed. The check reads no
 * contract or request itself, so whatever was not derived beforehand can't authorize anything.
 */
import { listOf, recordOf, textOf } from '../../../base/data/jsonValues.ts'
import type { ArtifactTypes } from '../types/registry.ts'
import type { SkillArtifactContract, StageEvidence } from './skillContract.ts'

/** One reason why a run may, or must, make an artifact of a type that is only made on request. */
export interface TriggerFact {
  artifactType: string
  source: 'skill_contract' | 'user_request'
  /**
   * Copied from the declaration for a skill contract, and true for a user request.
   */
  required: boolean
  skillName: string | null
  stage: string | null
  /**
   * Set for facts from a contract and left out of those from a user request, which have `quote`
   * instead.
   */
  stageEvidence?: StageEvidence[] | null
  /** The user's words that ask for it. */
  quote?: string | null
}

interface Authorization {
  /**
   * False goes together with `authorized: true` and no facts: a type without a gate needs no
   * reason.
   */
  gated: boolean
  authorized: boolean
  facts: readonly TriggerFact[]
  /** What the agent is told of a refusal. */
  message?: string
}

export interface TriggerFacts {
  /** From what the run's skills declare and its user has said. Fixed when a turn starts. */
  deriveArtifactTriggerFacts(projection: { actorType: string; artifact?: unknown }): TriggerFact[]
  checkArtifactTriggerAuthorization(artifactType: string, triggerFacts: readonly TriggerFact[]): Authorization
}

export function createTriggerFacts({
  getArtifactTypeModule,
  listArtifactTypeModules,
}: ArtifactTypes): TriggerFacts {
  return {
    deriveArtifactTriggerFacts({ actorType, artifact }) {
      // The assistant has no workspace in which such a thing could be shown.
      if (actorType === 'mivo') return []
      const { contracts, userIntentMatches, intent } = recordOf(artifact)
      // The intent's fast matches are read only when `userIntentMatches` is null or undefined. An
      // empty list there is an answer, and means no requests.
      const requests = listOf(userIntentMatches ?? recordOf(intent).fastMatches).map(recordOf)
      const declared = listOf(contracts) as readonly SkillArtifactContract[]
      // Types without a gate yield no facts, even when a skill declares them or the user asks for
      // them.
      const gated = listArtifactTypeModules().filter(({ trigger }) => trigger?.gated === true)
      // Facts are grouped by type in the registry's order, contracts before requests. A gated type
      // declared by two skills and requested once gives three facts.
      return gated.flatMap(({ artifactType }) => [
        ...declared.flatMap(({ skillName, types }) =>
          types
            .filter((type) => type.artifactType === artifactType)
            .map(
              ({ required, stage, stageEvidence }): TriggerFact => ({
                artifactType,
                source: 'skill_contract',
                required,
                skillName,
                stage,
                stageEvidence,
              }),
            ),
        ),
        ...requests
          .filter((request) => request.artifactType === artifactType)
          .map(
            ({ quote }): TriggerFact => ({
              artifactType,
              source: 'user_request',
              required: true,
              skillName: null,
              stage: null,
              quote: textOf(quote) || null,
            }),
          ),
      ])
    },

    checkArtifactTriggerAuthorization(artifactType, triggerFacts) {
      // A type that the registry doesn't know passes here as ungated too.
      if (getArtifactTypeModule(artifactType)?.trigger?.gated !== true) {
        return { gated: false, authorized: true, facts: [] }
      }
      // One fact of either source is enough, whether or not it is `required`. Facts of other types
      // don't count.
      const facts = triggerFacts.filter((fact) => fact.artifactType === artifactType)
      if (facts.length > 0) return { gated: true, authorized: true, facts }
      // The refusal lists what the run does carry, as in `some.type(user_request)`, so the agent
      // can tell a wrong type name from a run without any facts.
      const carried = triggerFacts.map((fact) => `${fact.artifactType}(${fact.source})`)
      const known =
        carried.length > 0
          ? `Trigger facts this run does carry: ${carried.join(', ')}. `
          : 'This run carries no trigger fact of any type. '
      const message = [
        `create_artifact: artifactType="${artifactType}" is trigger-gated. It may only be created when this run carries a trigger fact: an active skill contract declaring it, or an explicit user request matched when the run started. `,
        known,
        `This call is rejected — do not create it on your own judgement. Fulfil the user's actual request without it. If the user did ask for it, say so plainly and ask them to send the request again naming what they want verified (or the type name "${artifactType}"); the match is made on the message that starts a run, so a request made mid-run only takes effect on the next one.`,
      ].join('')
      // A refusal is returned and not thrown, so the caller has to look at `authorized`.
      return { gated: true, authorized: false, facts: [], message }
    },
  }
}
