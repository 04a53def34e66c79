// Writes what the owner has changed about the hosts of a booking link. Only the hosts that are read back afterwards say
// what is done: a write that failed can have reached the server, and one that succeeded can leave a switch to turn.

import type { SchedulingHost } from '#shared/types/scheduling.ts'
import { hostErrorKey } from '../error-keys.ts'
import { findCheckableCohost, findHostByAddress, hostIdentities, hostKeyOf } from './host-identity.ts'
import { draftRowKey, isRosterDraftEmpty, type RosterDraft } from './roster-draft.ts'

export type RosterOp =
  | Readonly<{
      kind: 'add'
      email: string
      /** Only for somebody whom the server has recognised. */
      check?: boolean
    }>
  | Readonly<{ kind: 'check'; hostKey: string; value: boolean }>
  | Readonly<{ kind: 'remove'; hostKey: string }>

export type RosterOutcome =
  | Readonly<{ kind: 'clean'; hosts: readonly SchedulingHost[] }>
  | Readonly<{
      kind: 'partial'
      hosts: readonly SchedulingHost[]
      /** What is still to do. */
      draft: RosterDraft
      /** Message keys by the key of the row. */
      rowErrors: Readonly<Record<string, string>>
      errorKey: string | null
      gateOff: boolean
    }>
  | Readonly<{ kind: 'unknown'; draft: RosterDraft; errorKey: string; gateOff: boolean }>

type Steps = Readonly<{
  /** Answers the code of a failure. */
  exec: (op: RosterOp) => Promise<string | null>
  /** Null when the hosts cannot be told. */
  reread: () => Promise<readonly SchedulingHost[] | null>
}>

/** The server has switched co-hosts off for this account. */
export const COHOST_V2_DISABLED_CODE = 'scheduling_cohost_v2_disabled'
export const ROSTER_ERROR_KEYS = 'calendar.scheduling.cohost.errors'

/** The host whose switch has to be turned to get to that value, if any. */
export const checkTarget = (
  hosts: readonly SchedulingHost[],
  hostKey: string,
  value: boolean,
): string | null => {
  const cohost = findCheckableCohost(hosts, hostKey)
  return cohost && cohost.check_availability !== value ? cohost.host_key : null
}

/** What a draft that was made against older hosts still has to do. */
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

/** The key of an invitation can be another one once the person has joined. */
const findRemovedHost = (
  hosts: readonly SchedulingHost[],
  hostKey: string,
  email: string,
): SchedulingHost | undefined =>
  hosts.find(host => hostIdentities(host).includes(`key:${hostKey}`)) ?? findHostByAddress(hosts, email)

/** In an order in which the link never has fewer calendars to go by than before or after. */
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
  // A server that has switched co-hosts off may list the hosts without what the draft is about. Nothing is done then.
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
