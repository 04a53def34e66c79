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
   * Those of the messages that the folder of an IMAP mailbox no longer holds. The caller deletes them, so it fails
   * when nobody can look.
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

    // The backend has no such question. An id is that of a message in its folder, so one that it can't read has left.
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
