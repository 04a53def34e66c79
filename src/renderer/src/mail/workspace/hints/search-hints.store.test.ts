/*
 * Runs the search hints in a whole workspace, with matches in the inbox and in Sent, and then
 * removes, restores or adds mail. The hints arrive after a delay and two reads, so the tests poll
 * for them. Where the order matters, a read is held back and each shown value is recorded.
 */
import { setTimeout } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { watch } from 'vue'
import { type ToastAction, useAppToast } from '#renderer/core/toasts.ts'
import type { CachedListRequest } from '#shared/types/mail-lists.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'
import { useMail } from '../../mail-facade.ts'
import { LIST_SEARCH_HINTS_LIMIT } from './search-hints.ts'

const NAMES = ['Ann', 'Ben', 'Cleo', 'Dan'] as const

/**
 * Recognizes the reads of the hints by their page size, so that reads with another limit are not
 * held back.
 */
const isHintsRead = (request: unknown): boolean =>
  (request as CachedListRequest).limit === LIST_SEARCH_HINTS_LIMIT

/** Waits for the undo of the next removal. */
const awaitUndo = (): Promise<ToastAction> => {
  const { promise, resolve } = Promise.withResolvers<ToastAction>()
  const takeAction = ([toast]: readonly Readonly<{ action?: ToastAction }>[]) =>
    toast?.action && resolve(toast.action)
  // Without `immediate`, a toast that is already shown does not count, so `awaitUndo` must be
  // called before the removal whose undo is wanted.
  afterUse(watch(useAppToast().toasts, takeAction, { flush: 'sync' }))
  return promise
}

/** Opens the mail screen with matches in the inbox, from four people and the newest first, and five in Sent. */
const openWithMatches = async (inboxCount = 7) => {
  const opened = await openWorkspace()
  const { gmail, store, workspace, sync, settle } = opened
  const deliver = (index: number, folderIds: readonly string[]) => {
    // Four names take turns, so the three newest matches have different senders. Number 90 has the
    // search term in its sender's name too, and is expected ahead of newer matches.
    const name = index === 90 ? 'Lantern Works' : (NAMES[index % NAMES.length] ?? '')
    return gmail.deliver({
      subject: `Lantern ${index}`,
      from: { name, address: `${name.slice(0, 3)}@mail.test` },
      folderIds,
      date: Date.now() - index * 60_000,
    })
  }
  // With the default of 7, numbers 0 to 6 go to the inbox and 7 to 11 to Sent.
  for (let index = 0; index < inboxCount + 5; index++) deliver(index, [index < inboxCount ? 'INBOX' : 'SENT'])
  await sync(gmail, 'SENT')
  await sync(gmail, 'INBOX')
  await settle()
  const subjects = () => workspace.searchHints?.top.map(({ subject }) => subject)
  const count = () => workspace.searchHints?.outsideCount
  const open = async (subject: string): Promise<void> => {
    for (const row of store.emails) if (row.subject === subject) await workspace.selectEmail(row)
  }
  return { ...opened, open, subjects, count }
}

test('the best matches of the list are named, with how many lie elsewhere', async () => {
  const { store, workspace, subjects, count, settle } = await openWithMatches()
  expect(workspace.searchHints).toBeNull()
  store.listSearchTerm = 'lantern'
  await expect.poll(count).toBe(5)
  expect(subjects()).toEqual(['Lantern 0', 'Lantern 1', 'Lantern 2'])

  // The hints are hidden in another folder until its own are known.
  workspace.navigateToView(null, 'SENT', { keepListSearch: true })
  await settle()
  await expect.poll(count).toBe(7)
  store.listSearchTerm = ' '
  await expect.poll(() => workspace.searchHints).toBeNull()
})

test('a message that is archived during a slow refresh leaves the top results at once, and only the undo restores it', async () => {
  const { main, store, workspace, open, subjects, count } = await openWithMatches()
  store.listSearchTerm = 'lantern'
  await expect.poll(count).toBe(5)

  const [answered, released] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const stop = main.intercept('listFromCache', async (answer, request) => {
    // The page is read first and held back afterwards, so it still contains Lantern 0, which is
    // archived during the wait.
    const page = await answer()
    if (isHintsRead(request)) {
      answered.resolve()
      await released.promise
    }
    return page
  })
  // Deleting the seventh match starts a refresh without changing the top three.
  await open('Lantern 6')
  const isDeleted = awaitUndo()
  void workspace.onPrimaryDelete()
  await Promise.all([answered.promise, isDeleted])
  stop()

  const shown: string[] = []
  afterUse(
    watch(
      () => `${subjects()}`,
      value => shown.push(value),
      { flush: 'sync' },
    ),
  )
  const undo = awaitUndo()
  await open('Lantern 0')
  void workspace.onPrimaryArchive()
  await expect.poll(() => shown).toEqual(['Lantern 1,Lantern 2'])
  released.resolve()
  // The held answer, less Lantern 0, gives the same two results. The archiving asked for another
  // refresh during that run, and this one adds Lantern 3.
  await expect.poll(() => shown.at(-1)).toBe('Lantern 1,Lantern 2,Lantern 3')
  expect(shown.join()).not.toContain('Lantern 0')

  void (await undo).onClick()
  await expect.poll(() => `${subjects()}`).toBe('Lantern 0,Lantern 1,Lantern 2')
})

test('an undo also brings back the last match of the list', async () => {
  const { workspace, store, open, subjects, count } = await openWithMatches(2)
  store.listSearchTerm = 'lantern'
  await expect.poll(count).toBe(5)
  const undo = awaitUndo()
  await open('Lantern 1')
  void workspace.onPrimaryArchive()
  // The archived message counts as elsewhere, so the refresh after the removal has ended.
  await expect.poll(() => [`${subjects()}`, count()]).toEqual(['Lantern 0', 6])
  // The list grows at its end from Lantern 0 to Lantern 0 and 1, just as when a next page is
  // loaded. Only the ledger of removed ids tells the two apart, so that the hints are refreshed.
  void (await undo).onClick()
  await expect.poll(() => [`${subjects()}`, count()]).toEqual(['Lantern 0,Lantern 1', 5])
})

test('the first match that arrives in an empty list is named too', async () => {
  const { gmail, store, subjects, count } = await openWithMatches(0)
  store.listSearchTerm = 'lantern'
  await expect.poll(count).toBe(5)
  // Growth from an empty list does not count as a next page, so this message leads to a refresh.
  gmail.deliver({ subject: 'Lantern again' })
  await useMail().updateFolder({ accountId: gmail.accountId, folderId: 'INBOX' })
  await expect.poll(() => [`${subjects()}`, count()]).toEqual(['Lantern again', 5])
})

test('with more than a page of matches there is no count, and paging down sends no search', async () => {
  const { main, store, subjects, count } = await openWithMatches(LIST_SEARCH_HINTS_LIMIT + 1)
  const searches = () => main.callsOf('search').length
  store.listSearchTerm = 'lantern'
  await expect
    .poll(() => [store.emails.length, `${subjects()}`])
    .toEqual([50, 'Lantern 90,Lantern 0,Lantern 1'])
  // The inbox has 101 matches but the read returns at most 100. The ids of the view are then
  // incomplete, so the five matches in Sent are not counted.
  expect(count()).toBe(0)

  // Waits until nothing changes any more: each reload of the list starts another search shortly after.
  const state = () => `${searches()} ${store.listReloadCount}`
  let seen: string
  do {
    seen = state()
    // Longer than the delay of 250 ms before a refresh, so a search that is already scheduled
    // shows up in the next comparison.
    await setTimeout(300)
  } while (!main.isIdle() || store.windowLaneBusy || state() !== seen)
  const before = searches()
  await store.loadMoreEmails('scroll')
  expect(store.emails.length).toBeGreaterThan(50)
  // Rows added at the end count as a next page and schedule nothing. The wait outlasts the refresh
  // delay, so a search would be noticed.
  await setTimeout(300)
  expect(searches()).toBe(before)
})

test('a top result that the list has not loaded also shows as read, and leaves when it is archived', async () => {
  const { store, workspace, subjects } = await openWithMatches(LIST_SEARCH_HINTS_LIMIT)
  store.listSearchTerm = 'lantern'
  const first = () => workspace.searchHints?.top[0]
  // Number 90 is not among the loaded rows, so the hints show the row from their own read, with
  // its unread state.
  await expect.poll(first).toMatchObject({ subject: 'Lantern 90', unread: true })
  for (const email of workspace.searchHints?.top.slice(0, 1) ?? []) await workspace.onSearchTopOpen(email)
  await expect.poll(first).toMatchObject({ subject: 'Lantern 90', unread: false })
  void workspace.onPrimaryArchive()
  await expect.poll(() => `${subjects()}`).toBe('Lantern 0,Lantern 1,Lantern 2')
})
