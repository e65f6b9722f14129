/** Like `Promise.all`, but nothing still runs when one of them has failed. */
export async function allDone<T extends readonly unknown[]>(
  work: { [Part in keyof T]: Promise<T[Part]> },
): Promise<T> {
  await Promise.allSettled(work)
  return Promise.all(work) as unknown as Promise<T>
}
