import { accountEmailFromAccountId } from '#shared/mail/account-ids.ts'
import { isFromSelf } from '#shared/mail/addresses.ts'

type Invitation = Readonly<{
  organizerEmail: string | null | undefined
  /** The mailbox that received the invitation. */
  accountId: string
  selfAddresses?: readonly string[]
  /** The event's identifier: empty when the invitation names none, absent where nobody looks for the event. */
  uid?: string | null | undefined
  method: string
  cancelled: boolean
  pending: boolean
}>

/** Whether the user may answer an invitation in a message. Its event need not be in any calendar yet. */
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
