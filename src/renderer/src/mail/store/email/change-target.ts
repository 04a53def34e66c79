import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { EmailContext } from './context.ts'

type ChangeTarget = Readonly<{ row: EmailRow; account: Account }>

export const changeTarget = ({ isScheduledView, findEmailRow, findAccount, log }: EmailContext) => ({
  /** The row and account that a change applies to. Null ends the change; the log says why. */
  resolveAccountForEmail(emailId: string): ChangeTarget | null {
    if (isScheduledView.value) return null
    const abort = (reason: string): null => {
      log.error(`[EmailStore] Mutation aborted reason:${reason} email_id:${emailId}`)
      return null
    }
    const row = findEmailRow(emailId)
    if (!row) return abort('row_not_found')
    if (!row.accountId) return abort('row_missing_account_id')
    const account = findAccount(row.accountId)
    return account ? { row, account } : abort(`account_not_registered account_id:${row.accountId}`)
  },
})
