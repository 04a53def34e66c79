// Reads what the user can spend on the assistant: credits of the account and, in an organisation, those that it has
// assigned.

import { getLogger } from '#main/foundation/logger.ts'
import { isRecord, textOf } from '#shared/outside-values.ts'
import type { CreditSummary } from '#shared/types/session.ts'
import { askBackend, type BackendAccess } from '../backend-request.ts'
import { extractJsonBody } from '../json-answer.ts'
import { safeMessageOf } from '../sign-in/log-outlines.ts'
import type { Membership } from './membership.ts'

/**
 * The common form of both answers. `orgQuota` stays unchecked until `readQuota` looks at it.
 */
type Credits = Readonly<{ remaining: number; orgPoolStatus: string; orgQuota?: unknown }>
type Quota = Readonly<{ limit: number; remaining: number }>

/**
 * `amount` is the field of the answer that holds the figure. It differs between the two endpoints,
 * which `readCredits` otherwise treats alike.
 */
const OF_ORGANISATION = {
  name: 'Credit availability',
  path: '/api/credit_audit/availability',
  amount: 'remaining',
}
const OF_ACCOUNT = { name: 'Credit balance', path: '/api/payment/get_credit_balance', amount: 'balance' }

const log = getLogger('main')

/** Null when the backend does not tell. */
export const readCreditSummary = async (
  backend: BackendAccess,
  membership: Membership | undefined,
): Promise<CreditSummary | null> => {
  // Without a membership both flags are false, so the account's own balance is read.
  const { isTeamOrEnterpriseOrg = false, orgCreditQuotaAvailable = false } = membership ?? {}
  if (isTeamOrEnterpriseOrg && orgCreditQuotaAvailable) {
    const credits = await readCredits(backend, OF_ORGANISATION)
    // If the organisation's endpoint gives nothing usable, the code goes on to the account balance
    // instead of returning null.
    if (credits) return summarize(credits, true)
  }
  const credits = await readCredits(backend, OF_ACCOUNT)
  if (!credits) return null
  const { remaining, orgPoolStatus } = credits
  // `orgQuota` is deliberately not passed on, so this path never shows an assigned quota even if
  // the answer contains one. The pool status is blanked for users outside such an organisation.
  return summarize(
    { remaining, orgPoolStatus: isTeamOrEnterpriseOrg ? orgPoolStatus : '' },
    isTeamOrEnterpriseOrg,
  )
}

const readCredits = async (
  backend: BackendAccess,
  { name, path, amount }: typeof OF_ACCOUNT,
): Promise<Credits | undefined> => {
  // `void` makes the result undefined, so `return giveUp(...)` logs the reason and ends the
  // function in one step.
  const giveUp = (reason: string) => void log.warn(`[UserInfo] ${name} ${reason}`)
  try {
    const client = await askBackend(backend, path)
    if (!client.ok) return giveUp(`HTTP error status:${client.status}`)
    const { status, data } = extractJsonBody(client) ?? {}
    const answer = isRecord(data) ? data : {}
    const remaining = answer[amount]
    // The amount must be a number. A text such as '7' is refused, which sends an organisation's
    // member on to the account balance.
    if (status !== 0 || typeof remaining !== 'number') return giveUp(`unavailable status:${status}`)
    return { remaining, orgPoolStatus: textOf(answer.org_pool_status), orgQuota: answer.org_quota }
  } catch (error) {
    return giveUp(`fetch failed reason:${safeMessageOf(error)}`)
  }
}

const summarize = (
  { remaining, orgPoolStatus, orgQuota }: Credits,
  isInOrganisation: boolean,
): CreditSummary => {
  const accountCreditBalance = wholeCredits(remaining)
  const quota = readQuota(orgQuota)
  const orgPoolAvailable = orgPoolStatus === 'shared_pool'
  const orgPoolExhausted = orgPoolStatus === 'exhausted'
  // An exhausted pool makes the assigned credits worthless, so they count as 0 even if the quota
  // has some left.
  const orgAssignedAvailable = quota && !orgPoolExhausted ? quota.remaining : 0
  // Both parts are rounded before they are added: a balance of 12.6 becomes 13, a quota of 100
  // with 40 used leaves 60, and the sum is 73.
  const displayAmount = accountCreditBalance + orgAssignedAvailable
  // Credits that can be spent decide first, then a quota or pool that is used up, then a shared
  // pool without a figure of its own. So 'unavailable' needs an amount of 0 and a user in an
  // organisation.
  const displayState = (): CreditSummary['displayState'] => {
    if (!isInOrganisation || displayAmount > 0) return 'amount'
    if (quota || orgPoolExhausted) return 'unavailable'
    return orgPoolAvailable ? 'shared_pool' : 'amount'
  }
  return {
    displayState: displayState(),
    displayAmount,
    accountCreditBalance,
    hasOrgQuota: quota !== undefined,
    orgAssignedAvailable,
    orgAssignedQuota: quota?.limit ?? 0,
    orgPoolAvailable,
    orgPoolExhausted,
  }
}

/** Reads a quota. The backend has named its fields differently over time. */
const readQuota = (quota: unknown): Quota | undefined => {
  if (!isRecord(quota)) return undefined
  // `??` passes over null and undefined but not 0. `{ limit: null, quota: '50' }` gives 50, while
  // `{ limit: 0, quota: 50 }` gives 0 and therefore no quota.
  const limit = Number(quota.limit ?? quota.quota ?? quota.effective_quota ?? 0)
  if (!Number.isFinite(limit) || limit <= 0) return undefined
  const used = positiveOrZero(quota.used ?? quota.consumed ?? quota.used_this_period)
  // A remainder that the backend states wins, even if it is 0. Otherwise it is the limit minus the
  // use, and `wholeCredits` raises a negative result to 0.
  const remaining = quota.remaining ?? quota.available ?? limit - used
  return { limit: wholeCredits(limit), remaining: wholeCredits(remaining) }
}

const positiveOrZero = (value: unknown): number => {
  // `Number` accepts numeric texts and turns undefined or words into NaN, which becomes 0 below,
  // as do infinite and negative values.
  const number = Number(value)
  return Number.isFinite(number) ? Math.max(0, number) : 0
}

const wholeCredits = (value: unknown): number => Math.round(positiveOrZero(value))
