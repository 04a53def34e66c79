/*
 * Checks that a draft survives the end of the application while its upload is in trouble. The
 * answer to the first upload is lost, newer words are saved locally, and the process quits or is
 * killed. After a restart the pending text must still be there, and once the upload may proceed,
 * the server must hold one draft with the last words.
 */
import { expect, test } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { isDraft } from '#local-backend/mail/sending/drafts.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { startApp } from './support/app/start-app.ts'
import { composeData } from './support/compose-data.ts'
import { dataOf } from './support/data-of.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'
import { SAVE_ROUTE } from './support/queue/open-composer.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

test.each(['quit', 'kill'] as const)(
  'the latest text before a %s reaches the one draft on the server, although the answer to its upload was lost',
  async end => {
    const browser = createUserBrowser()
    const app = await startApp({ environment: browser.environment, sample: { messagesPerMailbox: 0 } })
    const { store, faults, requests } = app.backend
    const gmail = store.of(mailboxes).of('gmail')
    const draft = composeData({ accountId: gmail.accountId, subject: 'Words one' })
    await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
    await browser.signIn(app, 'Mara Ellison')
    await waitFor('the accounts', () => dataOf(app.page().evaluate(() => vedovudBridge.mail.listAccounts())))

    faults.plan(SAVE_ROUTE, { silentAfterBytes: 0 })
    const { emailId } = await dataOf(app.page().evaluate(data => vedovudBridge.mail.upsertDraft(data), draft))
    // The first upload must have reached the server before newer words follow, or its answer could
    // not be the one that is lost.
    await requests.waitFor(SAVE_ROUTE)
    // Neither call is awaited, so the two changes follow each other closely. The `emailId` ties
    // both to the existing draft.
    await app.page().evaluate(
      data => {
        for (const subject of ['Words two', 'Words three'])
          void vedovudBridge.mail.upsertDraft({ ...data, subject })
      },
      { ...draft, emailId },
    )
    const readPending = () =>
      dataOf(app.page().evaluate(id => vedovudBridge.mail.getPendingDraft(id), emailId))
    await waitFor('the newest words', async () => (await readPending())?.payload.subject === 'Words three')
    await app.process()[end]()

    const held = Promise.withResolvers<void>()
    // Holds back the upload after the restart, so that the pending text can be read before a
    // finished upload could clear it.
    faults.plan(SAVE_ROUTE, { heldUntil: held.promise })
    await app.startAgain()
    expect((await readPending())?.payload.subject).toBe('Words three')
    held.resolve()
    const readSubjects = () =>
      gmail.messages.flatMap(message =>
        isDraft(message, gmail) && /^Words/.test(message.subject) ? message.subject : [],
      )
    await waitFor('the upload', () => readSubjects().includes('Words three'))
    // An exact list also rules out a second draft and a leftover with "Words one" or "Words two".
    expect(readSubjects()).toEqual(['Words three'])
  },
)
