/*
 * Lists the user's accounts with as much detail as the query asks for, counts unread mail, removes
 * accounts and changes how a mailbox presents its sender. Routes that act on one account first
 * find it by provider and address, then work with its `accountId`. Sender settings are kept apart
 * from the accounts, in a map by that id.
 */
import { z } from 'zod'
import { sameEmail } from '#shared/mail/addresses.ts'
import { SENDER_NAME_MAX } from '#shared/mail/limits.ts'
import { ok, Refusal, refusal } from '../../answers.ts'
import { accountRecord, countsOf, sendAsOf } from '../../mail/account-record.ts'
import {
  allAccounts,
  findAccountByAddress,
  removeAccount,
  type SenderSettings,
  senderSettings,
} from '../../mail/accounts.ts'
import { imapPasswords } from '../../mail/imap/imap-passwords.ts'
import type { MailAccount } from '../../mail/mail-account.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { userRoute } from '../../router.ts'
import type { UserStore } from '../../store/user-store.ts'

const ACCOUNTS = '/api/vu-zodar/mailbox/accounts'

/**
 * IMAP accounts are not accepted here, as they are removed under an address of their own.
 */
const Removal = z.object({ platform: z.enum(['gmail', 'outlook']) })
const OfAccount = z.object({ platform: z.string(), account_email: z.string() })
const PreferredFrom = OfAccount.extend({ from_address: z.string().trim().nullable() })
/** A sender name must not contain control characters, because it is written into a header. */
const SenderName = OfAccount.extend({
  sender_name: z
    .string()
    .trim()
    .max(SENDER_NAME_MAX)
    .regex(/^\P{Cc}*$/u),
})

/**
 * Throws instead of returning nothing, so callers can use the result directly and nothing is
 * changed for an unknown mailbox.
 */
const requireAccount = (store: UserStore, provider: string, address: string): MailAccount => {
  const account = findAccountByAddress(store, provider, address)
  if (!account) throw new Refusal(404, 'account_not_found', 'This mailbox is not connected')
  return account
}

const changeSender = (store: UserStore, { accountId }: MailAccount, change: SenderSettings): void => {
  const settings = store.of(senderSettings)
  // Merged into what is stored, so that setting the name keeps the preferred address and the other
  // way round.
  settings.set(accountId, { ...settings.get(accountId), ...change })
}

/**
 * Maps folder ids to unread counts, for the mailbox's listed folders only.
 */
const unreadCountsOf = (mailbox: Mailbox) =>
  Object.fromEntries(mailbox.listedFolders.map(folder => [folder.id, countsOf(mailbox, folder).unread_count]))

export default [
  /**
   * Lists the accounts. With `client_imap`, folders of IMAP mailboxes are left out, because the device reads
   * them itself.
   */
  userRoute(`GET ${ACCOUNTS}`, async ({ query }, store) => {
    // Has to finish before the records are built, because a stored password that cannot be read
    // makes its account ask for a new sign-in, even in the first list after a start.
    await store.of(imapPasswords).prepareStored()
    // Only the exact text `true` switches an option on; `1` or an empty value does not.
    const isSet = (name: string) => query.get(name) === 'true'
    const accounts = allAccounts(store).map(account =>
      accountRecord(store, account, {
        folders: isSet('include_folders') && !(account.provider === 'imap' && isSet('client_imap')),
        groups: isSet('include_groups'),
        stats: isSet('include_mailbox_stats'),
      }),
    )
    return ok({ accounts })
  }),

  /** Counts unread mail in every sample mailbox, whatever `client_imap` says, because no device can do so. */
  userRoute('GET /api/vu-zodar/mailbox/folders/unread-counts', (_, store) => {
    const { all } = store.of(mailboxes)
    // One moment for the whole answer, so all mailboxes carry the same time.
    const now = new Date().toISOString()
    return ok({
      counts: Object.fromEntries(all.map(mailbox => [mailbox.accountId, unreadCountsOf(mailbox)])),
      computed_at: Object.fromEntries(all.map(({ accountId }) => [accountId, now])),
    })
  }),

  userRoute(`DELETE ${ACCOUNTS}/{address}`, (request, store) => {
    const { platform } = request.readQuery(Removal)
    removeAccount(store, requireAccount(store, platform, request.parameters.address).accountId)
    return ok()
  }),

  userRoute(`POST ${ACCOUNTS}/preferred-from`, (request, store) => {
    const { platform, account_email: address, from_address: asked } = request.readBody(PreferredFrom)
    const account = requireAccount(store, platform, address)
    // Three outcomes: `null` or a blank address clears the preference, a known identity gives its
    // address as the mailbox spells it, and an unknown one gives `undefined`, which is refused
    // below.
    const stored = asked
      ? sendAsOf(account).find(identity => sameEmail(identity.address, asked))?.address
      : null
    if (stored === undefined)
      return refusal(400, 'invalid_from_address', 'This mailbox cannot send as that address')
    changeSender(store, account, { preferredFromAddress: stored })
    return ok({ preferred_from_address: stored })
  }),

  userRoute(`POST ${ACCOUNTS}/sender-name`, (request, store) => {
    const { platform, account_email: address, sender_name: name } = request.readBody(SenderName)
    // A name of nothing but spaces is trimmed to an empty one and stored as `null`, which removes
    // the name; the answer still returns the trimmed text.
    changeSender(store, requireAccount(store, platform, address), { senderName: name || null })
    return ok({ sender_name: name })
  }),
]
