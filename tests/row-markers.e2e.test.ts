/*
 * Conversations are prepared on the server before the sign-in, and the test then checks which
 * markers their rows show in the inbox. Some markers depend on messages in other folders, others
 * on the state of a snooze, and the last on a draft that the server refuses.
 */
import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { snoozes } from '#local-backend/mail/snoozes.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { composeData } from './support/compose-data.ts'
import { SAVE_ROUTE } from './support/queue/open-composer.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const HOUR_MS = 3_600_000

test('a row shows drafts and replies of its conversation in other folders, and that it has returned from a snooze', async () => {
  const { app, gmail, line, folder, signIn } = await createMailScreen({ messagesPerMailbox: 3 })
  // Delivers a letter that is an hour old and the owner's answer to it, linked by previous, so
  // that both belong to one conversation in different folders.
  const answer = (subject: string, place: 'sent' | 'drafts') =>
    gmail.deliver({
      previous: gmail.deliver({ subject, date: Date.now() - HOUR_MS }),
      subject: `Re: ${subject}`,
      from: gmail.owner,
      folderIds: [gmail.folderId(place)],
      unread: false,
    })
  answer('Railing', 'sent')
  answer('Lamps', 'drafts')
  const snooze = (subject: string) => {
    const message = gmail.deliver({ subject })
    const account = { accountId: gmail.accountId, provider: gmail.provider, address: gmail.owner.address }
    const started = app.backend.store.of(snoozes).start(account, message.threadId, Date.now() + HOUR_MS)
    // A string in place of a snooze is an error. Without this check the markers would be missing
    // for no visible reason.
    if (typeof started === 'string') throw new Error(started)
    return { message, started }
  }
  const { started } = snooze('Varnish')
  const woken = snooze('Bolts')
  const snoozedUntil = Date.now() - HOUR_MS
  // Ends the snooze of Varnish as if its time had come: the end is put an hour into the past, and
  // the clock one second after it.
  app.backend.store.of(snoozes).resurface({ ...started, snoozedUntil }, snoozedUntil + 1000)
  // Bolts is still snoozed when a new letter arrives in its conversation. It returns because of
  // the letter and not because of the time, so its row may show no reminder.
  gmail.deliver({ subject: 'Re: Bolts', previous: woken.message })
  await signIn()

  // The marker needs this folder, and the device knows only folders that it has loaded.
  await folder('Sent').click()
  await line('Re: Railing').waitFor()
  await folder('Drafts').click()
  await line('Re: Lamps').waitFor()
  await folder('Inbox').click()
  await line('Railing').getByRole('img', { name: 'Replied' }).waitFor()
  await line('Lamps').getByText('Draft', { exact: true }).waitFor()
  const chip = line('Varnish').getByText('Reminder')
  await chip.waitFor()
  await line('Varnish').click()
  // Opening the conversation takes the reminder away, but the row still tells until when it was
  // snoozed.
  await chip.waitFor({ state: 'detached' })
  await line('Varnish').getByTitle('Was snoozed until').waitFor()
  expect(await line('Bolts').getByText('Reminder').count()).toBe(0)
  expect(await line('Bolts').getByTitle('Was snoozed until').count()).toBe(0)

  // Planned for the next save, which therefore fails. The row in the drafts can then only come
  // from what the device has kept.
  app.backend.faults.plan(SAVE_ROUTE, { answer: refusal(400, 'invalid_request') })
  const draft = composeData({ accountId: gmail.accountId, subject: 'Refused' })
  await app.page().evaluate(data => vedovudBridge.mail.upsertDraft(data), draft)
  await folder('Drafts', gmail.owner.address).click()
  await line('Refused').getByRole('img', { name: 'Draft not saved' }).waitFor()
})
