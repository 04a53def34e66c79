/*
 * Checks when a restarted window may use the answers that were requested ahead of its screen. A
 * first window loads the inbox, which leaves the request to repeat. After the restart `showInbox`
 * counts how many reads the screen still sends: [0, 0] means that both early answers were used,
 * [1, 1] that neither was.
 */
import { expect, test } from 'vitest'
import { USER } from '#tests/support/mailbox/open-mailbox.ts'
import { failureOf, openList } from '#tests/support/store/open-list.ts'
import { askFirstReads } from './first-reads.ts'
import { useEmailStore } from './store/email/email-store.ts'

/** Opens a window again that has shown an inbox. */
const openAgain = async () => {
  const { main, store, folder } = await openList()
  store.activeFolderKey = 'inbox'
  await store.loadEmails({ source: 'cache' })
  main.restartWindow()
  const countReads = () => [main.callsOf('listAccounts').length, main.callsOf('listFromCache').length]
  return {
    main,
    /** Returns how often the screen itself reads the accounts and the inbox. */
    async showInbox() {
      // Counted after the early requests were sent, so only the screen's own reads make a
      // difference.
      const before = countReads()
      const reopened = useEmailStore()
      await reopened.loadAccounts()
      await reopened.loadEmails({ source: 'cache' })
      expect(reopened.activeAccountId).toBe(folder.accountId)
      return countReads().map((count, index) => count - Number(before[index]))
    },
  }
}

test('a window uses the data that was read before its screen was ready, once', async () => {
  const { main, showInbox } = await openAgain()
  await askFirstReads()
  expect(await showInbox()).toEqual([0, 0])
  // This restart sends no early requests, and nothing from the former window may be left over.
  main.restartWindow()
  expect(await showInbox()).toEqual([1, 1])
})

test('an inbox that is opened after another folder is read again', async () => {
  const { showInbox } = await openAgain()
  await askFirstReads()
  const reopened = useEmailStore()
  await reopened.loadAccounts()
  reopened.activeFolderKey = 'sent'
  // The first list, whatever its folder, drops the remaining answers, so the early inbox is gone
  // when the inbox opens.
  await reopened.loadEmails({ source: 'cache' })
  reopened.activeFolderKey = 'inbox'
  expect(await showInbox()).toEqual([1, 1])
})

test('the screen reads the data itself after a failure, a push of newer accounts and a sign-out', async () => {
  const { main, showInbox } = await openAgain()
  const stops = (['listAccounts', 'listFromCache'] as const).map(read =>
    main.intercept(read, () => failureOf('mailbox_not_open')),
  )
  await askFirstReads()
  // The failures end here, so the screen's own reads succeed where the early ones failed.
  for (const stop of stops) stop()
  expect(await showInbox()).toEqual([1, 1])

  for (const overtake of [() => main.push('onAccountsUpdated', {}), main.signOut]) {
    main.restartWindow()
    await askFirstReads()
    overtake()
    main.signIn(USER)
    expect(await showInbox()).toEqual([1, 1])
  }
})
