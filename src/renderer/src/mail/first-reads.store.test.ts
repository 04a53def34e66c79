import { expect, test } from 'vitest'
import { USER } from '#tests/support/mailbox/open-mailbox.ts'
import { failureOf, openList } from '#tests/support/store/open-list.ts'
import { askFirstReads } from './first-reads.ts'
import { useEmailStore } from './store/email/email-store.ts'

/** A window that has shown an inbox opens again. */
const openAgain = async () => {
  const { main, store, folder } = await openList()
  store.activeFolderKey = 'inbox'
  await store.loadEmails({ source: 'cache' })
  main.restartWindow()
  const countReads = () => [main.callsOf('listAccounts').length, main.callsOf('listFromCache').length]
  return {
    main,
    /** How often the screen reads accounts and inbox by itself. */
    async showInbox() {
      const before = countReads()
      const reopened = useEmailStore()
      await reopened.loadAccounts()
      await reopened.loadEmails({ source: 'cache' })
      expect(reopened.activeAccountId).toBe(folder.accountId)
      return countReads().map((count, index) => count - Number(before[index]))
    },
  }
}

test('a window shows what was read before its screen was there, once', async () => {
  const { main, showInbox } = await openAgain()
  await askFirstReads()
  expect(await showInbox()).toEqual([0, 0])
  main.restartWindow()
  expect(await showInbox()).toEqual([1, 1])
})

test('an inbox that is opened only after another folder is read anew', async () => {
  const { showInbox } = await openAgain()
  await askFirstReads()
  const reopened = useEmailStore()
  await reopened.loadAccounts()
  reopened.activeFolderKey = 'sent'
  await reopened.loadEmails({ source: 'cache' })
  reopened.activeFolderKey = 'inbox'
  expect(await showInbox()).toEqual([1, 1])
})

test('it reads anew after a failure, a push of newer accounts and a sign-out', async () => {
  const { main, showInbox } = await openAgain()
  const stops = (['listAccounts', 'listFromCache'] as const).map(read =>
    main.intercept(read, () => failureOf('mailbox_not_open')),
  )
  await askFirstReads()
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
