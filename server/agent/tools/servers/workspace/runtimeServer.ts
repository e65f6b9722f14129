/*
 * Declares the tools by which an agent reads how its run is set up and asks for the office
 * runtime. The reading tools pass the context of the present turn to needs.tools and answer what
 * comes back. A request to install asks first whether the computer is managed, then whether the
 * runtime is ready, and only then turns to the install manager; the agent can poll the status tool
 * afterwards. No progress is kept here, as the manager knows it.
 */
import { z } from 'zod'
import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { Live } from '../../../live/index.ts'
import type { MakeTools } from '../../../runs/index.ts'
import type { RuntimeState } from '../../runtimeState.ts'
import { createDeclareTool, createToolCallLog } from '../frame/toolCallLog.ts'

/** What can be installed: what working on Excel and Word files takes. */
type RuntimeComponent = 'office'

export interface RuntimeServerNeeds {
  tools: RuntimeState
  live: Pick<Live, 'getRuntimeEnvironmentSnapshot'>
  onboarding: {
    /** Whether everything is there already. May fail. */
    getOnboardingRuntimeCheck(user: { id: string }): Promise<{ ready: boolean }>
    runtimeInstallManager: {
      /** Answers at once; while an installation runs, nothing new is started. */
      start(install: {
        component: RuntimeComponent
        workspacePath: string
      }): StartedInstall | Promise<StartedInstall>
      /** Of the given installation, or of the one now. */
      getStatus(installId?: string): object | Promise<object>
    }
  }
}

/**
 * running means that an installation was under way before this call; the status tool takes the
 * installId to ask for it.
 */
interface StartedInstall {
  status: 'started' | 'running'
  installId: string
}

const SERVER = 'runtime'

/**
 * Both the install and the status tool answer this on a managed computer; install adds the
 * component to a copy, so the constant stays as it is.
 */
const MANAGED_READY_RESULT = {
  status: 'managed_ready',
  message: '当前为平台托管环境，运行时已由平台就绪，无需安装。',
}

/** Lets an agent see how it runs, and have the programs installed that its task takes. */
export function createRuntimeServer(log: Log, needs: RuntimeServerNeeds): MakeTools {
  return (run) => {
    const { workspacePath } = run.scope
    const { userId } = run.actor
    // Filled anew at every turn, so that it is read at every call.
    const contextOfTurn = () => ({ ...run.turnRef.runtimeGatewayContext, workspacePath })

    const declare = createDeclareTool(SERVER, createToolCallLog(log, SERVER, run), {
      // An input that a tool does not have is logged as null, so the lines of all these tools show
      // the same fields.
      input: ({ serverId = null, includeHiddenToolPacks = null }) => ({ serverId, includeHiddenToolPacks }),
      end: ({ data }) => ({ resultSize: countServers(data) }),
    })

    return [
      declare(
        'describe_runtime_state',
        'Get a bounded read-only summary of this run runtime projection, mounted MCP servers, policy mode, and next-run hints. Use this instead of reading raw .system, .claude, or .mivo state.',
        { includeHiddenToolPacks: z.boolean().exactOptional() },
        (input) => needs.tools.describeRuntimeState(contextOfTurn(), input),
      ),
      declare(
        'show_agent_config_summary',
        'Get a redacted Agent Runtime configuration summary including provider source, permission mode, runtime environment, and tool projection. This never returns secrets.',
        {},
        () => needs.tools.showAgentConfigSummary(contextOfTurn()),
      ),
      declare(
        'get_mcp_server_status',
        'Get projected and mounted MCP server status. For system-managed presets, returns command readiness without exposing raw environment or user MCP config.',
        { serverId: z.string().exactOptional() },
        (input) => needs.tools.getMcpServerStatus(contextOfTurn(), input),
      ),
      declare(
        'request_runtime_install',
        '按需安装本地运行时组件（仅 macOS/本地环境）。处理 Excel/Word 等任务前若组件未就绪时调用，向用户说明用途与安装位置并等待授权。已就绪直接返回 ready；已在安装中返回 running（幂等）。managed 环境返回 managed_ready。',
        {
          component: z
            .enum(['office'])
            .optional()
            .describe("要安装的运行时组件，默认 'office'（处理 Excel/Word 所需的本地运行时）"),
        },
        ({ component = 'office' }) => install(component),
        { readOnlyHint: false, destructiveHint: false, idempotentHint: true, openWorldHint: false },
      ),
      declare(
        'get_runtime_install_status',
        '查询惰性运行时安装的状态/阶段/失败详情（只读，供轮询）。',
        { installId: z.string().optional().describe('可选：指定安装任务 id，缺省返回当前任务状态') },
        async ({ installId }) =>
          needs.live.getRuntimeEnvironmentSnapshot().managed
            ? MANAGED_READY_RESULT
            : needs.onboarding.runtimeInstallManager.getStatus(installId),
        { readOnlyHint: true, destructiveHint: false, idempotentHint: true, openWorldHint: false },
      ),
    ]

    // The order matters: on a managed computer the check is not even made, and where the runtime
    // is ready the manager is not called. Asking again is harmless, since start answers running
    // with an id while an installation goes on.
    async function install(component: RuntimeComponent): Promise<object> {
      const { live, onboarding } = needs
      if (live.getRuntimeEnvironmentSnapshot().managed) return { ...MANAGED_READY_RESULT, component }
      if (await isReady()) return { status: 'ready', component, message: '运行时已就绪，可直接继续任务。' }
      // start may answer at once or with a promise; await takes both.
      const { status, installId } = await onboarding.runtimeInstallManager.start({ component, workspacePath })
      const message =
        status === 'running'
          ? '安装已在进行中，请稍候；可用 get_runtime_install_status 轮询。'
          : '已开始安装运行时，请稍候；可用 get_runtime_install_status 轮询进度。'
      return { status, component, installId, message }
    }

    /** Where nobody can tell, the installation finds out: it leaves alone what is there. */
    async function isReady(): Promise<boolean> {
      try {
        // Awaited within the try, so that a check that fails later is caught here and not thrown
        // out of install.
        return (await needs.onboarding.getOnboardingRuntimeCheck({ id: userId })).ready
      } catch (error) {
        log.warn('[RuntimeTools] Could not tell whether the office runtime is there:', messageOf(error))
        // false sends install on to the manager. At worst that is a needless start, whereas true
        // would tell the agent to go on without the programs.
        return false
      }
    }
  }
}

/**
 * Counts the first of the two lists that is there, servers before mountedMcpServers: two mounted
 * servers and no servers list give 2. An empty list gives 0. With neither list, or without data,
 * as when an installation is requested, it is null.
 */
function countServers(data: unknown): number | null {
  const { servers, mountedMcpServers } = (data ?? {}) as Record<string, unknown>
  const listed = [servers, mountedMcpServers].find(Array.isArray)
  return listed?.length ?? null
}
