/*
 * Checks how an account's folders are nested, named and sorted, and which of them a move picker
 * offers on each platform. Folders are built from paths, and `outline` turns the resulting tree
 * into one line, so an expectation shows nesting and order together.
 */
import { expect, test } from 'vitest'
import type { Folder } from '#shared/types/account.ts'
import { exampleAccount, exampleFolder } from '#tests/support/page/example-folders.ts'
import { arrangeFolders, listMoveTargets } from './shown-folders.ts'

/**
 * "INBOX/Old/1/2" gets the name "2" and the parent "INBOX/Old/1", whether or not that parent is
 * listed.
 */
const listed = (path: string, fields: Partial<Folder> = {}): Folder => {
  const names = path.split('/')
  const [name = '', parentId] = [names.pop(), names.join('/') || null]
  return exampleFolder(path, { name, parentId, ...fields })
}

const outline = (folders: readonly Folder[] = []): string =>
  folders.map(({ name, children }) => (children?.length ? `${name} (${outline(children)})` : name)).join(', ')

test("an IMAP server's flat list becomes a tree that begins with the inbox", () => {
  const primary = [listed('Bin', { wellKnownName: 'trash' }), listed('INBOX/Sent', { wellKnownName: 'sent' })]
  const justCreated = listed('Clients/1')
  const paths = ['Clients/10', 'Taxes/2026', 'INBOX/Later', 'INBOX/Old/1/2', 'Clients/9/Plans', 'Clients/9']
  const more = paths.map(path => listed(path))
  const { folders } = arrangeFolders(
    exampleAccount(
      'imap',
      [...primary, listed('INBOX')],
      [...more, listed('Clients', { children: [justCreated] })],
    ),
  )
  // "Old/1" is not listed, so its child hangs below the inbox under the rest of its path. "Sent"
  // has a role and stays at the top.
  expect(outline(folders?.primary)).toBe('INBOX (Later, Old/1/2), Sent, Bin')
  // Names are compared as numbers, which puts 9 before 10.
  expect(outline(folders?.more)).toBe('Clients (1, 9 (Plans), 10), Taxes/2026')
})

test("mail is not moved into Gmail's marks and archive, but into an IMAP folder of the same name", () => {
  const names = ['INBOX', 'STARRED', 'IMPORTANT', 'SENT', 'DRAFT', 'TRASH', '__vedovud_archive']
  const primary = names.map(path => listed(path))
  const more = [listed('CATEGORY_SOCIAL'), listed('Label_1')]
  expect(outline(listMoveTargets(exampleAccount('gmail', primary, more)))).toBe('INBOX, TRASH, Label_1')
  // All seven primary folders and both others remain.
  expect(listMoveTargets(exampleAccount('imap', primary, more))).toHaveLength(9)
})

test("mail is not moved into Outlook's outbox, from which it would be sent", () => {
  const outbox = listed('AAMk', { wellKnownName: 'outbox' })
  expect(outline(listMoveTargets(exampleAccount('outlook', [listed('Inbox'), outbox], [])))).toBe('Inbox')
})
