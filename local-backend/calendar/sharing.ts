// Stores with whom the user shares their main calendars. Nobody really gets access.

import { emailDomain, sameEmail } from '#shared/mail/addresses.ts'
import { accountTroubles, missingPermissions } from '../mail/accounts.ts'
import type { Mailbox } from '../mail/mailbox.ts'
import { mailboxes } from '../mail/mailboxes.ts'
import { SAMPLE_SHARES, type ShareRole } from '../sample/calendars/shares.ts'
import { calendarRefusal } from './calendar-refusal.ts'
import type { CalendarContext } from './calendars.ts'
import type { SharingGrant, SharingRole } from './event-shapes.ts'

/**
 * Keeps a list of shares for each connected Gmail or Outlook account and answers requests to list,
 * add, change and end them. Each request first finds its mailbox, which also checks permission and
 * sign-in, and then works on the list of that account. Lists start from the sample shares on first
 * use and are replaced as a whole, never changed in place. Adding and changing both go through
 * `put`, which checks the role against the provider.
 */
type Share = Readonly<{ id: string; email?: string; name?: string; role: ShareRole }>

/** The entry for everyone in the organisation, which always exists. */
const ORGANISATION_ID = 'organisation'

/** The roles that a person can get, with the provider's own names. */
const PERSON_ROLES: Readonly<Record<string, Readonly<Partial<Record<ShareRole, string>>>>> = {
  gmail: { freeBusyRead: 'freeBusyReader', read: 'reader', write: 'writer' },
  outlook: { freeBusyRead: 'freeBusyRead', limitedRead: 'limitedRead', read: 'read', write: 'write' },
}

export const sharing = ({ store }: CalendarContext) => {
  // The shares by account id. An account has no entry until sharesOf is first asked for it.
  const lists = new Map<string, readonly Share[]>()

  /** Finds the mailbox of a request. Without an address it is the Outlook one, if there is one. */
  const mailboxFor = (address?: string): Mailbox => {
    // IMAP accounts are left out here, so a request that names one gets the same 404 as an unknown
    // address.
    const connected = store.of(mailboxes).all.filter(({ provider }) => provider !== 'imap')
    const mailbox = address
      ? connected.find(({ owner }) => sameEmail(owner.address, address))
      : (connected.find(({ provider }) => provider === 'outlook') ?? connected[0])
    if (!mailbox) throw calendarRefusal(404, 'no_calendar_account', 'This account is not connected')
    // The order decides the answer when both troubles apply: a missing permission is reported as
    // 403 before the need to sign in again as 401.
    if (store.of(missingPermissions).get(mailbox.accountId)?.includes('calendar'))
      throw calendarRefusal(403, 'missing_scope', 'Vedovud may not see the calendars of this account')
    if (store.of(accountTroubles).get(mailbox.accountId)?.needsReauth)
      throw calendarRefusal(401, 'reconnect_required', 'Sign in to this account again')
    return mailbox
  }

  const sharesOf = ({ accountId, provider }: Mailbox): readonly Share[] => {
    // An empty list counts as known too, so the samples do not come back after the last share has
    // been ended.
    const known = lists.get(accountId)
    if (known) return known
    const people = provider === 'imap' ? [] : SAMPLE_SHARES[provider]
    // Only Outlook has the entry for the organisation. It starts with free/busy access and stands
    // first in the list.
    const shares = [
      ...(provider === 'outlook' ? [{ id: ORGANISATION_ID, role: 'freeBusyRead' } as const] : []),
      ...people.map(({ person, role }) => ({
        id: shareIdOf(person.address),
        email: person.address,
        name: person.name,
        role,
      })),
    ]
    lists.set(accountId, shares)
    return shares
  }

  const findShare = (mailbox: Mailbox, id: string): Share => {
    const share = sharesOf(mailbox).find(candidate => candidate.id === id)
    if (!share) throw calendarRefusal(404, 'permission_not_found', 'This calendar is no longer shared so')
    return share
  }

  /** Adds a share, or replaces the one with the same id. */
  const put = (mailbox: Mailbox, share: Share) => {
    // Checked before anything is stored, so a refused role leaves the list as it was. For example,
    // "limitedRead" is refused for Gmail, and "none" is accepted only for the organisation.
    if (!rolesFor(mailbox, share).some(([role]) => role === share.role))
      throw calendarRefusal(400, 'invalid_role', 'The provider does not know this role')
    const shares = sharesOf(mailbox)
    // A known share is replaced at its place, so the order of the list stays the same. A new one
    // goes to the end.
    const isKnown = shares.some(({ id }) => id === share.id)
    lists.set(
      mailbox.accountId,
      isKnown ? shares.map(known => (known.id === share.id ? share : known)) : [...shares, share],
    )
    return { account_email: mailbox.owner.address, permission: shareRecord(mailbox, share) }
  }

  return {
    listShares(address?: string) {
      const mailbox = mailboxFor(address)
      return {
        account_email: mailbox.owner.address,
        platform: mailbox.provider,
        editable: true,
        permissions: sharesOf(mailbox).map(share => shareRecord(mailbox, share)),
      }
    },

    shareWith({ email, role, account_email: address }: SharingGrant) {
      const mailbox = mailboxFor(address)
      if (sameEmail(email, mailbox.owner.address))
        throw calendarRefusal(400, 'invalid_email', 'This calendar is your own')
      const known = sharesOf(mailbox).find(share => share.id === shareIdOf(email))
      // The order of the spreads matters: `known` keeps the name and the spelling of the address
      // from the existing share, and the new role comes last so that it wins.
      return put(mailbox, { id: shareIdOf(email), email, ...known, role })
    },

    changeShare(id: string, { role, account_email: address }: SharingRole) {
      const mailbox = mailboxFor(address)
      return put(mailbox, { ...findShare(mailbox, id), role })
    },

    endShare(id: string, address?: string): void {
      const mailbox = mailboxFor(address)
      // findShare refuses an unknown id with 404, so ending the same share twice fails the second
      // time.
      if (findShare(mailbox, id).id === ORGANISATION_ID)
        throw calendarRefusal(400, 'not_removable', 'Give the organisation the role "none" instead')
      lists.set(
        mailbox.accountId,
        sharesOf(mailbox).filter(share => share.id !== id),
      )
    },
  }
}

/**
 * Lower case makes two spellings of an address the same share.
 */
const shareIdOf = (address: string): string => `user:${address.toLowerCase()}`

/**
 * Pairs of the role used here and the provider's name for it, such as "read" and "reader" for
 * Gmail. `put` compares the first, and shareRecord shows the second.
 */
const rolesFor = ({ provider }: Mailbox, { id }: Share): readonly (readonly [string, string])[] => [
  ...(id === ORGANISATION_ID ? [['none', 'none'] as const] : []),
  ...Object.entries(PERSON_ROLES[provider] ?? {}),
]

const shareRecord = (mailbox: Mailbox, share: Share) => {
  const { id, email, name, role } = share
  const isOrganisation = id === ORGANISATION_ID
  return {
    id,
    role,
    email,
    name,
    is_org_default: isOrganisation,
    is_removable: !isOrganisation,
    is_inside_organization: isOrganisation || emailDomain(email ?? '') === emailDomain(mailbox.owner.address),
    allowed_roles: rolesFor(mailbox, share).map(([, providerRole]) => providerRole),
  }
}
