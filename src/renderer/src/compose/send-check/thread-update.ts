import { isFromSelf } from '#shared/mail/addresses.ts'
import type { SendCheckThreadUpdate } from '#shared/send-check/draft.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { describeMessage } from './body-text.ts'

/** The newest message that somebody else has sent into the conversation since the user began to answer. */
export const sendCheckThreadUpdate = (
  original: EmailRow | null,
  startedAt: number,
  messages: readonly EmailRow[],
  selfAddresses: readonly string[],
): SendCheckThreadUpdate | null => {
  if (!original?.threadId) return null
  const isUpdate = (email: EmailRow) =>
    email.accountId === original.accountId &&
    email.threadId === original.threadId &&
    email.id !== original.id &&
    !email.isDraft &&
    !isFromSelf(email.from, selfAddresses) &&
    // A date that is none fails the comparison too.
    Date.parse(email.date) > startedAt
  const [newest] = messages.filter(isUpdate).sort((a, b) => Date.parse(b.date) - Date.parse(a.date))
  return newest ? { ...describeMessage(newest), date: newest.date } : null
}
