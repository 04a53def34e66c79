// What the owner of a booking link has changed about its hosts without saving it yet, and the lines that show it.

import { foldAddress } from '#shared/mail/addresses.ts'
import type {
  SchedulingCohostStatus,
  SchedulingHost,
  SchedulingRelationship,
} from '#shared/types/scheduling.ts'
import { findCheckableCohost, findHostByAddress, hostKeyOf } from './host-identity.ts'

export type CohostRelationship = Exclude<SchedulingRelationship, 'owner'>

/** Somebody whom the server has recognised by their address. */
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
  /** The wanted position of the switch by host key. A position that the server has already never stands here. */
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
  /** The host key; for an address that is not saved yet "draft:" and the address. */
  key: string
  hostKey: string | null
  state: HostRowState
  /** A name, or an address where nothing else is known. */
  label: string
  /** Can be empty. */
  email: string
  /** Known by name, so that an initial can stand for the person. */
  revealed: boolean
  statusKey: string
  statusParams: Readonly<Record<string, string>>
  hoverKey: string | null
  /** Whether this host's calendar is consulted. */
  switchValue: boolean
  switchLocked: boolean
  unsaved: boolean
  /** Belongs to another organisation. */
  external: boolean
  canResend: boolean
  canCopyLink: boolean
  canRemove: boolean
  confirmRemove: boolean
  /** The person will be told of the removal. */
  notifyOnRemove: boolean
}>

export const emptyRosterDraft: RosterDraft = { added: [], removed: [], checkEdits: {} }

export const isRosterDraftEmpty = ({ added, removed, checkEdits }: RosterDraft): boolean =>
  added.length === 0 && removed.length === 0 && Object.keys(checkEdits).length === 0

export const isRemoved = ({ removed }: RosterDraft, host: SchedulingHost): boolean =>
  removed.some(({ hostKey }) => hostKey === hostKeyOf(host))

/** Whoever the draft removes comes back instead, as they were. */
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

/** Leaves nothing behind when the switch is back where the server has it. */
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

/** Of somebody who is not saved yet. */
export const draftRowKey = (email: string): string => `draft:${email}`
