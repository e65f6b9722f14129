/*
 * Carries a user from an empty installation to the first conversation. It joins the stored
 * per-user state with workspace choice, capabilities, runtime installation, provider settings and
 * the academy. Status is worked out afresh from these on each request, while completion writes the
 * state, records an academy event and then applies the starter kit. Methods that act on a folder
 * first pass it through the workspace choice, and what is read or saved for a user goes by the key
 * from userKeyOf.
 */
import { textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, messageOf } from '../../base/errors.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import { isMultiUserMode } from '../../base/installation/multiUserMode.ts'
import type { Settings } from '../../host/settings/index.ts'
import type { Classroom } from '../academy/index.ts'
import { type NameSuggestion, suggestNames } from '../academy/preferredName.ts'
import { type AiReadinessNeeds, resolveAiReadiness } from './aiReadiness.ts'
import { type CapabilitiesNeeds, createCapabilities } from './capabilities.ts'
import {
  buildBootstrapFallback,
  buildChannelProvisionSteps,
  buildUnifiedFlowSteps,
  type ProvisionState,
  resolveCurrentStep,
} from './flowSteps.ts'
import {
  buildCeremonyPatch,
  createOnboardingStates,
  isCeremonyPending,
  type OnboardingState,
  type Personalization,
  userKeyOf,
} from './onboardingState.ts'
import {
  createInstallOnboardingRuntime,
  createRuntimeInstallManager,
  type RuntimeInstallNeeds,
} from './runtimeInstall.ts'
import { applyOnboardingStarterKit, DEFAULT_KIT, type StarterKitNeeds } from './starterKit.ts'
import { createWorkspaceChoice, type WorkspaceChoiceNeeds } from './workspaceChoice.ts'

/**
 * An intersection of what the helpers ask for, so the one needs object can be handed to each of
 * them whole.
 */
export type OnboardingServiceNeeds = AiReadinessNeeds &
  CapabilitiesNeeds &
  RuntimeInstallNeeds &
  StarterKitNeeds &
  WorkspaceChoiceNeeds & {
    academy: {
      loadClassroom(): Promise<Pick<Classroom, 'describeStarterTask' | 'loadState' | 'recordAcademyEvent'>>
    }
    cloud: {
      /** What the organisation brings to this machine just now; null when there is nothing to tell. */
      getProvisionState(userKey: string, orgId: string): ProvisionState | null
    }
    settings: Pick<
      Settings,
      'getSupportedOnboardingProviderConfig' | 'saveOnboardingProviderConfig' | 'testProviderConnection'
    >
  }

/**
 * Inferred from the returned object: renaming or retyping a method there changes this type, and
 * with it the Onboarding interface that picks from it.
 */
export type OnboardingService = ReturnType<typeof createOnboardingService>

const UNSUPPORTED = '初始化流程仅支持 Kavro Cloud、智谱 GLM、火山引擎、MiniMax 或 DeepSeek'
/**
 * Builds the error without throwing it, so the throw stays visible at the call and TypeScript
 * narrows the values checked before it.
 */
const refusal = (code: string, message: string, details: Record<string, unknown> = {}) =>
  new AppError(code, message, { statusCode: 400, details })

/** The way in, from an empty installation to the first conversation. */
export function createOnboardingService(env: Environment, needs: OnboardingServiceNeeds) {
  const { log, paths, variables } = env
  // The same states object goes to the workspace choice, so both read and write one state file
  // through the same functions.
  const states = createOnboardingStates(env)
  const choice = createWorkspaceChoice(env, needs, states)
  const capabilities = createCapabilities(env, needs)
  const installOnboardingRuntime = createInstallOnboardingRuntime(needs, capabilities)
  const recordAcademyEvent = async (event: Record<string, unknown>) =>
    (await needs.academy.loadClassroom()).recordAcademyEvent(event)

  // Puts the runtime's environment and managed flag next to the workspace selection, which itself
  // depends on managed. The snapshot therefore has to be taken first.
  async function findPlace(state: OnboardingState) {
    const { environment, managed } = needs.live.getRuntimeEnvironmentSnapshot()
    return { environment, managed, ...(await choice.resolveOnboardingWorkspaceSelection(state, managed)) }
  }

  const readAcademy = async () => {
    const classroom = await needs.academy.loadClassroom()
    // An academy state that can't be read becomes null, which counts as no welcome owed. A failure
    // to load the classroom itself still reaches the caller.
    return classroom.loadState().catch(() => null)
  }

  async function readWelcome(state: OnboardingState, user: RequestUser) {
    const academy = await readAcademy()
    // Kept once for the installation: with several people it could be anybody's.
    const preferredName = isMultiUserMode(variables) ? '' : (academy?.profile.preferredName ?? '')
    // Names are suggested only while no preferred name is known. In multi-user mode the name above
    // is forced to an empty string, so there the suggestion is made for everyone.
    const nameSuggestion: NameSuggestion | null = preferredName
      ? null
      : suggestNames(user.display_name, user.username)
    // Uses the same test as isCeremonyOwed, so the page and other callers agree. Completed with
    // ceremony 'pending' and triage not 'done' gives true; a null academy or null ceremony gives
    // false.
    return {
      ceremonyPending: isWelcomeOwed(state, academy),
      ceremonyReentry: state.ceremony?.reentry === true,
      ceremonyPreferredName: preferredName,
      nameSuggestion,
    }
  }

  // Only collects and never saves an onboarding patch itself. State and place come first because
  // the later reads need them.
  async function getOnboardingStatus(user: RequestUser) {
    const state = await states.loadOnboardingState(userKeyOf(user))
    const { environment, managed, workspacePath, workspaceSelected } = await findPlace(state)
    const place = { managed, workspacePath }
    // None of these five needs another's result, so they run together. If one rejects, the whole
    // status fails; only an unreadable academy state is softened beforehand, in readAcademy.
    const [provider, runtime, systemCapabilities, workspaceCapabilities, welcome] = await Promise.all([
      resolveAiReadiness(needs, user),
      capabilities.resolveRuntimeSummary(place),
      capabilities.resolveSystemCapabilitiesSummary(place),
      capabilities.resolveCapabilitiesSummary(place),
      readWelcome(state, user),
    ])
    const flow = { managed, workspaceSelected, completed: state.completed }
    // Provisioning is looked up only for a cloud account that belongs to an organisation. For
    // others null goes on to buildChannelProvisionSteps.
    const provision =
      user.auth_mode === 'kavro-cloud' && user.kavro_org_id
        ? needs.cloud.getProvisionState(userKeyOf(user), user.kavro_org_id)
        : null
    return {
      environment,
      managed,
      completed: state.completed,
      currentStep: resolveCurrentStep(flow),
      steps: buildUnifiedFlowSteps(flow),
      provisionSteps: buildChannelProvisionSteps(provision),
      workspace: { selected: workspaceSelected, path: workspacePath },
      provider,
      runtime,
      systemCapabilities,
      capabilities: workspaceCapabilities,
      bootstrap: buildBootstrapFallback({
        ...flow,
        runtimeReady: runtime.ready,
        capabilitiesReady: systemCapabilities.ready || workspaceCapabilities.ready,
      }),
      personalization: summarizePersonalization(state),
      starterKit: summarizeStarterKit(state),
      ...welcome,
    }
  }

  return {
    setOnboardingWorkspace: choice.setOnboardingWorkspace,
    getOnboardingStatus,
    loadOnboardingState: states.loadOnboardingState,
    forgetWorkspace: states.forgetWorkspace,

    async setOnboardingCeremonyStatus(
      { status = 'done', reentry }: { status?: string; reentry?: unknown },
      user: { id: unknown },
    ) {
      // Builds the patch before touching the file, so an unknown status throws and leaves the
      // stored ceremony alone. Leaving out status means 'done', and only a reentry of exactly true
      // is kept.
      const patch = { ceremony: buildCeremonyPatch(status, { reentry }) }
      const { ceremony } = await states.saveOnboardingState(patch, userKeyOf(user))
      return { ceremony }
    },

    /** What users tell of themselves once they are in. What isn't said stays as it is, and they stay in. */
    async saveOnboardingPersonalization(
      { defer = false, ...said }: PersonalizationInput,
      user: { id: unknown },
    ) {
      const texts = Object.entries(said).map(([name, text]) => [name, textOf(text)] as const)
      // Empty answers are dropped here so that they can't overwrite stored ones. With role
      // 'teacher' and primaryGoal '' only role remains in told, and the earlier goal survives the
      // merge below.
      const told = Object.fromEntries(texts.filter(([, text]) => text !== ''))
      // The patch is a function because personalization is replaced as a whole on saving: it must
      // be merged with what is stored at that moment. Deferring gives completed false and
      // personalizationDeferred true, and the user's own top-level completed isn't touched.
      const state = await states.saveOnboardingState(
        ({ personalization }) => ({
          personalization: { ...personalization, ...told, completed: !defer },
          personalizationDeferred: defer,
        }),
        userKeyOf(user),
      )
      return summarizePersonalization(state)
    },

    /** Whether the user still has to be welcomed: until then nobody else takes the word. */
    isCeremonyOwed: async (userKey: string) =>
      isWelcomeOwed(await states.loadOnboardingState(userKey), await readAcademy()),
    resolveAiReadiness: (user: RequestUser) => resolveAiReadiness(needs, user),
    runtimeInstallManager: createRuntimeInstallManager(env, installOnboardingRuntime, recordAcademyEvent),

    // A lighter reading than the full status: it resolves the runtime summary alone, and hands on
    // selectedWorkspacePath rather than workspacePath.
    async getOnboardingRuntimeCheck(user: { id: unknown }) {
      const state = await states.loadOnboardingState(userKeyOf(user))
      const { environment, managed, workspaceSelected, selectedWorkspacePath } = await findPlace(state)
      const place = { managed, workspacePath: selectedWorkspacePath }
      const summary = await capabilities.resolveRuntimeSummary(place)
      return { environment, managed, workspaceSelected, ...summary }
    },

    async installRuntime(
      order: { targets?: string[] | undefined; force?: boolean | undefined; workspacePath: string },
      user: RequestUser,
    ) {
      // The folder that requireFolder returns replaces the path from the request, so the spread of
      // order has to come before workspacePath.
      const { folder } = await choice.requireFolder(order.workspacePath, user)
      return installOnboardingRuntime({ ...order, workspacePath: folder })
    },

    async enableOnboardingCapabilities(
      chosen: { capabilities?: string[] | undefined; workspacePath: string },
      user: RequestUser,
    ) {
      const { folder } = await choice.requireFolder(chosen.workspacePath, user)
      return capabilities.enableOnboardingCapabilities(chosen.capabilities, folder)
    },

    // Tries a connection without saving anything. The address is the first non-empty one of
    // baseURL, baseUrl and the preset's own, and the way of authentication comes from the preset,
    // not from the request.
    async testOnboardingProvider(input: ProviderInput) {
      const preset = needs.settings.getSupportedOnboardingProviderConfig(input.providerType)
      if (!preset) throw refusal('PROVIDER_UNSUPPORTED', UNSUPPORTED)
      const baseUrl = input.baseURL || input.baseUrl || preset.baseUrl
      const token = input.apiKey || input.token
      return needs.settings.testProviderConnection({ baseUrl, token, authType: preset.authType })
    },

    async saveOnboardingProvider(input: ProviderInput) {
      const preset = needs.settings.getSupportedOnboardingProviderConfig(input.providerType)
      if (!preset) throw refusal('PROVIDER_UNSUPPORTED', UNSUPPORTED)
      // A key of nothing but spaces counts as missing. Here token is no substitute for apiKey.
      if (!input.apiKey?.trim()) throw refusal('PROVIDER_AUTH_FAILED', 'API Key 不能为空')
      const baseUrl = input.baseURL || input.baseUrl || preset.baseUrl
      // The address is worked out only for this check. What goes to the settings is a copy of the
      // input as it came, including fields that ProviderInput doesn't name.
      if (!baseUrl.trim()) throw refusal('PROVIDER_TEST_FAILED', '服务地址不能为空')
      return needs.settings.saveOnboardingProviderConfig({ ...input })
    },

    async completeOnboarding(
      given: {
        dismissedByUser: boolean
        skipCapabilities: boolean
        deferPersonalization: boolean
        workspacePath: string
      },
      user: RequestUser,
    ) {
      const { dismissedByUser, skipCapabilities: capabilitiesSkipped } = given
      const { folder, isWorkspace } = await choice.requireFolder(given.workspacePath, user)
      // Somebody who dismisses onboarding needs no status, so the summaries aren't gathered. The
      // null that stands for this case steers several choices below.
      const status = dismissedByUser ? null : await getOnboardingStatus(user)
      // Refuses only when all four hold: not dismissed, not managed, nothing selected, and no path
      // given. A path of spaces counts as none, while a managed runtime gets through without a
      // choice.
      if (status && !status.managed && !status.workspace.selected && given.workspacePath.trim() === '') {
        throw refusal('ONBOARDING_INCOMPLETE', '请先选择一个工作空间。', { retryable: false })
      }
      const completedAt = new Date().toISOString()
      // With a null status the comparison is undefined === false, so a dismissal is stored with
      // providerSkipped false. It becomes true only when the status says that no provider is
      // configured.
      const providerSkipped = status?.provider.configured === false
      // Saved before the kit is applied, because the kit needs the personalization and the
      // previous result from the state returned here. On dismissal the spread of null adds
      // nothing, so the stored enabledCapabilities stay. The ceremony becomes 'pending' or, when
      // dismissed, 'skipped', which is what isCeremonyPending later looks at.
      const state = await states.saveOnboardingState(
        {
          completed: true,
          completedAt,
          dismissedByUser,
          providerSkipped,
          capabilitiesSkipped,
          personalizationDeferred: given.deferPersonalization || dismissedByUser,
          workspacePath: folder,
          ...(status && { enabledCapabilities: status.capabilities.enabled }),
          ceremony: buildCeremonyPatch(dismissedByUser ? 'skipped' : 'pending'),
        },
        userKeyOf(user),
      )
      const reason = dismissedByUser ? 'dismissed' : 'ai_not_ready'
      // Dismissal takes precedence in the reason: dismissed gives 'dismissed', a missing provider
      // alone gives 'ai_not_ready'. Skipped capabilities don't keep the act from counting as
      // completed.
      await recordAcademyEvent(
        dismissedByUser || providerSkipped
          ? { name: 'voyage_act_skipped', act: 'prepare', reason }
          : { name: 'voyage_act_completed', act: 'prepare' },
      )
      const starterKit = await applyOnboardingStarterKit(needs, {
        folder,
        isWorkspace,
        manifestDir: paths.getSystemOnboardingDir(),
        personalization: state.personalization,
        previous: state.starterKit,
      }).catch((error) => {
        // People can begin without it.
        log.warn('[Onboarding] The starter kit is left out:', messageOf(error))
        // Makes a result of the same shape as a real one, so a failed kit is still stored and
        // returned. A blank kit name falls back to the default.
        const kitId = state.personalization.starterKit?.trim() || DEFAULT_KIT
        const facts = { applied: false, skipped: true, kitId, targetPath: folder }
        return { ...facts, generatedFiles: [], createdTaskIds: [] }
      })
      // A second, narrow patch: saving merges it over the state stored by then, so the completion
      // written above stays. It runs for a failed kit as well.
      await states.saveOnboardingState({ starterKit }, userKeyOf(user))
      const facts = { capabilitiesSkipped, workspacePath: folder, dismissedByUser }
      return { completed: true, completedAt, ...facts, starterKit }
    },
  }
}

/**
 * Leaves out completed, since callers may not set it directly; it follows from defer.
 */
type PersonalizationInput = { defer?: boolean } & {
  [Field in Exclude<keyof Personalization, 'completed'>]?: string | undefined
}

/**
 * Both spellings of the address are accepted, and baseURL wins when both are filled. The index
 * signature lets provider-specific fields through to the settings.
 */
export interface ProviderInput {
  [other: string]: unknown
  providerType: string
  apiKey?: string | undefined
  token?: string | undefined
  baseURL?: string | undefined
  baseUrl?: string | undefined
}

/** Whoever has chosen how to begin has been welcomed, and so has everybody of whom it can't be told. */
const isWelcomeOwed = (state: OnboardingState, academy: { triage: { status: string } } | null) =>
  isCeremonyPending(state) && academy !== null && academy.triage.status !== 'done'

/**
 * Fills gaps for display without writing them back. For startMode and starterKit an empty string
 * also gives way to the default, because || is used there; role and primaryGoal may stay empty.
 */
function summarizePersonalization({ personalization, personalizationDeferred }: OnboardingState) {
  const { completed = false, role = '', primaryGoal = '', startMode, starterKit } = personalization
  return {
    configured: completed,
    deferred: personalizationDeferred,
    role,
    primaryGoal,
    startMode: startMode || 'chat',
    starterKit: starterKit || DEFAULT_KIT,
  }
}

/**
 * A null kit is read as an empty object, so somebody without one gets applied false, skipped false
 * and empty lists instead of null.
 */
function summarizeStarterKit({ starterKit }: OnboardingState) {
  const { applied = false, skipped = false, kitId = '', targetPath = '' } = starterKit ?? {}
  const { appliedAt = null, generatedFiles = [], createdTaskIds = [] } = starterKit ?? {}
  return { applied, skipped, kitId, targetPath, appliedAt, generatedFiles, createdTaskIds }
}
