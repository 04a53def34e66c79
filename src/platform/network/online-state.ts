import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os'

type Interfaces = Readonly<Record<string, readonly NetworkInterfaceInfo[] | undefined>>

/** Whether the machine has a network. Cheap enough to ask before every request. */
export const isOnline = (interfaces: Interfaces = networkInterfaces()): boolean =>
  Object.values(interfaces).some(addresses => addresses?.some(address => !address.internal))

/** A server on this machine answers without any network. */
export const isReachable = (address: string, interfaces?: Interfaces): boolean =>
  isLoopbackAddress(address) || isOnline(interfaces)

export const isLoopbackAddress = (address: string): boolean => {
  const host = URL.parse(address)?.hostname ?? ''
  return /^(localhost|.+\.localhost|127(\.\d+){3}|\[::1\])$/.test(host)
}
