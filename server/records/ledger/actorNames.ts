import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { UserId } from '../../base/installation/userId.ts'
import type { Identity } from '../../host/identity/index.ts'
import type { Fact } from './facts/fact.ts'
import { textOrNull } from './facts/normalise.ts'

export interface ActorNamesNeeds {
  accounts: { userDb: { getUserById(id: number): { username: string } | undefined } }
  assistant: {
    mivoStore: { load(): Promise<{ employees?: Record<string, { name?: string | null }> }> }
  }
  identity: { kavroDb: Pick<Identity['kavroDb'], 'getBinding'> }
}

/** Turns a stored actor, which may be an id, into the name that people are shown; null when there is none. */
export type NameOf = (actor: string | number | null | undefined) => string | null

type Signature = Pick<Fact, 'actorKind' | 'confirmedBy' | 'confirmationRef'>

/** The references of the host's own rules begin with this. */
const PLATFORM_RULE_PREFIX = 'platform:'
const PLATFORM_NAME = '平台'

export type ActorNames = ReturnType<typeof createActorNames>

export function createActorNames({ log }: Environment, needs: ActorNamesNeeds) {
  /** No name is missing so badly that the answer which shows it should fail. */
  function nameFrom(read: () => string | null | undefined): string | null {
    try {
      return textOrNull(read())
    } catch (error) {
      log.warn('[ActorNames] 读取名字失败:', messageOf(error))
      return null
    }
  }

  function userName(id: string): string | null {
    const number = Number(id)
    if (!/^\d+$/.test(id) || !Number.isSafeInteger(number)) return null
    return nameFrom(() => needs.accounts.userDb.getUserById(number)?.username)
  }

  async function loadEmployeeNames(): Promise<Map<string, string>> {
    const names = new Map<string, string>()
    try {
      const { employees } = await needs.assistant.mivoStore.load()
      for (const [id, employee] of Object.entries(employees ?? {})) {
        const name = textOrNull(employee?.name)
        if (name) names.set(id, name)
      }
    } catch (error) {
      log.warn('[ActorNames] 读取员工名单失败:', messageOf(error))
    }
    return names
  }

  return {
    /** Make one for each request: it reads every name at most once and doesn't notice later changes. */
    async createActorNameResolver(): Promise<NameOf> {
      const employees = await loadEmployeeNames()
      const users = new Map<string, string | null>()
      const knownUserName = (id: string) => {
        if (!users.has(id)) users.set(id, userName(id))
        return users.get(id)!
      }
      return (actor) => {
        const value = textOrNull(actor)
        if (!value || value === 'default') return null
        const employee = employees.get(value)
        if (employee) return employee
        if (value.startsWith('user:')) return knownUserName(value.slice('user:'.length).trim())
        return /^\d+$/.test(value) ? knownUserName(value) : value
      }
    },

    /** What to stamp when a signed-in person confirms through a tool: their name, or a reference to them. */
    async resolveSignerName({ userId }: { userId?: UserId }): Promise<string> {
      const id = textOrNull(userId)
      const boundName = () => {
        const binding = needs.identity.kavroDb.getBinding()
        return binding?.org_id ? binding.username : null
      }
      return (id && userName(id)) || nameFrom(boundName) || `user:${id ?? 'unknown'}`
    },
  }
}

/** Who signed a fact. Early rule facts name no rule, only its reference, which is nothing to show. */
export function signerNameOf(fact: Signature, nameOf: NameOf): string | null {
  if (fact.actorKind !== 'rule') return nameOf(fact.confirmedBy)
  if (fact.confirmationRef.startsWith(PLATFORM_RULE_PREFIX)) return PLATFORM_NAME
  return fact.confirmedBy === fact.confirmationRef ? null : textOrNull(fact.confirmedBy)
}

/** Who wrote a version of a record. What the host writes by itself is stored under an id that says nothing. */
export function writerNameOf(
  { actorType, actorId }: { actorType: string | null; actorId: string | null },
  nameOf: NameOf,
): string | null {
  return actorType === 'platform' ? PLATFORM_NAME : nameOf(actorId)
}

/** The stored signer stays, since the fact's hash covers it. */
export function withSignerName<F extends Signature>(
  fact: F,
  nameOf: NameOf,
): F & { confirmedByName: string | null } {
  return { ...fact, confirmedByName: signerNameOf(fact, nameOf) }
}

/** Fails a caller that forgot the names, so that nobody is shown as unsigned by mistake. */
export function requireActorNameResolver(nameOf: unknown, caller: string): asserts nameOf is NameOf {
  if (typeof nameOf !== 'function') throw new TypeError(`${caller}: nameOf is required`)
}
