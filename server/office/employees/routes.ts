/*
 * Offers hiring, assigning and retiring over HTTP, below the administration path. The handlers
 * parse what comes in, call `staff` and wrap its answer with `success`. Those that change
 * something first require the permission named after their action, and pass on who is acting for
 * the records.
 */
import type { FastifyPluginAsync } from 'fastify'
import { z } from 'zod'
import type { Environment } from '../../base/environment.ts'
import { AppError } from '../../base/errors.ts'
import { parseInput } from '../../base/http/parseInput.ts'
import {
  ADMINISTRATION_PATH,
  actorOf,
  answerAdministration,
  requirePermission,
  success,
} from '../assistant/organisation/administration.ts'
import type { Staff } from './staff.ts'

const PATH = `${ADMINISTRATION_PATH}/employees`

const Text = z.string().nullish()
/**
 * Null is accepted like a missing field nearly everywhere, `skills` may have any shape, and
 * `playbook` keeps fields that aren't named here. What they mean is for `staff` to decide.
 */
const Hire = z.object({
  name: Text,
  role: Text,
  personaPrompt: Text,
  outputStyle: Text,
  model: Text,
  origin: Text,
  playbook: z.looseObject({}).nullish(),
  skills: z.unknown().optional(),
  isDefault: z.boolean().nullish(),
})
const Filter = z.object({ workspaceId: z.string().optional(), includeRetired: z.string().optional() })
const EmployeeId = z.object({ id: z.string() })
/**
 * A missing id becomes an empty string, so it is `staff` that answers for it, not the parser.
 */
const Workspace = z.object({ workspaceId: z.string().default('') })

/** Hiring, and who works where. */
export function createEmployeeRoutes(env: Environment, staff: Staff): FastifyPluginAsync {
  return async (app) => {
    answerAdministration(app, env)

    app.get(PATH, async (request) => {
      const { workspaceId, includeRetired } = parseInput(Filter, request.query)
      // Query values arrive as strings: only the exact word `true` includes the retired, `1`
      // doesn't.
      const filter = { workspaceId, includeRetired: includeRetired === 'true', withAssignment: true }
      return success(await staff.listEmployees(filter))
    })

    app.get(`${PATH}/:id`, async (request) => {
      const employee = await staff.getEmployee(parseInput(EmployeeId, request.params).id)
      // Here an unknown employee is a 404, unlike the refusals with status 400 that `staff`
      // throws.
      if (!employee) throw new AppError('EMPLOYEE_NOT_FOUND', '员工不存在', { statusCode: 404 })
      return success(employee)
    })

    app.post(PATH, async (request) => {
      requirePermission(env, request, 'hire_employee')
      return success(await staff.hireEmployee(parseInput(Hire, request.body), { actor: actorOf(request) }))
    })

    // Both routes differ only in a word and a method: `assign` leads to the path `/assign` and the
    // permission `assign_employee`. The methods are called apart from `staff`, so they can't rely
    // on `this`.
    for (const [action, change] of [
      ['assign', staff.assignEmployee],
      ['unassign', staff.unassignEmployee],
    ] as const) {
      app.post(`${PATH}/:id/${action}`, async (request) => {
        requirePermission(env, request, `${action}_employee`)
        const { id: employeeId } = parseInput(EmployeeId, request.params)
        const { workspaceId } = parseInput(Workspace, request.body)
        return success(await change({ employeeId, workspaceId }, { actor: actorOf(request) }))
      })
    }

    app.post(`${PATH}/:id/retire`, async (request) => {
      requirePermission(env, request, 'retire_employee')
      const { id } = parseInput(EmployeeId, request.params)
      return success(await staff.retireEmployee(id, { actor: actorOf(request) }))
    })
  }
}
