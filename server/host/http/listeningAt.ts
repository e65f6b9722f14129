import type { AddressInfo } from 'node:net'
import { networkInterfaces } from 'node:os'

const EVERY_INTERFACE = ['0.0.0.0', '::']

/** Under which addresses a server is really heard: on every interface, those of each. */
export function listeningAt({ address, family, port }: AddressInfo): string[] {
  const own = Object.values(networkInterfaces()).flatMap((addresses = []) => addresses)
  const isWide = EVERY_INTERFACE.includes(address)
  const heard = isWide ? own.filter((one) => one.family === family).map((one) => one.address) : [address]
  return heard.map((one) => `http://${one.includes(':') ? `[${one}]` : one}:${port}`)
}
