import type { EmailRow } from '#shared/types/email.ts'
import { type EmailTableRow, rowToEmail } from '../core/email-record.ts'
import type { StoreContext } from '../core/store-context.ts'

export const meetingMail = (store: StoreContext) => ({
  /** The mail whose invitation names the meeting, without bodies. It reads every message of the account. */
  listMeetingMail: (accountId: string, uid: string): readonly EmailRow[] =>
    store
      .all<EmailTableRow>(
        'SELECT * FROM emails WHERE account_id = ? AND instr(extras_json, ?) > 0',
        accountId,
        JSON.stringify(uid),
      )
      .map(row => rowToEmail(row))
      .filter(({ calendarInvitation }) => calendarInvitation?.uid === uid),
})
