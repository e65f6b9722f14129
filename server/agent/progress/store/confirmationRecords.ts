/*
 * Keeps confirmation plans and the records of their execution in the database, each as JSON. A
 * plan also has its state in a column of its own, which is what a transition is checked against.
 * Executions are only added and read back by run.
 */
import type { Database } from '../../../base/data/databases.ts'
import type { Prepare } from '../../../base/data/preparedStatements.ts'
import type { ConfirmationExecution, ConfirmationPlan } from '../../permissions/index.ts'

/** What gated calls were planned to do, and what was carried out. */
export interface ConfirmationRecords {
  putConfirmationPlan(plan: ConfirmationPlan): void
  /** The plan with its present state; null when there is none. */
  confirmationPlan(id: string): ConfirmationPlan | null
  /** Moves the plan on when it is still in the first state; false when it isn't. */
  transitionConfirmationPlan(id: string, from: string, to: string, patch?: object): boolean
  putConfirmationExecution(fact: ConfirmationExecution): void
  confirmationExecutions(runId: string): readonly ConfirmationExecution[]
}

export function createConfirmationRecords(prepare: Prepare, database: () => Database): ConfirmationRecords {
  function confirmationPlan(id: string): ConfirmationPlan | null {
    const row = prepare<{ state: string; plan_json: string }>(
      'SELECT state, plan_json FROM confirmation_plans WHERE id = ?',
    ).get(id)
    // The column comes last in the spread, so it overrides a state inside the JSON.
    return row ? { ...(JSON.parse(row.plan_json) as ConfirmationPlan), state: row.state } : null
  }

  return {
    confirmationPlan,

    putConfirmationPlan(plan) {
      // A plain insert: a second plan with the same id fails on the primary key instead of
      // replacing the first.
      prepare('INSERT INTO confirmation_plans (id, state, plan_json) VALUES (?, ?, ?)').run(
        plan.confirmationPlanId,
        plan.state ?? 'preview',
        JSON.stringify(plan),
      )
    },

    transitionConfirmationPlan(id, from, to, patch = {}) {
      const transition = database().transaction(() => {
        const plan = confirmationPlan(id)
        // An unknown plan has no state, so it ends here too.
        if (plan?.state !== from) return false
        // The new state is written to column and JSON together, after the patch, so a patch can't
        // set a different one.
        const { changes } = prepare(
          'UPDATE confirmation_plans SET state = ?, plan_json = ? WHERE id = ? AND state = ?',
        ).run(to, JSON.stringify({ ...plan, ...patch, state: to }), id, from)
        return changes === 1
      })
      // Takes the write lock before the plan is read. Of two callers moving the same plan on from
      // "preview", the second then reads the new state and gets false.
      return transition.immediate()
    },

    putConfirmationExecution(fact) {
      prepare('INSERT INTO confirmation_executions (fact_json) VALUES (?)').run(JSON.stringify(fact))
    },

    confirmationExecutions(runId) {
      // The rowid gives the order in which they were added.
      return prepare<{ fact_json: string }>(
        `SELECT fact_json FROM confirmation_executions WHERE fact_json ->> '$.runId' = ? ORDER BY rowid`,
      )
        .all(runId)
        .map((row) => JSON.parse(row.fact_json) as ConfirmationExecution)
    },
  }
}
