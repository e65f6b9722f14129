/** An answer that says why nothing was done. */
export interface Refusal<Reason extends string> {
  ok: false
  reason: Reason
}

export const refuse = <Reason extends string>(reason: Reason): Refusal<Reason> => ({ ok: false, reason })
