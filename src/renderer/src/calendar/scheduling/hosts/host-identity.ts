// Identifies the hosts of a booking link. One person can appear with a user id, a host key or an address.

import { foldAddress } from '#shared/mail/addresses.ts'
import type { SchedulingCohost, SchedulingHost } from '#shared/types/scheduling.ts'

/** Prefix of the user id of a person without an account. */
const ADDRESS_ID = 'email:'

/** The key that requests use for the host. A server without co-hosts knows only user ids. */
export const hostKeyOf = ({ cohost, dorov_id }: SchedulingHost): string => cohost?.host_key ?? dorov_id

/** Empty where only the user id is known. */
export const hostEmailOf = ({ cohost }: SchedulingHost): string => foldAddress(cohost?.invited_email ?? '')

/** The address in the user id of a person without an account. Empty for everybody else. */
export const addressInUserId = ({ dorov_id }: SchedulingHost): string =>
  dorov_id.startsWith(ADDRESS_ID) ? foldAddress(dorov_id.slice(ADDRESS_ID.length)) : ''

/** All identities of a host, written as "key:" and an id, or "email:" and an address. */
export const hostIdentities = (host: SchedulingHost): readonly string[] => [
  `key:${host.dorov_id}`,
  ...emailIdentity(addressInUserId(host)),
  ...(host.cohost ? [`key:${host.cohost.host_key}`] : []),
  ...emailIdentity(hostEmailOf(host)),
]

const emailIdentity = (address: string): readonly string[] => (address ? [`email:${address}`] : [])

export const findHostByAddress = (
  hosts: readonly SchedulingHost[],
  address: string,
): SchedulingHost | undefined => hosts.find(host => hostIdentities(host).includes(`email:${address}`))

/** The co-host, if the owner can decide whether their calendar is checked. */
export const findCheckableCohost = (
  [_owner, ...others]: readonly SchedulingHost[],
  hostKey: string,
): SchedulingCohost | undefined => {
  const cohost = others.find(host => hostKeyOf(host) === hostKey)?.cohost
  return cohost?.cohost_status === 'joined' && cohost.shares_availability ? cohost : undefined
}
