/*
 * Provokes two real SQLite write failures and checks that `answerMail` answers both with a German
 * message. The error is rebuilt from its serialized form before it is thrown, so it must still be
 * recognized without SQLite's own error object.
 */
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterEach, expect, test } from 'vitest'
import { serializeError } from '#db-worker/serialize-error.ts'
import { initMainI18n } from '#main/foundation/translations.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { answerMail } from './mail-calls.ts'

// The test switches the language, so later tests need it set back.
afterEach(() => initMainI18n('en-US'))

test.each(['full disk', 'database that another program holds'])(
  'a user who sends with a %s gets an error in their own language',
  async obstacle => {
    initMainI18n('de-DE')
    const path = join(temporaryFolder(), 'mail.db')
    const database = new DatabaseSync(path)
    afterUse(() => database.close())
    database.exec('CREATE TABLE mail (body)')
    // The table already fills both pages, so the large insert finds no room.
    if (obstacle === 'full disk') database.exec('PRAGMA max_page_count = 2')
    else {
      const other = new DatabaseSync(path)
      afterUse(() => other.close())
      // The second connection keeps the write lock, so the insert is refused.
      other.exec('BEGIN IMMEDIATE')
    }
    const send = () => {
      try {
        database.exec('INSERT INTO mail VALUES (zeroblob(100000))')
      } catch (error) {
        throw Object.assign(new Error(), serializeError(error))
      }
    }
    const mailService = { waitForOpening: async () => undefined } as unknown as MailService
    expect(await answerMail(mailService, 'send', send)).toMatchObject({
      success: false,
      error: { message: expect.stringContaining('Datenträger voll') },
    })
  },
)
