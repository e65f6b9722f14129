import type { Delivery } from './deliveryLists.ts'

/** The organisation that delivers, and the member for whom it does. */
export interface Owner {
  orgId: string
  sub: string
}

export interface InstallContext {
  owner: Owner
  /**
   * Whatever is visible to others happens in here: one after the other, never while the installation changes hands, and
   * not at all once it has. Downloads stay outside.
   */
  putInPlace<T>(work: () => Promise<T>): Promise<T>
  /** What is being done right now, for whoever waits for it. */
  say(words: string): void
  signal: AbortSignal
}

/** How one kind of thing is delivered. Everything can be repeated: a kill may have cut it off anywhere. */
export interface Channel {
  /** Brings the thing or its next version, whole or not at all. Fails where somebody has one of their own by its name. */
  install(delivery: Delivery, context: InstallContext): Promise<void>
  /** For what members can't remove: where it is gone all the same, it comes back with the next sign-in. */
  isHere?(key: string, owner: Owner): Promise<boolean>
  /** Takes away what this organisation has delivered under the key, and nothing that people have made. */
  withdraw(key: string, owner: Owner): Promise<void>
  /** Puts everything out of use that organisations have delivered, except the present one. */
  leaveOthers(presentOrgId: string | null): Promise<void>
}
