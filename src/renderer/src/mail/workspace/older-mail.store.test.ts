/*
 * Trash holds 60 messages, of which the store shows 50 while the servers cannot be reached. The
 * test lets the loading of older mail fail until the store gives up, then restores the connection
 * and expects the other 10 without another call of `loadMoreEmails`.
 */
import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { listFromRemote } from '#main/mail/mailbox/lists/remote-page.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { folderOf } from '#tests/support/mailbox/listed-mail.ts'
import { failureOf, NEWEST_MS } from '#tests/support/store/open-list.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'

test('older mail that could not be loaded is loaded by itself once the servers answer', async () => {
  const { world, main, store, gmail, settle } = await openWorkspace()
  await settle()
  const folderIds = [gmail.folderId('trash')]
  for (let n = 0; n < 60; n++) gmail.deliver({ folderIds, date: NEWEST_MS - n * 60_000, attachments: [] })
  // Lists the folder while the network still works, so that the first rows are there before the
  // failures begin.
  await listFromRemote(world.mailbox, folderOf(world.mailbox, gmail.accountId, 'trash'))
  // `expect.poll` advances fake timers, so that later tries come at once.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  afterUse(() => void vi.useRealTimers())
  // A sync would bring the rest.
  main.intercept('setActiveFolder', () => ({ success: true, data: true }))
  const repair = main.intercept('listFromNetwork', () => failureOf('ENOTFOUND'))
  store.$patch({ activeAccountId: gmail.accountId, activeFolderKey: 'trash' })
  await settle()
  await store.loadMoreEmails('scroll')
  // The one call above leads to four requests in all. Only when loading has ended as well is the
  // failure final.
  await expect.poll(() => main.callsOf('listFromNetwork')).toHaveLength(4)
  await expect.poll(() => store.listLoadingMore).toBe(false)
  expect([store.emails.length, store.loadMoreFailed]).toEqual([50, true])

  repair()
  for (const state of ['offline', 'online'] as const) {
    main.push('onOpsNetworkStateChanged', { state })
    // Vue runs ordinary watchers once per tick. Without this pause 'offline' could be replaced by
    // 'online' before a watcher has seen it.
    await nextTick()
  }
  await expect.poll(() => store.emails.length).toBe(60)
})
