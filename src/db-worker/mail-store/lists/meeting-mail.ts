import type { EmailRow } from '#shared/types/email.ts'
import { type EmailTableRow, rowToEmail } from '../core/email-record.ts'
import type { StoreContext } from '../core/store-context.ts'
import { HAS_INVITATION } from '../file/schema.ts'

export const meetingMail = (store: StoreContext) => ({
  /** The mail whose invitation names the meeting, without bodies. Not from spam, where a forged sender would be. */
  listMeetingMail: (accountId: string, uid: string): readonly EmailRow[] =>
    store
      .all<EmailTableRow>(
        `SELECT * FROM emails INDEXED BY idx_emails_invitation
        WHERE account_id = ? AND ${HAS_INVITATION} AND instr(extras_json, ?) > 0
          AND NOT EXISTS (SELECT 1 FROM email_folders held JOIN folder_kinds kind USING (account_id, folder_id)
            WHERE held.email_id = emails.id AND held.account_id = emails.account_id AND kind.is_spam = 1)`,
        accountId,
        JSON.stringify(uid),
      )
      .map(row => rowToEmail(row))
      .filter(({ calendarInvitation }) => calendarInvitation?.uid === uid),
})
