/*
 * Gives the rest of the server one object for onboarding while putting off the import of the
 * service behind it. Most methods first await the shared loader and then pass their arguments on
 * unchanged, and the routes get the same loader. The starter task takes another path, straight
 * through the academy's classroom.
 */
import type { FastifyPluginAsync } from 'fastify'
import { atFirstUse } from '../../base/async/atFirstUse.ts'
import type { Environment } from '../../base/environment.ts'
import type { Classroom } from '../academy/index.ts'
import type { OnboardingService, OnboardingServiceNeeds } from './onboardingService.ts'
import { createOnboardingRoutes, type OnboardingRoutesNeeds } from './routes.ts'

export type OnboardingNeeds = OnboardingServiceNeeds & OnboardingRoutesNeeds

type RuntimeInstallManager = OnboardingService['runtimeInstallManager']

/** The way in: a folder, an AI service that answers, and a welcome. Each step can be left and taken up again. */
export interface Onboarding
  extends Pick<
    OnboardingService,
    | 'getOnboardingRuntimeCheck'
    | 'isCeremonyOwed'
    | 'loadOnboardingState'
    | 'resolveAiReadiness'
    | 'saveOnboardingPersonalization'
    | 'setOnboardingCeremonyStatus'
  > {
  /** Installs what office files take, one installation at a time. */
  runtimeInstallManager: {
    /**
     * Returns a promise even where the service's own method answers at once, because the service
     * may still have to be imported.
     */
    start(
      ...order: Parameters<RuntimeInstallManager['start']>
    ): Promise<ReturnType<RuntimeInstallManager['start']>>
    getStatus(installId?: string): Promise<ReturnType<RuntimeInstallManager['getStatus']>>
  }
  /** A task with which somebody can begin, ready to be sent; null when there is none. */
  describeStarterTask: Classroom['describeStarterTask']
  routes: FastifyPluginAsync
}

export function createOnboarding(env: Environment, needs: OnboardingNeeds): Onboarding {
  // The import sits inside the callback, and the imports above take only types from the service,
  // so its module isn't pulled in at startup.
  const load = atFirstUse(async () =>
    (await import('./onboardingService.ts')).createOnboardingService(env, needs),
  )
  // When a workspace departs, its folder is cleared from the stored users' state, even if this
  // means loading the service for the first time.
  env.departures.workspace.add(async ({ folder }) => (await load()).forgetWorkspace(folder))
  return {
    getOnboardingRuntimeCheck: async (user) => (await load()).getOnboardingRuntimeCheck(user),
    describeStarterTask: async () => (await needs.academy.loadClassroom()).describeStarterTask(),
    isCeremonyOwed: async (userKey) => (await load()).isCeremonyOwed(userKey),
    loadOnboardingState: async (userKey) => (await load()).loadOnboardingState(userKey),
    resolveAiReadiness: async (user) => (await load()).resolveAiReadiness(user),
    saveOnboardingPersonalization: async (said, user) =>
      (await load()).saveOnboardingPersonalization(said, user),
    setOnboardingCeremonyStatus: async (ceremony, user) =>
      (await load()).setOnboardingCeremonyStatus(ceremony, user),
    runtimeInstallManager: {
      start: async (order) => (await load()).runtimeInstallManager.start(order),
      getStatus: async (installId) => (await load()).runtimeInstallManager.getStatus(installId),
    },
    routes: createOnboardingRoutes(env, needs, load),
  }
}
