/*
 * Assembles the options and companion data for one run of the agent from its request. Settings,
 * environment, workspace material, folder configuration and the rooms' words are loaded in
 * parallel; the tool surface, the turn's equipment and the prompt are then built one after
 * another, because each takes something from the step before. The resulting turnRef and session
 * bridges are shared by the hooks, the process spawner and the returned record, so all of them
 * refer to the same turn.
 */
import type { Environment } from '../../../base/environment.ts'
import { ensureWorkspaceStateStructure } from '../../../base/files/systemPaths.ts'
import { findAgentProgram } from '../../live/agentSdk.ts'
import type { RunRequest } from '../request/runRequest.ts'
import type { RunStage } from '../turn/runTelemetry.ts'
import type { BuildClaudeOptions, ClaudeRunOptions } from '../types.ts'
import { buildNativeOptions } from './nativeOptions.ts'
import type { OptionsNeeds, OptionsParts } from './parts.ts'
import {
  buildInteractionSettings,
  buildToolSettings,
  normalizeAdditionalDirectories,
  resolveRunMcpTimeoutEnv,
  watchdogLimits,
} from './policies.ts'
import { askRooms, buildRunPrompt, workspaceIdOf } from './prompt.ts'
import { buildAgentEnvironment, withModelOf } from './run/agentEnvironment.ts'
import { prepareFolderConfig } from './run/folderConfig.ts'
import { logRunOptions } from './run/logRunOptions.ts'
import { createPolicyCircumstances } from './run/policyCircumstances.ts'
import { resolveRunPlace } from './run/runPlace.ts'
import { createRunVision } from './run/runVision.ts'
import { equipTurn } from './run/turnEquipment.ts'
import { gatherWorkspaceMaterial } from './run/workspaceMaterial.ts'
import { buildMcpProjectionPlan } from './tools/mcpProjectionPlan.ts'
import { buildToolLists } from './tools/toolLists.ts'
import { resolveToolSurface, wordsOf } from './tools/toolSurface.ts'

export type { OptionsNeeds, OptionsParts }

/** Turns a request into everything that a turn of the agent needs before it starts. */
export function createOptions(
  env: Environment,
  needs: OptionsNeeds,
  parts: OptionsParts,
): { buildClaudeOptions: BuildClaudeOptions } {
  // Made once for all runs of this factory, while the circumstances themselves are offered anew
  // for each request below.
  const offerPolicyCircumstances = createPolicyCircumstances()
  // An empty variable counts as unset and falls back to the search. The path is settled here once,
  // so a later change of the variable doesn't reach runs of this factory.
  const agentProgram = env.variables.CLAUDE_CODE_PATH || findAgentProgram()

  async function buildClaudeOptions(request: RunRequest): Promise<ClaudeRunOptions> {
    // Telemetry is optional: without it a mark does nothing, and the build goes on the same way.
    const mark = (stage: RunStage) => request.__runtime30?.telemetry?.mark(stage)
    // A channel already set on the request wins; it is worked out only when there is none.
    const channel = request.__runtime30?.channel ?? parts.resolveRunChannel(request)
    const place = await resolveRunPlace(needs, request)
    const { workingDir } = place
    // Without a matched project this is undefined, and the last entry of the parallel loading
    // below is then just an empty value instead of a call.
    const { fullPath } = place.actor.matchedProject ?? {}
    // The user waits for all of it.
    const [settings, environment, material, folderConfig, saidByRooms] = await Promise.all([
      needs.settings.loadGlobalSettings(),
      buildAgentEnvironment(env, needs, request, place),
      gatherWorkspaceMaterial(env, needs, request, place),
      prepareFolderConfig(env, workingDir, needs.skills.readMountedSkillNamesSync(workingDir).unmounted),
      askRooms(env, needs, parts, request, place, channel),
      // Folders that people have made themselves have none yet.
      fullPath && ensureWorkspaceStateStructure(fullPath),
    ])
    const approval = needs.permissions.projectApprovalPolicyToClaude(request)
    // Has to wait for the parallel loading, since it joins the employee from the material with the
    // finished environment.
    const agent = withModelOf(material.employee, request, environment)
    const toolSettings = buildToolSettings(request, approval)
    const interactionSettings = buildInteractionSettings(request, env.variables)
    const policyMode = needs.permissions.resolveWorkspaceRuntimePolicyMode(request)
    // The common input of the later steps, which spread it and add what they need. Its objects are
    // passed by reference, not copied.
    const run = { request, channel, place, agent, material, toolSettings, interactionSettings }

    // Comes before the equipment, the prompt and the tool lists, which all take the surface. The
    // projection and snapshot are read from it only after the turn is equipped.
    const surface = await resolveToolSurface(needs, parts.persistRuntimeHints, run)
    mark('context_assembled')
    const equipment = await equipTurn(env, needs, parts, { ...run, surface })
    mark('mcp_build')

    // What follows is made of what is left of the projection.
    const { projection, snapshot } = surface
    const { connectorActivation } = material
    const mcpProjectionPlan = buildMcpProjectionPlan({
      projection,
      workspaceId: workspaceIdOf(request, place),
      actorScope: place.actor,
      capabilitySnapshotVersion: snapshot.version,
      activationVersion: connectorActivation.version ?? null,
    })
    mark('mcp_planned')
    // Needs the turnRef from the equipment, so it can't move above that step. It yields both the
    // text appended to the system prompt and the manifest returned with the run.
    const prompt = buildRunPrompt(needs, { ...run, surface, saidByRooms, turnRef: equipment.turnRef })
    const vision = createRunVision(env.variables, needs, request, agent)
    const { skills } = snapshot.capabilities
    const effort = needs.skills.resolveRunEffort({ requested: request.effort, skills })
    const { turnRef, sessionBridges, mounted } = equipment
    // Given as a function, so this method doesn't itself wait for the vision probe. The reader
    // that comes back goes to the tool hooks, and the policy mode it reports is the one in the
    // returned record.
    const readPolicyCircumstances = offerPolicyCircumstances(request, turnRef, async () => ({
      policyMode,
      spreadsheetMcpAvailable: mounted.names.includes('excel'),
      documentMcpAvailable: mounted.names.includes('document'),
      modelSupportsVision: (await vision.probeModelVision()).supportsVision,
      ocrServerNames: mounted.ocrCapable,
    }))
    const runtimeMcpTimeoutEnv = resolveRunMcpTimeoutEnv(interactionSettings, env.variables)
    const directories = [
      ...normalizeAdditionalDirectories(request.executionPolicy.fileAccess, workingDir),
      ...needs.live.runScratchDirAliases(agent.scratchDir),
    ]

    // The run is spread first, so a later key of the same name replaces its value. The set drops
    // folders named twice, keeping the first: file access folders come before the scratch aliases.
    const options = buildNativeOptions({
      ...run,
      folderConfig,
      ...buildToolLists(needs, parts, { ...run, surface, deniedTools: approval.disallowedTools }),
      isUntrusted: needs.permissions.isUntrustedExternalChannel(wordsOf(request)),
      flagSettings: needs.permissions.buildConfirmationGateFlagSettings(toolSettings),
      promptAppend: prompt.append,
      mcpServers: equipment.servers,
      agents: material.picked.agents,
      additionalDirectories: [...new Set(directories)],
      effort: effort.effort,
      agentProgram,
      callbacks: {
        hooks: parts.createToolHooks({ workingDir, turnRef, sessionBridges, readPolicyCircumstances }),
        spawnClaudeCodeProcess: parts.createSpawnHook({ request, workingDir, turnRef, runtimeMcpTimeoutEnv }),
      },
      // Binds this run's bridges and turnRef, so that the builder has to supply only the options
      // record.
      installBridgeShells: (given) => parts.installSessionBridgeShells(given, sessionBridges, turnRef),
    })

    const { livenessTimeoutMs, snapshotRunSafetyNet, snapshotRunPreTimeoutMs } = settings.agent.runtime
    // The ledger must be on turnRef by now: the exclamation mark silences the type checker and
    // checks nothing at run time. The vision functions are spread in beside the capability they
    // give at this moment, so callers can still probe later.
    const built: ClaudeRunOptions = {
      workingDir,
      options,
      toolSettings,
      interactionSettings,
      workspaceRuntimePolicyMode: policyMode,
      runtimeToolProjection: projection,
      projectionHash: mcpProjectionPlan.projectionHash,
      mcpProjectionPlan,
      modelVisionCapability: vision.resolveModelVisionNow(),
      ...vision,
      ocrCapableMcpServerNames: mounted.ocrCapable,
      resolvedAgentConfig: agent.resolved,
      sessionBridges,
      interactionBridge: sessionBridges.interaction,
      subagentPolicyBridge: sessionBridges.subagentPolicy,
      turnRef,
      runPermissionLedger: turnRef.runPermissionLedger!,
      ...watchdogLimits(livenessTimeoutMs, env.variables),
      snapshotSettings: { enabled: snapshotRunSafetyNet, preTimeoutMs: snapshotRunPreTimeoutMs },
      employeeContext: material.employee,
      employeeRequest: material.receipt,
      skillDeliveryContracts: equipment.skillDeliveryContracts,
      skillRefs: material.picked.skills.map(({ name, revision }) => ({ name, revision })),
      instructionsStamp: folderConfig.instructionsStamp,
      saidByRooms,
      contextManifest: prompt.manifest,
    }
    // Logs the finished record, so it has to stay after the last change to it.
    logRunOptions(env.log, built, { place, agent, mounted, effort })
    mark('options_built')
    return built
  }
  return { buildClaudeOptions }
}
