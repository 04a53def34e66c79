import { accountEmailFromAccountId } from '#shared/mail/account-ids.ts'
import { MESSAGE_GONE_CODE } from '../gates/message-gates.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import type { messageReads } from './read-message.ts'

const action = 'confirmAbsentFromFolder'

export const absentMessages = (
  { direct }: MailApi,
  { readEmail }: Pick<ReturnType<typeof messageReads>, 'readEmail'>,
) => ({
  /**
   * Returns those of the messages that an IMAP folder no longer contains. Rejects when this cannot be
   * checked, since the caller deletes them.
   */
  async confirmAbsentFromFolder(
    accountId: string,
    folderId: string,
    emailIds: readonly string[],
  ): Promise<readonly string[]> {
    const served = await direct._direct(accountId, action, imap => imap.absentFrom(folderId, emailIds))
    if (served) return served.value
    // After a sign-out.
    if (!direct.runtime())
      throw new MailApiError({ message: `${action}: no mailbox is open`, code: 'provider_unavailable' })

    // The backend has no request for this. An id belongs to a message in its folder, so a message that
    // cannot be read under it has left.
    const accountEmail = accountEmailFromAccountId(accountId)
    const absent: string[] = []
    for (const emailId of emailIds) {
      const isThere = await readEmail({ emailId, accountId, accountEmail, folderId }).then(
        () => true,
        error => {
          if (error instanceof MailApiError && error.code === MESSAGE_GONE_CODE) return false
          throw error
        },
      )
      if (!isThere) absent.push(emailId)
    }
    return absent
  },
})
