/*
 * Calls the list handlers as a window would, with damaged or missing arguments, and checks that
 * each answer is a result and not a rejection. The first test fills a folder and reads how many
 * rows come back and how many lie above them. The second calls every handler by name, first before
 * a mailbox is open and then after.
 */
import { expect, test } from 'vitest'
import type { PlatformWindow } from '#platform/window-types.ts'
import { filedEmail, folderOf, openWithoutStream } from '#tests/support/mailbox/listed-mail.ts'
import { createMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { listHandlers } from './list-handlers.ts'

/**
 * An empty object is enough, as the list handlers do not use the window.
 */
const WINDOW = {} as PlatformWindow
/**
 * More than the 1000 rows that one read may return, so that the limit shows.
 */
const ROWS = 1100

/**
 * The handlers are created while no mailbox is open, and they keep working after open() has been
 * called.
 */
const createHandlers = async () => {
  const world = await createMailbox({ messagesPerMailbox: 5 })
  world.service.markSessionRestoreComplete()
  const handlers = listHandlers({ emailApi: world.api, mailService: world.service })
  const call = (name: keyof typeof handlers, request: unknown) => handlers[name](WINDOW, request as never)
  return { ...world, handlers, call, names: Object.keys(handlers) as (keyof typeof handlers)[] }
}

const failureOf = (message: string) => ({ success: false, error: { message } })

test('the arguments of a window are limited if possible, and otherwise refused', async () => {
  const { mailbox, mail, backend, open, stores, handlers, call } = await createHandlers()
  await openWithoutStream({ backend, open })
  const folder = folderOf(mailbox, mail.of('gmail').accountId, 'trash')
  // The times fall by one for each row, so m0 is the newest and m40 has forty rows above it.
  await stores().storage.setEmails(
    Array.from({ length: ROWS }, (_, n) => filedEmail(folder, `m${n}`, 1e12 - n)),
  )

  // Each entry holds the arguments, the number of rows returned and the number above them. With
  // the anchor m40 the read starts at m30, ten rows before it. With an empty id the anchor is
  // ignored and the read starts at the top.
  for (const [given, rows, aboveTop] of [
    [{ limit: 0 }, 1, 0],
    [{ limit: 5000 }, 1000, 0],
    [{ limit: 'many', category: 'spam', searchTerm: 7, stickyEmailIds: 'm1' }, 50, 0],
    [{ targetIndex: 12.9 }, 50, 12],
    [{ targetIndex: -3.7 }, 50, 0],
    [{ targetIndex: '12' }, 50, 0],
    [{ anchor: { ts: 1e12 - 40, id: '' } }, 50, 0],
    [{ anchor: { ts: 1e12 - 40, id: 'm40' } }, 60, 30],
  ] as const) {
    const result = await handlers.listWindowRead(WINDOW, { ...folder, op: 'jump', ...given } as never)
    expect(result.success && [result.data.emails.length, result.data.geometry.aboveTop]).toEqual([
      rows,
      aboveTop,
    ])
  }
  // In turn: an unknown op, an account without a folder, a key that exists only as an inherited
  // property, and a damaged bound.
  for (const request of [
    { ...folder, op: 'down' },
    { op: 'reload', accountId: folder.accountId },
    { op: 'reload', folderKey: 'constructor' },
    { ...folder, op: 'reload', upper: { ts: 'now', id: 'm1' } },
  ])
    expect(await call('listWindowRead', request)).toEqual(failureOf('invalid_args'))
})

test('no list call rejects: without arguments, for an unknown account, or without a mailbox', async () => {
  const { open, call, names } = await createHandlers()
  const range = { fromDate: '2026-01-01T00:00:00Z', toDate: '2026-01-02T00:00:00Z' }
  // Has the fields of all list calls at once, so that one request fits each handler.
  const request = { op: 'reload', accountId: 'gmail-x', folderId: 'INBOX', folderKey: 'inbox', ...range }
  for (const name of names) {
    expect(await call(name, undefined)).toEqual(failureOf('invalid_args'))
    // Only the network list insists on a registered account while no mailbox is open.
    expect((await call(name, request)).success).toBe(name !== 'listFromNetwork')
  }
  await open()
  // The aggregate calls take no account, so an unknown one cannot make them fail.
  for (const name of names.filter(name => !name.includes('Aggregate')))
    expect(await call(name, request)).toEqual(failureOf('account_not_registered'))
})
