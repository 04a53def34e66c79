// Saves the owner's changes to the hosts of a booking link. The hosts are read again afterwards, since only they show
// what is done: a request that failed can have reached the server, and one that succeeded can leave a switch to be
// set.

import type { SchedulingHost } from '#shared/types/scheduling.ts'
import { hostErrorKey } from '../error-keys.ts'
import { findCheckableCohost, findHostByAddress, hostIdentities, hostKeyOf } from './host-identity.ts'
import { draftRowKey, isRosterDraftEmpty, type RosterDraft } from './roster-draft.ts'

export type RosterOp =
  | Readonly<{
      kind: 'add'
      email: string
      /** Set only for a person whom the server has recognised. */
      check?: boolean
    }>
  | Readonly<{ kind: 'check'; hostKey: string; value: boolean }>
  | Readonly<{ kind: 'remove'; hostKey: string }>

export type RosterOutcome =
  | Readonly<{ kind: 'clean'; hosts: readonly SchedulingHost[] }>
  | Readonly<{
      kind: 'partial'
      hosts: readonly SchedulingHost[]
      /** The changes that are still to be saved. */
      draft: RosterDraft
      /** Message keys by the row's key. */
      rowErrors: Readonly<Record<string, string>>
      errorKey: string | null
      gateOff: boolean
    }>
  | Readonly<{ kind: 'unknown'; draft: RosterDraft; errorKey: string; gateOff: boolean }>

type Steps = Readonly<{
  /** Returns the code of a failure, or null. */
  exec: (op: RosterOp) => Promise<string | null>
  /** Returns null when the hosts cannot be read. */
  reread: () => Promise<readonly SchedulingHost[] | null>
}>

/** The server answers with this code when it has switched off co-hosts for this account. */
export const COHOST_V2_DISABLED_CODE = 'scheduling_cohost_v2_disabled'
export const ROSTER_ERROR_KEYS = 'calendar.scheduling.cohost.errors'

/** The key of the host whose switch must change to get this value. Null when there is nothing to change. */
export const checkTarget = (
  hosts: readonly SchedulingHost[],
  hostKey: string,
  value: boolean,
): string | null => {
  const cohost = findCheckableCohost(hosts, hostKey)
  return cohost && cohost.check_availability !== value ? cohost.host_key : null
}

/** Updates a draft to newer hosts: removes everything that is already done. */
export const rebaseRosterDraft = (draft: RosterDraft, hosts: readonly SchedulingHost[]): RosterDraft => {
  const [owner] = hosts
  const removed = draft.removed.flatMap(({ hostKey, email }) => {
    const host = findRemovedHost(hosts, hostKey, email)
    return host && host !== owner ? { hostKey: hostKeyOf(host), email } : []
  })
  const checksOfAdded = draft.added.flatMap(({ email, known }) => {
    const host = known && findHostByAddress(hosts, email)
    return host ? [[hostKeyOf(host), known.check] as const] : []
  })
  const checkEdits = [...checksOfAdded, ...Object.entries(draft.checkEdits)].filter(
    ([hostKey, value]) =>
      checkTarget(hosts, hostKey, value) && removed.every(entry => entry.hostKey !== hostKey),
  )
  return {
    added: draft.added.filter(({ email }) => !findHostByAddress(hosts, email)),
    removed,
    checkEdits: Object.fromEntries(checkEdits),
  }
}

/** Finds the host to remove. The key can change when an invited person joins. */
const findRemovedHost = (
  hosts: readonly SchedulingHost[],
  hostKey: string,
  email: string,
): SchedulingHost | undefined =>
  hosts.find(host => hostIdentities(host).includes(`key:${hostKey}`)) ?? findHostByAddress(hosts, email)

/**
 * The requests that save a draft. They are ordered so that the link never checks fewer calendars than before or after.
 */
export const planRosterOps = (hosts: readonly SchedulingHost[], draft: RosterDraft): readonly RosterOp[] => {
  const { added, removed, checkEdits } = rebaseRosterDraft(draft, hosts)
  const checks = Object.entries(checkEdits).map(
    ([hostKey, value]) => ({ kind: 'check', hostKey, value }) as const,
  )
  return [
    ...added.map(
      ({ email, known }) => ({ kind: 'add', email, ...(known && { check: known.check }) }) as const,
    ),
    ...checks.filter(({ value }) => value),
    ...checks.filter(({ value }) => !value),
    ...removed.map(({ hostKey }) => ({ kind: 'remove', hostKey }) as const),
  ]
}

export const applyRosterDraft = async (
  hosts: readonly SchedulingHost[],
  draft: RosterDraft,
  { exec, reread }: Steps,
): Promise<RosterOutcome> => {
  const failure = await runUntilFailure(planRosterOps(hosts, draft), exec)
  const gateOff = failure?.code === COHOST_V2_DISABLED_CODE
  const current = await reread()
  // A server that has switched off co-hosts may list the hosts without the fields that the draft changes. Then nothing
  // counts as done.
  if (!current || (gateOff && !current[0]?.cohost)) {
    const errorKey = `${ROSTER_ERROR_KEYS}.${gateOff ? 'v2Unavailable' : 'outcomeUnknown'}`
    return { kind: 'unknown', draft, errorKey, gateOff }
  }

  const remaining = rebaseRosterDraft(draft, current)
  if (isRosterDraftEmpty(remaining)) return { kind: 'clean', hosts: current }
  const partial = { kind: 'partial', hosts: current, draft: remaining, gateOff } as const
  if (gateOff) return { ...partial, rowErrors: {}, errorKey: `${ROSTER_ERROR_KEYS}.v2Unavailable` }
  if (!failure || !isRosterOpPending(remaining, failure.op))
    return { ...partial, rowErrors: {}, errorKey: `${ROSTER_ERROR_KEYS}.saveFailed` }
  return { ...partial, rowErrors: { [opRowKey(failure.op)]: opErrorKey(failure.code) }, errorKey: null }
}

const runUntilFailure = async (
  ops: readonly RosterOp[],
  exec: Steps['exec'],
): Promise<Readonly<{ op: RosterOp; code: string }> | null> => {
  for (const op of ops) {
    const code = await exec(op)
    if (code) return { op, code }
  }
  return null
}

export const isRosterOpPending = ({ added, removed, checkEdits }: RosterDraft, op: RosterOp): boolean => {
  switch (op.kind) {
    case 'add':
      return added.some(({ email }) => email === op.email)
    case 'check':
      return op.hostKey in checkEdits
    case 'remove':
      return removed.some(({ hostKey }) => hostKey === op.hostKey)
  }
}

const opRowKey = (op: RosterOp): string => (op.kind === 'add' ? draftRowKey(op.email) : op.hostKey)

const opErrorKey = (code: string): string =>
  code === 'scheduling_invite_cap_exceeded' ? `${ROSTER_ERROR_KEYS}.inviteCapExceeded` : hostErrorKey(code)
