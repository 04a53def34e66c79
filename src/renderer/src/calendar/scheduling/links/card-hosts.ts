// Summarises the hosts of a booking link for its card.

import type { SchedulingEventType, SchedulingHost } from '#shared/types/scheduling.ts'
import { buildHostRows } from '../hosts/cohost-roster.ts'
import { emptyRosterDraft, type HostRow } from '../hosts/roster-draft.ts'

export type HostChip = Readonly<{
  key: string
  /** A first name. If two hosts share it, the first part of the address is added. */
  label: string
  name: string
  title: string
  owner: boolean
  pending: boolean
}>

export const CARD_HOST_CHIP_LIMIT = 4

const SEPARATOR = ' · '

/** Null for a link that the user hosts alone. */
export const cardHostChips = (
  { assignmentMode }: SchedulingEventType,
  hosts: readonly SchedulingHost[],
): Readonly<{ chips: readonly HostChip[]; rest: readonly HostChip[] }> | null => {
  if (assignmentMode !== 'collective' || hosts.length < 2) return null
  const rows = buildHostRows(hosts, emptyRosterDraft)
  const shortLabels = rows.map(row => shortLabelOf(row).toLowerCase())
  const chips = rows.map((row): HostChip => {
    const { key, label: name, email, revealed } = row
    const label = shortLabelOf(row)
    const isShared = shortLabels.filter(other => other === label.toLowerCase()).length > 1
    const isOwner = row.state === 'owner'
    return {
      key,
      label: isShared && revealed && !isOwner ? withAddress(label, addressLocal(email)) : label,
      name,
      title: revealed && email ? name + SEPARATOR + email : name,
      owner: isOwner,
      pending: !revealed,
    }
  })
  return { chips: chips.slice(0, CARD_HOST_CHIP_LIMIT), rest: chips.slice(CARD_HOST_CHIP_LIMIT) }
}

const shortLabelOf = ({ label, email, revealed }: HostRow): string =>
  revealed ? firstName(label) || addressLocal(email) : addressLocal(label)

/** The first word of the name. Some people are known only by their address. */
const firstName = (name: string): string => addressLocal(name.trim().split(/\s+/, 1)[0] ?? '')

const addressLocal = (address: string): string => address.split('@', 1)[0] ?? ''

const withAddress = (label: string, local: string): string =>
  local && local.toLowerCase() !== label.toLowerCase() ? label + SEPARATOR + local : label
