/*
 * Runs searches through the handlers, first without a mailbox and then over two stored messages
 * that share a subject. One is a millisecond older and unread, so the order and the filters can be
 * told apart by the ids found. Values of the wrong type have to be ignored and not refused.
 */
import { expect, test } from 'vitest'
import type { PlatformWindow } from '#platform/window-types.ts'
import { filedEmail, folderOf, openWithoutStream } from '#tests/support/mailbox/listed-mail.ts'
import { createMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { searchHandlers } from './search-handlers.ts'

const WINDOW = {} as PlatformWindow

test('every search is answered, even without a mailbox, and invalid values are ignored', async () => {
  // No messages are generated, so the count at the end is exactly the two stored below.
  const world = await createMailbox({ messagesPerMailbox: 0 })
  world.service.markSessionRestoreComplete()
  const handlers = searchHandlers({ emailApi: world.api, mailService: world.service })
  // Turns an answer into the ids found, or into the error message. An empty text therefore means a
  // successful search without results.
  const find = async (search: unknown) => {
    const result = await handlers.search(WINDOW, search as never)
    return result.success ? result.data.map(({ id }) => id).join(' ') : result.error.message
  }
  expect([await find(undefined), await find({ query: 'larch' })]).toEqual(['', ''])
  expect(await handlers.searchScope()).toEqual({ success: true, data: { indexedCount: 0 } })

  await openWithoutStream(world)
  const inbox = folderOf(world.mailbox, world.mail.of('gmail').accountId, 'inbox')
  const at = Date.UTC(2026, 0, 2)
  await world
    .stores()
    .storage.setEmails([
      filedEmail(inbox, 'new', at, { subject: 'larch' }),
      filedEmail(inbox, 'old', at - 1, { subject: 'larch', unread: true }),
    ])
  // A limit of 0 is raised to 1 and returns only the newest. Both time bounds include their own
  // moment: beforeDate at - 1 still finds 'old', and sinceMs at still finds 'new'. A query in an
  // array counts as empty, so the participant alone decides. Search operators in the text cause no
  // error.
  for (const [search, found] of [
    [{ query: 'larch', limit: 'all', beforeDate: 7, filters: 'unread' }, 'new old'],
    [
      { query: 'larch', filters: { unread: 'yes', sinceMs: 'today', platform: {}, participant: 1 } },
      'new old',
    ],
    [{ query: 'larch', limit: 0 }, 'new'],
    [{ query: 'larch', beforeDate: new Date(at - 1).toISOString() }, 'old'],
    [{ query: 'larch', filters: { sinceMs: at } }, 'new'],
    [{ query: 'larch', filters: { unread: true } }, 'old'],
    [{ query: ['larch'], filters: { participant: 'ben@mail.test' } }, 'new old'],
    [{ query: '"*" OR (NEAR -' }, ''],
  ] as const)
    expect(await find(search), JSON.stringify(search)).toBe(found)
  expect(await handlers.searchScope()).toEqual({ success: true, data: { indexedCount: 2 } })
})
