// Removes an account on the server. Where the answer leaves open what has happened, the account list decides.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import type { AccountRemoval, RemovalConfirmState } from '#shared/types/account-removal.ts'
import { captureSessionLease, type MailboxLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/**
 * Pause in milliseconds between the two list reads, so a list that lags behind the removal gets a
 * second chance.
 */
const SECOND_READ_DELAY_MS = 1000

/**
 * Has an entry for each confirmation state except `absent`. `isUnprovenRemoval` takes its codes
 * from here too, so a state added here is recognised there.
 */
const UNPROVEN = {
  present: { code: 'account-remove-still-present', message: 'The mailbox is still connected' },
  unknown: { code: 'account-remove-unconfirmed', message: 'The removal of the mailbox is not confirmed' },
} as const

export const removalKeyOf = ({ platform, email }: AccountRemoval): string =>
  `${platform}:${email}`.toLowerCase()

export const isUnprovenRemoval = (error: unknown): boolean =>
  error instanceof MailApiError && Object.values(UNPROVEN).some(({ code }) => code === error.code)

/** Removes the account. A removal that may have worked is repeated only when the user knows that it has not. */
export const removeOnServer = async (mailbox: MailboxContext, removal: AccountRemoval): Promise<void> => {
  const { unconfirmedAccountRemovals: unconfirmed, api, log } = mailbox
  const key = removalKeyOf(removal)
  const isSameSession = captureSessionLease(mailbox)
  // Ends well only when the list no longer shows the account. Otherwise it remembers the state,
  // which decides what the next call for the same key may do, and throws the matching error.
  const requireAbsence = async (): Promise<void> => {
    const state = await _confirmAccountRemoved(mailbox, removal, isSameSession)
    if (state !== 'absent') {
      unconfirmed.set(key, state)
      throw new MailApiError(UNPROVEN[state])
    }
    unconfirmed.delete(key)
  }

  // After `unknown`, a further call only reads the list again. After `present` it does the same,
  // unless `retryConfirmed` is set, and then the removal is sent once more.
  const earlier = unconfirmed.get(key)
  if (earlier === 'unknown' || (earlier === 'present' && !removal.retryConfirmed)) return requireAbsence()
  unconfirmed.delete(key)
  try {
    // The caller deletes the login on this device with the rest of the local traces.
    await api.removeAccount(removal, async () => undefined)
  } catch (error) {
    // After a session change the list would speak for another sign-in, so the first error stands.
    if (!isAmbiguous(error) || !isSameSession()) throw error
    await requireAbsence()
    log.info('removeAccount reconciled', { platform: removal.platform })
  }
}

const isAmbiguous = (error: unknown): boolean => {
  if (error instanceof VURaziError)
    return ['ConnectionTimeout', 'NetworkError'].includes(error.errorCode) || isAmbiguousStatus(error.status)
  if (!(error instanceof MailApiError)) return false
  // Older servers say with HTTP 200 and such an envelope that they know no such account.
  const isInvalidRequest =
    (error.status === -1 || error.status === -2) && (!error.code || error.code === 'account-response-invalid')
  return isInvalidRequest || isAmbiguousStatus(error.httpStatus)
}

/**
 * A 404 may mean that the account has already gone; a 408 or a 5xx may follow a removal that went
 * through. A missing status counts as 0 and is not ambiguous.
 */
const isAmbiguousStatus = (status = 0): boolean => status === 404 || status === 408 || status >= 500

/**
 * Reports `present` only when both reads have seen the account. One `present` and one `unknown`,
 * in either order, give `unknown`, and a single `absent` settles it.
 */
const _confirmAccountRemoved = async (
  mailbox: MailboxContext,
  removal: AccountRemoval,
  isSameSession: MailboxLease,
): Promise<RemovalConfirmState> => {
  const first = await readListing(mailbox, removal, isSameSession)
  if (first === 'absent' || !isSameSession()) return first
  await new Promise<void>(resolve => mailbox.accountsClock.startTimer(SECOND_READ_DELAY_MS, resolve))
  const second = await readListing(mailbox, removal, isSameSession)
  return second === 'present' ? first : second
}

const readListing = async (
  { api, log }: MailboxContext,
  { email, platform }: AccountRemoval,
  isSameSession: MailboxLease,
): Promise<RemovalConfirmState> => {
  if (!isSameSession()) return 'unknown'
  try {
    const listed = await api.listAccounts()
    // Checked again after the wait, because the answer may arrive in a later session.
    if (!isSameSession()) return 'unknown'
    const isListed = listed.some(
      account => sameEmail(account.email, email) && account.platform.toLowerCase() === platform.toLowerCase(),
    )
    return isListed ? 'present' : 'absent'
  } catch (error) {
    // A failed read proves neither state, so it becomes `unknown` and does not reject.
    log.warn('removeAccount confirmation failed', { reason: error })
    return 'unknown'
  }
}
