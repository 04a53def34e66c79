import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { openOwnMailbox } from './support/app/own-mailbox.ts'
import { dataOf } from './support/data-of.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

test('snoozed IMAP mail returns when it is due, also if application and backend were not running then', async () => {
  const { app, accountId, otherClient, killBackend, startAgain } = await openOwnMailbox()
  await otherClient.append(
    'INBOX',
    'From: ben@mail.test\r\nSubject: Tea\r\nMessage-ID: <tea@mail.test>\r\n\r\nTea?',
  )

  /** Asks the server now, because the application does so only every 30 s. */
  const listInbox = async () => {
    const inbox = { accountId, folderId: 'INBOX' }
    await app.page().evaluate(folder => vedovudBridge.mail.updateFolder(folder), inbox)
    return (await dataOf(app.page().evaluate(folder => vedovudBridge.mail.listFromCache(folder), inbox)))
      .emails
  }
  const untilBack = () => waitFor('the mail', async () => (await listInbox())[0])
  const snooze = async (threadId: string, waitMs: number) => {
    const due = Date.now() + waitMs
    const asked = { accountId, platform: 'imap', threadId, snoozedUntil: new Date(due).toISOString() }
    await dataOf(app.page().evaluate(target => vedovudBridge.mail.snoozeThread(target), asked))
    return due
  }
  /** Snoozes for a day first, because on a slow machine a few seconds are too short to see that the mail has gone. */
  const snoozeBriefly = async () => {
    const { threadId } = await untilBack()
    await snooze(threadId ?? '', 86_400_000)
    expect(await listInbox()).toEqual([])
    // On a busy machine the time can have passed when the request arrives, which is then refused.
    return waitFor('a time that is still to come', () => snooze(threadId ?? '', 4000))
  }
  const due = await snoozeBriefly()
  await untilBack()
  expect(Date.now()).toBeGreaterThan(due)

  const dueWhileStopped = await snoozeBriefly()
  await Promise.all([killBackend(), app.process().quit()])
  await waitFor('the time of the return', () => Date.now() > dueWhileStopped)
  await startAgain()
  expect(await untilBack()).toMatchObject({ subject: 'Tea' })
})
