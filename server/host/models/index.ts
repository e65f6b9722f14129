/*
 * Puts together the one object through which the server makes short model calls. Factories
 * contribute their methods, and createModels spreads them into a single Models. The memory of
 * gateway models is built first, because one-shot messages, light chats and model choice take it
 * as an argument: a name remembered through the result is there when a light chat needs a model to
 * fall back on.
 */
import type { Environment } from '../../base/environment.ts'
import type { Routines } from '../../office/routines/index.ts'
import type { Settings } from '../settings/index.ts'
import { createGatewayModels, type GatewayModels } from './gatewayModels.ts'
import { createLightChat, type LightChat } from './lightChatStream.ts'
import { type ModelChoice, type ModelQuestion, resolveOneShotModel } from './modelChoice.ts'
import { defineOneShotGenerator, type GeneratorSpec, type OneShotGenerator } from './oneShotGenerator.ts'
import { createOneShotMessages, type OneShotMessages } from './oneShotMessages.ts'
import { createProviderAddress, type ProviderAddress } from './providerAddress.ts'
import { createVisionProbe, type VisionProbe } from './visionProbe.ts'

export type { CallUser } from './callEnvironment.ts'
export type { LightChat, LightChatResult } from './lightChatStream.ts'
export type { GeneratorSpec, OneShotGenerator } from './oneShotGenerator.ts'
export type { OneShotRequest, OneShotResult } from './oneShotMessages.ts'

export interface ModelsNeeds {
  /** Whether the organisation has dismissed somebody, whose calls would still go with its key. */
  cloud: { isMemberRefused(userId: number): Promise<boolean> }
  settings: Pick<Settings, 'resolveAiConfig'>
  routines: Pick<Routines, 'resolveRoutineRunUser'>
}

/** Short calls to a person's model without the agent: they answer in a second, and a failure is a result. */
export interface Models extends OneShotMessages, LightChat, VisionProbe, GatewayModels, ProviderAddress {
  resolveOneShotModel(question: ModelQuestion): ModelChoice
  defineOneShotGenerator<Input, Value, Context = undefined>(
    spec: GeneratorSpec<Input, Value, Context>,
  ): OneShotGenerator<Input, Value>
}

export function createModels(env: Environment, needs: ModelsNeeds): Models {
  const gateways = createGatewayModels(env)
  // Works apart from its object because the method reads its table from the closure, not from
  // "this".
  const { recallGatewayModel } = gateways
  const oneShot = createOneShotMessages(env, needs, gateways)
  // Generators and the vision probe get this same oneShot instance, not one of their own.
  const generatorHost = { ...oneShot, variables: env.variables, log: env.log }
  return {
    ...gateways,
    ...oneShot,
    ...createLightChat(env, needs, gateways),
    ...createVisionProbe(env, generatorHost),
    ...createProviderAddress(env.log),
    // Binds the shared gateway memory, so a caller passes the question alone.
    resolveOneShotModel: (question) => resolveOneShotModel(question, recallGatewayModel),
    defineOneShotGenerator: (spec) => defineOneShotGenerator(spec, generatorHost),
  }
}
