// What the owner of a booking link has changed about its hosts without saving it yet, and the lines that show it.

import type { SchedulingCohostStatus, SchedulingRelationship } from '#shared/types/scheduling.ts'

export type CohostRelationship = Exclude<SchedulingRelationship, 'owner'>

export type AddedHost = Readonly<{
  /** Trimmed and in lower case. */
  email: string
  /** Only of somebody whom the server has recognised; `check` is the wanted position of the switch. */
  known?: Readonly<{ displayName: string; relationship: CohostRelationship; check: boolean }>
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
