// Answers the three requests of the agent's embedded page. They reach only cached mail, and none of them rejects.

import { bareAddressOf } from '#shared/mail/addresses.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { HtmlScrubber } from './html-scrubber.ts'
import {
  type StrovaneEmailFull,
  type StrovaneEmailPreview,
  toStrovaneEmailFull,
  toStrovaneEmailPreview,
} from './page-email.ts'

/**
 * The code internal_error covers both a closed cache and anything thrown while the mail is read or
 * converted.
 */
export type BridgeFailureCode =
  'invalid_params' | 'unknown_account' | 'internal_error' | 'email_not_found' | 'cross_account_mismatch'

export type BridgeResult<Data> =
  | Readonly<{ ok: true; data: Data }>
  | Readonly<{ ok: false; error: Readonly<{ code: BridgeFailureCode; message: string }> }>

type BridgeAccount = Pick<Account, 'id' | 'email'>

export type BridgeMailbox = Readonly<{
  findAccountByEmail(address: string): BridgeAccount | undefined
  findAccountById(accountId: string): BridgeAccount | undefined
  /** Returns the message with its body. Rejects while no cache is open. */
  readEmail(emailId: string): Promise<EmailRow | null>
  /**
   * Receives the original error, while the page gets only a fixed text.
   */
  onReadFailed(error: unknown): void
  /** Called when the message belongs to another account of the user than the page has named. */
  onAliasResolved(requested: BridgeAccount, resolved: BridgeAccount, emailId: string): void
}>

/** Reads the page's parameters in a form that can be compared. Empty for missing ones. */
export const readBridgeParams = (params: unknown): Readonly<{ address: string; emailId: string }> => {
  const { accountEmail, emailId } = recordOf(params)
  // The id is trimmed, so one of nothing but spaces becomes empty and is refused as
  // invalid_params.
  return { address: bareAddressOf(textOf(accountEmail)), emailId: textOf(emailId).trim() }
}

/**
 * The const assertion keeps ok as the literal false, so the result fits the failure branch of
 * BridgeResult for every kind of data.
 */
export const bridgeFail = (code: BridgeFailureCode, message: string) =>
  ({ ok: false, error: { code, message } }) as const

/** Returns the account of the message: the requested one, or another one of the user. */
export const resolveBridgeAccount = (
  { accountId }: Pick<EmailRow, 'accountId'>,
  requested: BridgeAccount,
  { findAccountById }: Pick<BridgeMailbox, 'findAccountById'>,
): BridgeAccount | undefined => {
  if (!accountId) return undefined
  // Hands back the very object that was passed in, because answerWithEmail compares by identity to
  // detect another account.
  return accountId === requested.id ? requested : findAccountById(accountId)
}

/**
 * Only here does the type demand isCacheOpen. A closed cache is then answered without a read, and
 * onReadFailed is not called.
 */
export const runPreviewEmailBridge = (
  params: unknown,
  mailbox: BridgeMailbox & Readonly<{ isCacheOpen: () => boolean }>,
): Promise<BridgeResult<StrovaneEmailPreview>> =>
  answerWithEmail(params, mailbox, email => toStrovaneEmailPreview(email))

export const runOpenEmailBridge = (
  params: unknown,
  mailbox: BridgeMailbox,
  window: Readonly<{
    restoreMainWindow: () => void
    openEmailReaderModal: (emailId: string, accountId: string) => void
  }>,
): Promise<BridgeResult<Readonly<{ opened: true }>>> =>
  answerWithEmail(params, mailbox, (email, account) => {
    window.restoreMainWindow()
    // Uses the account that owns the message, which can differ from the one the page has named.
    window.openEmailReaderModal(email.id, account.id)
    return { opened: true } as const
  })

export const runReadEmailBridge = (
  params: unknown,
  mailbox: BridgeMailbox,
  scrubber: Pick<HtmlScrubber, 'scrub'>,
): Promise<BridgeResult<StrovaneEmailFull>> =>
  answerWithEmail(params, mailbox, email => toStrovaneEmailFull(email, scrubber))

/**
 * The checks run in a fixed order, and the first that fails decides the code: parameters, account,
 * cache, message, owner. Only then does the work run, with the resolved account.
 */
const answerWithEmail = async <Data>(
  params: unknown,
  mailbox: BridgeMailbox & Readonly<{ isCacheOpen?: () => boolean }>,
  work: (email: EmailRow, account: BridgeAccount) => Data | Promise<Data>,
): Promise<BridgeResult<Data>> => {
  const { address, emailId } = readBridgeParams(params)
  if (!address || !emailId) return bridgeFail('invalid_params', 'accountEmail and emailId are required')
  const requested = mailbox.findAccountByEmail(address)
  if (!requested) return bridgeFail('unknown_account', 'accountEmail is not registered on this desktop')
  // Compared with false, because the check is optional: a mailbox without it yields undefined and
  // must go on to the read.
  if (mailbox.isCacheOpen?.() === false) return bridgeFail('internal_error', 'mail cache unavailable')
  try {
    const email = await mailbox.readEmail(emailId)
    if (!email) return bridgeFail('email_not_found', 'email not present in local cache')
    const account = resolveBridgeAccount(email, requested, mailbox)
    if (!account) {
      return bridgeFail('cross_account_mismatch', 'email does not belong to the requested account')
    }
    if (account !== requested) mailbox.onAliasResolved(requested, account, emailId)
    // The await must stay within the try. Otherwise a rejected conversion would skip the catch and
    // reject the page's request instead of becoming internal_error.
    return { ok: true, data: await work(email, account) }
  } catch (error) {
    mailbox.onReadFailed(error)
    return bridgeFail('internal_error', 'failed to read cache')
  }
}
