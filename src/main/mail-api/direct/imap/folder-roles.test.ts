/*
 * Checks how paths and attributes decide which folder owns a role, and how a folder is converted
 * into the backend's form. Each table case lists folders in server order as compact lines, which
 * `folder` parses, and gives the whole expected map from path to role.
 */
import { expect, test } from 'vitest'
import { folderKeyOfName } from '#shared/mail/folders.ts'
import type { ImapFolder } from '../native-imap.ts'
import { folderProjection, folderRoleOwners } from './folder-roles.ts'

/** A path, then its attributes after "|". */
const folder = (line: string, delimiter = '/'): ImapFolder => {
  // The line "Old/Things|\trash" becomes the path "Old/Things", the name "Things" and the single
  // flag "\trash".
  const [path = '', ...flags] = line.split('|')
  return { path, name: path.split(delimiter).at(-1) ?? '', delimiter, flags: new Set(flags) }
}

test.each<[string, string[], object]>([
  ['the inbox in any case', ['Inbox', 'Posteingang'], { Inbox: 'inbox' }],
  ['an attribute before a name', ['Trash', 'Old/Things|\\trash'], { 'Old/Things': 'trash' }],
  ['the first of two names', ['Sent Items', 'Sent'], { 'Sent Items': 'sent' }],
  [
    'names in other languages',
    ['PAPIERKORB', 'Entwu\u0308rfe', '已发送', 'спам', 'ארכיון'],
    { PAPIERKORB: 'trash', 'Entwu\u0308rfe': 'drafts', 已发送: 'sent', спам: 'junk', ארכיון: 'archive' },
  ],
  [
    'names of Exchange servers in the north and east',
    ['Skickat', 'Kladder', 'Odstraněná pošta', 'Levélszemét', 'Arşiv'],
    {
      Skickat: 'sent',
      Kladder: 'drafts',
      'Odstraněná pošta': 'trash',
      Levélszemét: 'junk',
      Arşiv: 'archive',
    },
  ],
  [
    'names only at the top or directly below the inbox',
    ['Work/Trash', 'INBOX/Old/Sent', 'INBOX/Junk'],
    { 'INBOX/Junk': 'junk' },
  ],
  ['never a folder that cannot be opened', ['Archive|\\Noselect|\\Archive', 'Trash|\\NoSelect'], {}],
  ['no second role by name', ['Spam|\\Trash'], { Spam: 'trash' }],
  ['the later of two roles', ['INBOX|\\Archive'], { INBOX: 'archive' }],
])('roles: %s', (_, lines, owners) => {
  // The whole map is compared, so a folder that wrongly gets a role fails the case just like one
  // that lacks its role.
  expect(Object.fromEntries(folderRoleOwners(lines.map(line => folder(line))))).toEqual(owners)
})

test('the name of an IMAP folder does not match folders of other providers', () => {
  expect(folderKeyOfName('Papierkorb')).toBeNull()
})

test('a folder is passed on with its parent, its role and the counts of the server', () => {
  // Zero unread messages must still be passed on: the projection leaves out a count only if it is
  // undefined.
  const junk = { ...folder('INBOX.Spam|\\Junk', '.'), status: { unseen: 0, messages: 7 } }
  expect(folderProjection(junk, 'junk')).toEqual({
    id: 'INBOX.Spam',
    name: 'Spam',
    delimiter: '.',
    attributes: ['\\Junk'],
    well_known_name: 'junkemail',
    parent_folder_id: 'INBOX',
    unread_count: 0,
    total_count: 7,
  })
  // The only delimiter is at index 0, so the parent is null and not an empty string.
  const rooted = folderProjection(folder('/Notes'))
  expect(rooted).toMatchObject({ well_known_name: null, parent_folder_id: null })
  expect(rooted).not.toHaveProperty('unread_count')
  // An empty delimiter falls back to "/" here.
  expect(folderProjection({ ...folder('A/B'), delimiter: '' }).parent_folder_id).toBe('A')
})
