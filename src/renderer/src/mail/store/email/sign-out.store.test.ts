/*
 * Checks that mail state belongs to one user: it follows changes while that user is signed in and
 * is gone after the sign-out. Each test opens a sample mailbox with its stores, drives the main
 * process through `main`, then calls `main.signOut()` and compares what is left with an empty
 * state. The later tests also cover answers and loads that overlap a push or the sign-out.
 */
import { expect, test } from 'vitest'
import { isReactive } from 'vue'
import { GROUP_OP_UNSUPPORTED_CODE, SNOOZE_IMMOVABLE_CODE } from '#shared/mail/refusals.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { failureOf, openList } from '#tests/support/store/open-list.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { useMail } from '../../mail-facade.ts'
import { describeProviderDegraded, useProviderHealth } from '../../provider-health.ts'
import { useAccountsStore } from '../accounts.ts'
import { useEmailReaderModalStore } from '../reader-modal.ts'
import { useEmailStore } from './email-store.ts'
import { createEmailState } from './state.ts'

test('the shown mail follows a change, and all of it is cleared after the sign-out', async () => {
  const world = await openQuietMailbox()
  const main = openStores(world)
  const [store, modal, mail] = [useEmailStore(), useEmailReaderModalStore(), useMail()]
  await useAccountsStore().load()
  const accountId = store.accounts.find(({ platform }) => platform === 'gmail')?.id ?? ''
  const { emails } = await mail.listFromNetwork({ accountId, folderId: 'INBOX' })
  const [row, other] = emails
  if (!row || !other) throw new Error('The sample inbox is too small')
  // Kept in a variable because the identity of this array is compared after the patch.
  const untouched = [other]
  store.emails = emails
  store.detail = row
  store.thread = untouched
  store.threadMessagesCache = new Map([['thread', [row]]])

  store.patchEmailRow(row.id, { subject: 'Changed' })
  // The first three copies must change. The fourth is the original object, which stays as it was
  // because a patch replaces rows instead of mutating them.
  const copies = [store.emails[0], store.detail, store.threadMessagesCache.get('thread')?.[0], row]
  expect(copies.map(copy => copy?.subject === 'Changed')).toEqual([true, true, true, false])
  // A list without the patched row keeps its identity, so nothing that watches it has to update.
  // The list is also not deeply reactive.
  expect([store.thread === untouched, store.emails[1] === other, isReactive(store.emails)]).toEqual([
    true,
    true,
    false,
  ])

  // Each of these refusals gets its own toast text and leaves `detailError` null, while the HTTP
  // failure below fills it.
  for (const message of [GROUP_OP_UNSUPPORTED_CODE, 'unsupported', SNOOZE_IMMOVABLE_CODE])
    store.reportActionError(new Error(message))
  expect([new Set(main.toastTexts()).size, store.detailError]).toEqual([3, null])
  store.reportActionError(new Error('HTTP_500'))
  expect(store.detailError).toBe('This message could not be loaded.')
  const emailId = world.mail.of('gmail').deliver({ unread: true }).id
  await modal.open({ emailId, accountId })
  expect(modal.detail?.id).toBe(emailId)
  // Polled, as the read mark may be sent after `open` has resolved.
  await expect
    .poll(() => main.callsOf('markRead'))
    .toEqual([{ emailId, accountId, isRead: true, source: 'auto_read' }])

  main.signOut()
  expect(store.$state).toMatchObject({ ...createEmailState(), accounts: [] })
  expect([modal.isOpen, modal.detail, main.toastTexts()]).toEqual([false, null, []])
})

test('a pushed outage replaces the answer of a running read, and is not shown to the next user', async () => {
  const main = openStores(await openQuietMailbox())
  const outage = {
    accountId: 'gmail-a',
    provider: 'gmail',
    state: 'degraded',
    reason: '503',
    since: 1,
    lastOkAt: null,
  } as const
  // The read is answered but held back, so the push overtakes it. The older answer, released
  // afterwards, must not erase the outage.
  const held = main.holdNext('getProviderHealth')
  const { degraded, degradedFor } = useProviderHealth()
  await held.answered
  main.push('onProviderHealthChanged', { degraded: [outage] })
  held.release()
  await useMail().getProviderHealth()
  // Null stands for all accounts and finds the outage, whereas an empty list matches none.
  expect([null, ['gmail-a'], []].map(ids => degradedFor(ids).length)).toEqual([1, 1, 0])
  expect(describeProviderDegraded(degraded.value)).toMatch(/^Gmail .* out of date/)
  // Built from local time parts, so 9:05 is expected in every time zone.
  expect(describeProviderDegraded([{ ...outage, lastOkAt: new Date(2026, 0, 1, 9, 5).getTime() }])).toContain(
    '9:05',
  )

  main.signOut()
  expect(degraded.value).toEqual([])
  useProviderHealth()
  main.push('onProviderHealthChanged', { degraded: [outage] })
  expect(degraded.value).toEqual([outage])
})

test('a screen that loads the reset view gets no mail while the mailbox is still closing', async () => {
  const { main, store, load } = await openList(3)
  main.signOut()
  // Set after the sign-out, so it is the one field that may differ from a fresh state.
  store.activeFolderKey = 'trash'
  await load()
  await store.reloadListFromCache()
  expect(store.$state).toMatchObject({ ...createEmailState(), activeFolderKey: 'trash' })

  main.signIn('other')
  // Even when the accounts cannot be listed, the next user's list must be read from the cache,
  // exactly once.
  main.intercept('listAccounts', () => failureOf('accounts_unavailable'))
  await store.loadAccounts()
  await expect.poll(() => main.callsOf('listFromCacheAggregate')).toHaveLength(1)
})
