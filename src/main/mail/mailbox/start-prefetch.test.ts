/*
 * These tests run the body prefetch in an open mailbox against a local backend or an IMAP server,
 * on a clock that moves only when a test advances it. Each stores messages without bodies, lets
 * the worker run by draining the clock, and then looks at the database, the pushes or the recorded
 * requests. The two that close the mailbox also show that no delay stays armed afterwards and that
 * no request goes out under another session.
 */
import { expect, test } from 'vitest'
import { createImapMailbox, openMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const THREAD_ROUTE = 'POST /api/vu-zodar/mailbox/thread/messages'

type Opened = Awaited<ReturnType<typeof openMailbox>>

/**
 * Advances the clock before each check, because the worker's delays elapse only through it. A
 * condition that waited for real time alone would never come true.
 */
const drainUntil = ({ prefetchClock }: Opened, isDone: () => boolean) =>
  waitFor('the prefetch', async () => {
    await prefetchClock.advance(2000)
    return isDone()
  })

test('mail that is stored without its body gets it, is found by its words, and its invitation is announced', async () => {
  const opened = await openMailbox({ messagesPerMailbox: 0 })
  const { storage } = opened.stores()
  const { accountId, owner } = opened.mail.of('outlook')
  // Runs out whatever opening the mailbox has armed, so that the worker is idle and the write
  // below is what sets it going again.
  await drainUntil(opened, () => opened.prefetchClock.armedDelays().length === 0)

  const invitation = { uid: 'u', summary: 'Review', startsAt: 0, endsAt: 1, location: '' }
  const { id, threadId } = opened.mail
    .of('outlook')
    .deliver({ paragraphs: ['Marzipan'], snippet: '', invitation })
  // The row carries neither text nor snippet, so the word can be found later only if the body was
  // fetched. Writing it is enough to wake the worker.
  await storage.setEmails([{ id, threadId, accountId, date: new Date().toISOString(), folderId: 'none' }])
  await drainUntil(opened, () => opened.query('SELECT has_full_body FROM emails WHERE id = ?', id)[0] === 1)
  expect(JSON.stringify(await storage.searchEmails('marzipan'))).toContain(id)
  expect(opened.pushes).toContainEqual({
    name: 'onEventsChanged',
    payload: { action: 'mail', accountEmail: owner.address },
  })

  // A wake just before closing arms the worker once more, so the check that no delay is left has
  // something to catch.
  opened.mailbox.bodyPrefetchWorker?.wake()
  await opened.service.close()
  expect(opened.prefetchClock.armedDelays()).toEqual([])
})

// The answer to the body request is held back, the mailbox begins to close, and the session
// changes while it does. Any request that carries the new session in its cookie fails the test.
test('a mailbox that waits for a body while it closes asks for nothing with the session of the next user', async () => {
  const opened = await openMailbox({ messagesPerMailbox: 0 })
  const { auth, backend, prefetchClock, service } = opened
  const { accountId } = opened.mail.of('gmail')
  const { id, threadId } = opened.mail.of('gmail').deliver()
  // The promise never settles, so the worker is still waiting for its answer when the close
  // begins.
  backend.faults.plan(THREAD_ROUTE, { heldUntil: new Promise(() => undefined) }, 99)
  const row = { id, threadId, accountId, date: new Date().toISOString(), folderId: 'none' }
  await opened.stores().storage.setEmails([row])
  await drainUntil(opened, () => backend.requests.to(THREAD_ROUTE).length > 0)

  // Not awaited yet: the session has to change while the close is still under way.
  const closing = service.close()
  auth.getSessionId = () => 'next'
  for (let round = 0; round < 20; round++) {
    // This request ends one of the stream, which another one would follow.
    opened.mail.of('gmail').deliver()
    await fetch(`${backend.origins.default}/robots.txt`)
  }
  // The close is awaited only after the clock has run dry, since a delay that it depended on would
  // never elapse by itself.
  await drainUntil(opened, () => prefetchClock.armedDelays().length === 0)
  await closing
  expect(backend.requests.all.filter(({ headers }) => headers.cookie?.includes('next'))).toEqual([])
})

test('bodies come from an IMAP server too, and their messages stay unread there', async () => {
  const opened = await createImapMailbox({ messagesPerMailbox: 0 })
  const other = await opened.connectOtherClient()
  const date = new Date().toUTCString()
  for (const word of ['Marzipan', 'Nougat'])
    await other.append(
      'INBOX',
      `Date: ${date}\r\nMessage-ID: <${word}@mail.test>\r\nSubject: Sweets\r\n\r\n${word}`,
    )
  await opened.open()
  const { storage, syncManager } = opened.stores()
  await syncManager.updateFolder(opened.accountId, 'INBOX')
  // Strips the line breaks around each text and sorts by the text, so the comparison does not
  // depend on the order in which bodies arrive.
  const texts = () =>
    opened.query(
      `SELECT trim(text_body, char(10, 13)) FROM email_bodies WHERE email_id LIKE 'imap:%' AND text_body IS NOT NULL ORDER BY 1`,
    )
  // The sync may have stored the bodies already. Emptying them, which the next check confirms,
  // makes sure that the texts found later come from the prefetch.
  for (const id of opened.query('SELECT id FROM emails WHERE account_id = ?', opened.accountId))
    await storage.updateEmailBody(`${id}`, {})
  expect(texts()).toEqual([])

  await drainUntil(opened, () => texts().length === 2)
  expect(texts()).toEqual(['Marzipan', 'Nougat'])
  // Asks the server through the second client, as the local cache could not show whether fetching
  // a body had set the seen flag there.
  await other.mailboxOpen('INBOX')
  expect(await other.search({ seen: true })).toEqual([])
})
