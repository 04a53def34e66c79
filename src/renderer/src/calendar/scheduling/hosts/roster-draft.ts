// The owner's unsaved changes to the hosts of a booking link, and the rows that show them.

import { foldAddress } from '#shared/mail/addresses.ts'
import type {
  SchedulingCohostStatus,
  SchedulingHost,
  SchedulingRelationship,
} from '#shared/types/scheduling.ts'
import { findCheckableCohost, findHostByAddress, hostKeyOf } from './host-identity.ts'

export type CohostRelationship = Exclude<SchedulingRelationship, 'owner'>

/** A person whom the server has recognised by their address. */
export type KnownPerson = Readonly<{ displayName: string; relationship: CohostRelationship }>

export type AddedHost = Readonly<{
  /** Trimmed and in lower case. */
  email: string
  /** `check` is the wanted position of the switch. */
  known?: KnownPerson & Readonly<{ check: boolean }>
}>

export type RosterDraft = Readonly<{
  /** In the order in which they were added. */
  added: readonly AddedHost[]
  removed: readonly Readonly<{ hostKey: string; email: string }>[]
  /** Wanted positions of the switches, by host key. Contains only positions that differ from the server's. */
  checkEdits: Readonly<Record<string, boolean>>
}>

export type HostRowState =
  | 'owner'
  | 'joined'
  | 'shared'
  | 'not_sharing'
  | 'unreadable'
  | 'unsaved'
  | 'unsaved_with_grant'
  | Exclude<SchedulingCohostStatus, 'joined'>

export type HostRow = Readonly<{
  /** The host key, or "draft:" and the address for an unsaved host. */
  key: string
  hostKey: string | null
  state: HostRowState
  /** A name, or the address if nothing else is known. */
  label: string
  /** Can be empty. */
  email: string
  /** The person's name is known, so an initial can stand for them. */
  revealed: boolean
  statusKey: string
  statusParams: Readonly<Record<string, string>>
  hoverKey: string | null
  /** Whether this host's calendar is checked. */
  switchValue: boolean
  switchLocked: boolean
  unsaved: boolean
  /** The person belongs to another organisation. */
  external: boolean
  canResend: boolean
  canCopyLink: boolean
  canRemove: boolean
  confirmRemove: boolean
  /** The person will be told about the removal. */
  notifyOnRemove: boolean
}>

export const emptyRosterDraft: RosterDraft = { added: [], removed: [], checkEdits: {} }

export const isRosterDraftEmpty = ({ added, removed, checkEdits }: RosterDraft): boolean =>
  added.length === 0 && removed.length === 0 && Object.keys(checkEdits).length === 0

export const isRemoved = ({ removed }: RosterDraft, host: SchedulingHost): boolean =>
  removed.some(({ hostKey }) => hostKey === hostKeyOf(host))

/** Adds a host. If the draft removes this host, the removal is undone instead. */
export const addDraftHost = (
  draft: RosterDraft,
  hosts: readonly SchedulingHost[],
  typed: string,
  known?: KnownPerson,
): RosterDraft => {
  const email = foldAddress(typed)
  const returning = hosts
    .filter(host => isRemoved(draft, host) && findHostByAddress([host], email))
    .map(hostKeyOf)
  if (returning.length > 0) {
    const removed = draft.removed.filter(entry => entry.email !== email && !returning.includes(entry.hostKey))
    return { ...draft, removed }
  }
  if (draft.added.some(entry => entry.email === email)) return draft
  const entry = known ? { email, known: { ...known, check: true } } : { email }
  return { ...draft, added: [...draft.added, entry] }
}

export const removeDraftHost = (draft: RosterDraft, row: HostRow): RosterDraft => {
  const { hostKey, email } = row
  if (row.unsaved) return { ...draft, added: draft.added.filter(entry => entry.email !== email) }
  if (!hostKey || !row.canRemove) return draft
  return {
    ...draft,
    removed: [...draft.removed, { hostKey, email }],
    checkEdits: withoutEdit(draft, hostKey),
  }
}

/** Sets the position of a switch. Returning to the server's position removes the change. */
export const setDraftCheck = (
  draft: RosterDraft,
  hosts: readonly SchedulingHost[],
  rowKey: string,
  check: boolean,
): RosterDraft => {
  const isWanted = ({ email, known }: AddedHost): boolean => draftRowKey(email) === rowKey && !!known
  if (draft.added.some(isWanted)) {
    const added = draft.added.map(entry =>
      entry.known && isWanted(entry) ? { ...entry, known: { ...entry.known, check } } : entry,
    )
    return { ...draft, added }
  }
  const cohost = findCheckableCohost(hosts, rowKey)
  if (!cohost) return draft
  const edit = check === cohost.check_availability ? {} : { [rowKey]: check }
  return { ...draft, checkEdits: { ...withoutEdit(draft, rowKey), ...edit } }
}

const withoutEdit = ({ checkEdits }: RosterDraft, hostKey: string): RosterDraft['checkEdits'] =>
  Object.fromEntries(Object.entries(checkEdits).filter(([key]) => key !== hostKey))

/** The row key of an unsaved host. */
export const draftRowKey = (email: string): string => `draft:${email}`
