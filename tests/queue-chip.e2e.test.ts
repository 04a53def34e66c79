/*
 * A send that is refused for good and a kill of the application lead to an entry in the sidebar,
 * where the message is tried again and then cancelled. The two planned faults answer the two
 * attempts in order: first a 422 that forbids a retry, then a 503 that leaves the message waiting.
 * The test sends once, so the entry after the restart must come from what the application stored
 * before the kill.
 */
import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { composeData } from './support/compose-data.ts'
import { SEND_ROUTE } from './support/queue/open-composer.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/**
 * The tags must show as text. Here and in the refusal, getByText finds them only if the page does
 * not treat them as markup.
 */
const SUBJECT = '<b>Lot 3</b>'

test('after a kill, a failed send is still listed in the sidebar, waits for the provider, and becomes a draft when it is cancelled', async () => {
  const { app, gmail } = await startMailScreen({ messagesPerMailbox: 5 })
  const { faults } = app.backend
  faults.plan(SEND_ROUTE, { answer: refusal(422, 'too_big', '<i>Too</i> big', { retryable: false }) })
  faults.plan(SEND_ROUTE, {
    answer: refusal(503, 'provider_unavailable', 'Down', {
      error_code: 'provider_unavailable',
      retry_with_same_key: true,
    }),
  })
  const message = composeData({ accountId: gmail.accountId, subject: SUBJECT })
  await app.page().evaluate(() => vedovudBridge.config.setUndoSendDelaySeconds(0))
  await app.page().evaluate(sent => vedovudBridge.mail.send(sent), message)
  await app.page().getByRole('alert').getByText('<i>Too</i> big').waitFor()
  await app.process().kill()

  await app.startAgain()
  const panel = app.page().getByRole('dialog')
  const section = app.page().getByRole('group', { name: gmail.owner.address })
  await section.getByRole('button', { name: /not reached the server/ }).press('Enter')
  await panel.getByText(SUBJECT).waitFor()
  await panel.getByRole('button', { name: 'Try again' }).click()
  await panel.getByText('Will be sent when Gmail is back.').waitFor()
  await panel.getByRole('button', { name: 'Cancel sending' }).click()
  await panel.waitFor({ state: 'detached' })
  // The outer list has one item for each message with this subject, so a second copy fails the
  // test, as does a copy in another folder.
  await expect
    .poll(() => gmail.messages.filter(({ subject }) => subject === SUBJECT).map(({ folderIds }) => folderIds))
    .toEqual([[gmail.folderId('drafts')]])
})
