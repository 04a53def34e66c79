import { accountEmailFromAccountId } from '#shared/mail/account-ids.ts'
import { isFromSelf } from '#shared/mail/addresses.ts'

type Invitation = Readonly<{
  organizerEmail: string | null | undefined
  /** Of the mailbox that received it. */
  accountId: string
  selfAddresses?: readonly string[]
  /** Absent where nobody looks for the event; empty when the invitation names none. */
  uid?: string | null | undefined
  method: string
  cancelled: boolean
  pending: boolean
}>

/** For an invitation in a message, whose event need not be in any calendar yet. */
export const resolveInvitationRsvp = ({
  organizerEmail,
  accountId,
  selfAddresses = [],
  uid,
  method,
  cancelled,
  pending,
}: Invitation): Readonly<{ isOrganizerViewer: boolean; canRsvp: boolean }> => {
  const ownAddresses = [accountEmailFromAccountId(accountId), ...selfAddresses]
  const isOrganizerViewer = isFromSelf(organizerEmail, ownAddresses)
  const namesNoEvent = uid !== undefined && !uid?.trim()
  const isOpenRequest = method === 'REQUEST' && !cancelled && pending
  return { isOrganizerViewer, canRsvp: !isOrganizerViewer && isOpenRequest && !namesNoEvent }
}
