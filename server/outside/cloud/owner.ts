import type { BindingRow } from '../../host/identity/binding.ts'

interface Bindings {
  getBinding(): BindingRow | null
}

/** An installation belongs to one person, also when that person changes the organisation. */
export function belongsToSomebodyElse({ getBinding }: Bindings, sub: string): boolean {
  const binding = getBinding()
  return Boolean(binding?.org_id && binding.sub) && binding?.sub !== sub
}

/** Take it before the cloud is asked: its answer is of no use when somebody else was bound meanwhile. */
export function rememberBinding(bindings: Bindings): () => boolean {
  const describe = () => {
    const binding = bindings.getBinding()
    return JSON.stringify([binding?.org_id, binding?.sub, binding?.local_epoch])
  }
  const before = describe()
  return function isSameBinding() {
    return describe() === before
  }
}
