import type { SessionKey, SessionStore, SessionStoreEntry } from '../../agentSdk.ts'

/** Where a deployment of several machines keeps the agent's sessions. */
export interface SessionPersistence {
  loadEntries(key: SessionKey): Promise<SessionStoreEntry[] | null>
  appendEntries(key: SessionKey, entries: SessionStoreEntry[]): Promise<void>
  listKeys(key: Parameters<KavroSessionStore['listSubkeys']>[0]): Promise<string[]>
  deleteEntries?(key: SessionKey): Promise<void>
}

export type KavroSessionStore = Required<Pick<SessionStore, 'append' | 'load' | 'listSubkeys' | 'delete'>>

/** The agent SDK's session store on given functions. Runs on one machine keep to its transcript files. */
export function createKavroSessionStore(persistence: SessionPersistence): KavroSessionStore {
  const { loadEntries, appendEntries, listKeys, deleteEntries } = persistence
  if (!loadEntries || !appendEntries || !listKeys) {
    throw new TypeError('KavroSessionStore requires loadEntries, appendEntries and listKeys')
  }
  return {
    append: (key, entries) => appendEntries(key, entries),
    load: (key) => loadEntries(key),
    listSubkeys: (key) => listKeys(key),
    delete: async (key) => deleteEntries?.(key),
  }
}
