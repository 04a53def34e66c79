// Keeps sent mail that no server has, while its database is deleted and created again. The mail waits beside the cache,
// so neither an opening that fails nor the end of the process loses it.

import { join } from 'node:path'
import { type UserJsonFile, userJsonFile } from '#main/foundation/user-json-file.ts'
import { wireList } from '#shared/read-fields.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { SqliteStorageProxy } from '../database/store-proxies.ts'
import type { MailboxContext } from './mailbox-context.ts'

const fileOf = ({ getDatabaseOptions }: MailboxContext, userId: string): UserJsonFile =>
  userJsonFile({
    folder: join(getDatabaseOptions().baseDir, 'sent-copies'),
    userId,
    schema: 1,
    tag: '[SentCopies]',
  })

// The rows are taken as they are, because only this device writes the file.
const readEmails = async (file: UserJsonFile): Promise<readonly EmailRow[]> =>
  wireList((await file.read())?.emails) as readonly EmailRow[]

export const putSentCopiesAside = async (
  mailbox: MailboxContext,
  userId: string,
  emails: readonly EmailRow[],
): Promise<void> => {
  if (emails.length === 0) return
  const file = fileOf(mailbox, userId)
  // Copies that could not be stored after an earlier clearing are nowhere else, so they stay in the file.
  const copies = new Map([...(await readEmails(file)), ...emails].map(email => [email.id, email]))
  await file.write({ emails: [...copies.values()] })
}

/**
 * Stores the copies again. Called at each opening, and never fails: what could not be stored waits for the next one.
 */
export const takeSentCopiesBack = async (
  mailbox: MailboxContext,
  userId: string,
  storage: SqliteStorageProxy,
): Promise<void> => {
  try {
    const file = fileOf(mailbox, userId)
    const emails = await readEmails(file)
    if (emails.length === 0) return
    for (const email of emails) await storage.setEmail(email, email.folders)
    await file.write({ emails: [] })
  } catch (error) {
    mailbox.log.warn('takeSentCopiesBack failed', { reason: error })
  }
}
