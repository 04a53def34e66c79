import type { EmailRow } from '#shared/types/email.ts'
import { type EmailTableRow, rowToEmail } from '../core/email-record.ts'
import { IS_OUTSIDE_SPAM } from '../core/folder-kinds.ts'
import type { StoreContext } from '../core/store-context.ts'
import { HAS_INVITATION } from '../file/schema.ts'

export const meetingMail = (store: StoreContext) => ({
  /**
   * Lists the mail whose invitation names the meeting, without bodies. Leaves out spam, which can have a
   * forged sender.
   */
  listMeetingMail: (accountId: string, uid: string): readonly EmailRow[] =>
    store
      .all<EmailTableRow>(
        `SELECT * FROM emails INDEXED BY idx_emails_invitation
        WHERE account_id = ? AND ${HAS_INVITATION} AND instr(extras_json, ?) > 0
          AND ${IS_OUTSIDE_SPAM}`,
        accountId,
        JSON.stringify(uid),
      )
      .map(row => rowToEmail(row))
      .filter(({ calendarInvitation }) => calendarInvitation?.uid === uid),
})
