import { DatabaseSync } from 'node:sqlite'
import { afterEach, expect, test } from 'vitest'
import { serializeError } from '#db-worker/serialize-error.ts'
import { initMainI18n } from '#main/foundation/translations.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import { answerMail } from './mail-calls.ts'

afterEach(() => initMainI18n('en-US'))

test('whoever sends with a full disk reads so in the own language', async () => {
  initMainI18n('de-DE')
  const database = new DatabaseSync(':memory:')
  database.exec('CREATE TABLE mail (body); PRAGMA max_page_count = 2')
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
})
