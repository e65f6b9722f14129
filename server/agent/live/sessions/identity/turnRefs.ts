import { applyTurnRefUpdate, type SessionTurnRef } from '../../../runs/request/session/sessionTurnRef.ts'

export type TurnRefUpdate = Parameters<typeof applyTurnRefUpdate>[1]

/** Everything that hooks and tool servers of one process read their turn from. */
export class TurnRefs {
  private readonly refs = new Set<SessionTurnRef>()

  get turnRefCount(): number {
    return this.refs.size
  }

  /** False when it was one of them already. */
  registerTurnRef(ref: SessionTurnRef): boolean {
    const isNew = !this.refs.has(ref)
    this.refs.add(ref)
    return isNew
  }

  updateTurnRefs(values: TurnRefUpdate): void {
    for (const ref of this.refs) applyTurnRefUpdate(ref, values)
  }
}
