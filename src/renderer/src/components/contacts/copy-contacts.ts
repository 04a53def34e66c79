// Contacts as text for the clipboard, in the form in which address fields take them.

import { writeClipboardText } from '#renderer/core/clipboard.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { showToast } from '#renderer/core/toasts.ts'
import { foldAddress, isCalendarAddress, isFromSelf } from '#shared/mail/addresses.ts'
import { parseContact, quoteDisplayName } from '#shared/mail/recipients.ts'

export type CopyContact = Readonly<{ email: string; name?: string | undefined }>

const NEEDS_QUOTES = /[",;<>()[\]:\\]/

export const formatContactForClipboard = ({ email, name = '' }: CopyContact): string => {
  const [address, shownName] = [email.trim(), name.trim()]
  if (!shownName || shownName.includes('@')) return address
  return `${NEEDS_QUOTES.test(shownName) ? quoteDisplayName(shownName) : shownName} <${address}>`
}

export const formatContactsForClipboard = (contacts: readonly CopyContact[]): string =>
  contacts.map(formatContactForClipboard).join(', ')

/** Keeps one contact for each address, in order, with the first name that somebody gave. */
export const dedupeContacts = (
  contacts: readonly CopyContact[],
  ownAddresses: readonly string[] = [],
): readonly CopyContact[] => {
  const found = new Map<string, CopyContact>()
  for (const { email, name } of contacts) {
    const key = foldAddress(email)
    if (!key.includes('@') || isFromSelf(key, ownAddresses)) continue
    const known = found.get(key) ?? { email: email.trim() }
    found.set(key, { ...known, name: known.name || name?.trim() || undefined })
  }
  return [...found.values()]
}

type EventPeople = Readonly<{
  organizerEmail?: string | null
  organizerName?: string | null
  attendees: readonly CopyContact[]
  selfEmail?: string | null
}>

/** Lists everybody but the user who takes part in an event. Meeting rooms are left out: they read no mail. */
export const collectEventContactsForCopy = (event: EventPeople): readonly CopyContact[] => {
  const { organizerEmail, organizerName, attendees, selfEmail } = event
  const organizer = organizerEmail ? [{ email: organizerEmail, name: organizerName ?? undefined }] : []
  const people = [...organizer, ...attendees].filter(({ email }) => !isCalendarAddress(email))
  return dedupeContacts(people, selfEmail ? [selfEmail] : [])
}

export const collectMailContactsForCopy = (recipients: readonly string[]): readonly CopyContact[] =>
  dedupeContacts(
    recipients.map(recipient => {
      const { address, name, hasDistinctName } = parseContact(recipient)
      return { email: address, name: hasDistinctName ? name : undefined }
    }),
  )

type CopyRequest = Readonly<{
  contacts: readonly CopyContact[]
  /** The control from which the user copies. */
  via: string
  /** Addresses alone, or with the names. */
  format: 'address' | 'list'
  field: string
}>

type ContactCopy = Readonly<{ copyContacts: (request: CopyRequest) => Promise<boolean> }>

export const useContactCopy = (): ContactCopy => {
  const { track } = useTracking()

  /** Copies contacts and returns whether that has worked. */
  const copyContacts = async ({ contacts, via, format, field }: CopyRequest): Promise<boolean> => {
    const copied = format === 'list' ? contacts : contacts.map(({ email }) => ({ email }))
    if (!(await writeClipboardText(formatContactsForClipboard(copied)))) return false
    const count = contacts.length
    const key = count > 1 ? 'contact.menu.copiedCount' : 'contact.popover.copied'
    showToast({ tone: 'success', text: i18n.global.t(key, { count }), logKey: key })
    track('mail_recipient_email_copied', { via, format, field, count })
    return true
  }
  return { copyContacts }
}
