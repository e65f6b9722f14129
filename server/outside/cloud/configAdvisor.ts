import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { AppliedConfigChange } from './configChanges.ts'
import type { CloudNeeds } from './index.ts'

/** A card that explains a change, as the pages are told of it. */
export interface ConfigAdvice {
  id: number
  orgId: string
  changesetId: number | null
  summaryText: string
  recommendations: unknown[]
  createdAt: string
  /** The assistant tells the user of it: nothing else has to. */
  owned: boolean
}

type Generator = (
  change: AppliedConfigChange,
) => Promise<{ summaryText: string; recommendations: unknown[] } | null>

interface Parts {
  onConfigChangeApplied(listener: (change: AppliedConfigChange) => void): () => void
}

/** Explains to people what their organisation has changed for them. Off unless somebody wants it: it asks the model. */
export function createConfigAdvisor({ log, variables }: Environment, needs: CloudNeeds, parts: Parts) {
  const listeners = new Set<(advice: ConfigAdvice) => void>()
  let generate: Generator | null = null

  async function advise(change: AppliedConfigChange): Promise<void> {
    const { id: changesetId, orgId } = change
    const advice = await generate?.(change)
    if (!advice || orgId !== needs.identity.resolveBoundIdentity()?.orgId) return
    const row = needs.identity.kavroDb.insertConfigAdvice({ orgId, changesetId, source: 'model', ...advice })
    const { id, created_at: createdAt } = row
    const owned = needs.assistant.adviceOwned(row)
    for (const listener of listeners) listener({ id, orgId, changesetId, ...advice, createdAt, owned })
  }

  return {
    setConfigChangeAdviceGenerator(generator: Generator): void {
      generate = generator
    },

    startConfigChangeAdvisor(): { started: boolean; stop(): void } {
      const isOn = /^(1|true|yes|on)$/i.test(variables.KAVRO_CONFIG_ADVISOR?.trim() ?? '')
      if (!isOn) return { started: false, stop() {} }
      const stop = parts.onConfigChangeApplied((change) => {
        advise(change).catch((error) => {
          log.warn('[KavroCloud] A change is not explained:', messageOf(error))
        })
      })
      return { started: true, stop }
    },

    /** Answers how to stop listening. */
    onConfigAdviceReady(listener: (advice: ConfigAdvice) => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
