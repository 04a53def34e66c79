/*
 * Checks that finishing a to-do in the agent's home really changes its mail on a Dovecot server. A
 * shared helper puts messages into the inbox, waits until the application has cached them, and
 * stores one to-do for each under the subject as its id. The tests then act in the page and
 * compare three views: the rows, the stored status, and the folders as a second IMAP client sees
 * them. Status and server change at different moments, so most results are polled. The later tests
 * add refusals, kills of the application and a large batch.
 */
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { expect, inject, test } from 'vitest'
import { suggestedTodos } from '#local-backend/agent/todos/todos.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { dataOf } from './support/data-of.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/**
 * Only the to-do named "Trip" gets this suggestion. Its row then offers "Move to Travel", and
 * openHome creates that folder on the server.
 */
const MOVE_TO_TRAVEL = {
  id: 'move',
  kind: 'quick',
  label: 'Move it',
  prompt: 'Move it',
  action_type: 'move',
  suggested_folder: 'Travel',
}

/** Opens the agent's home with messages in an inbox on Dovecot, and a to-do with the same name for each. */
const openHome = async (names: readonly string[], category = 'needs_you') => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { app } = screen
  const imap = await screen.addDovecotAccount()
  for (const name of names)
    await imap.otherClient.append('INBOX', `From: Ben <ben@mail.test>\r\nSubject: ${name}\r\n\r\n${name}?`)
  await imap.otherClient.mailboxCreate('Travel')
  await imap.otherClient.mailboxOpen('Archive')
  await screen.signIn()

  const inbox = { accountId: imap.accountId, folderId: 'INBOX' }
  // The callback gives false until the cache holds as many messages as were appended, and then the
  // list itself. The to-dos need the ids from it.
  const emails = await waitFor('the mail', async () => {
    const list = app.page().evaluate(query => vedovudBridge.mail.listFromCache(query), inbox)
    const { emails: cached } = await dataOf(list)
    return cached.length === names.length && cached
  })
  const todos = app.backend.store.of(suggestedTodos)
  const date = new Date().toISOString()
  // To-dos that the backend already has would appear beside the new ones and upset checks on the
  // whole list.
  for (const { id } of todos.list()) todos.remove(id)
  // The home shows them in this order, and the order of the list depends on the second in which each mail has arrived.
  const inOrder = emails.toSorted((one, other) => names.indexOf(one.subject) - names.indexOf(other.subject))
  // The subject becomes the id, so a test can look up a to-do by its name, and names must not
  // repeat. For a name that starts with "Gone" the message id gets an extra 0, so the to-do does
  // not point to its own mail.
  for (const { id, subject } of inOrder)
    todos.put({
      id: subject,
      kind: 'mail',
      category,
      text: subject,
      status: 'active',
      first_seen_at: date,
      updated_at: date,
      ...(subject === 'Trip' && { brief: { agent_can_do: [MOVE_TO_TRAVEL] } }),
      metadata: {
        from: 'Ben <ben@mail.test>',
        subject,
        date,
        message_id: subject.startsWith('Gone') ? `${id}0` : id,
        account_email: imap.address,
        platform: 'imap',
      },
    })
  const agent = agentScreen(screen)
  await agent.open()
  const page = () => app.page()
  const row = (name: string) =>
    page()
      .getByRole('article')
      .filter({ has: page().getByTitle(name, { exact: true }) })
  return {
    app,
    imap,
    todos,
    agent,
    row,
    preview: () => page().getByRole('region', { name: 'Details', exact: true }),
    rowButton: (name: string, action: string) => row(name).getByRole('button', { name: action, exact: true }),
    /** Returns the subjects in a folder, as another program sees them. */
    async onServer(folder: string): Promise<readonly string[]> {
      // Opening the folder tells how many messages it has. An empty one is not fetched, because
      // the range 1:* has nothing to name there. The folder stays open on this client afterwards.
      const { exists } = await imap.otherClient.mailboxOpen(folder)
      const messages = exists > 0 ? await imap.otherClient.fetchAll('1:*', { envelope: true }) : []
      // Sorting makes the result independent of the order in which the server has filed the
      // messages.
      return messages.map(({ envelope }) => envelope?.subject ?? '').sort()
    },
  }
}

test('finishing a to-do reads, archives or moves its mail on the server, from its row and from the preview', async () => {
  // Each way to finish is used twice, from the row and from the preview: Tea and Plans are marked
  // as done, News and Bills archived, Trip and Notes moved.
  const home = await openHome(['Tea', 'News', 'Trip', 'Plans', 'Bills', 'Notes'])
  const { app, imap, row, rowButton, todos, preview, onServer } = home
  await row('Tea').getByRole('checkbox').click()
  await rowButton('News', 'Archive').click()
  await rowButton('Trip', 'Move to Travel').click()
  for (const name of ['Tea', 'News', 'Trip']) await row(name).waitFor({ state: 'detached' })

  await row('Plans').getByTitle('Plans').click()
  await preview().getByRole('button', { name: 'Mark as done' }).click()
  // Finishing Plans in the preview goes on to Bills by itself. Archiving Bills then closes the
  // preview, so Notes has to be opened from its row.
  await preview().getByRole('heading', { name: 'Bills' }).waitFor()
  await preview().getByRole('button', { name: 'Archive' }).click()
  await preview().waitFor({ state: 'detached' })
  await row('Notes').getByTitle('Notes').click()
  await preview().getByRole('button', { name: 'Move to folder' }).click()
  await app.page().getByRole('dialog', { name: 'Move to folder' }).getByText('Travel').click()

  await waitFor('all to be done', () => todos.list().every(({ status }) => status === 'completed'))
  await expect.poll(() => onServer('Archive')).toEqual(['Bills', 'News'])
  await expect.poll(() => onServer('Travel')).toEqual(['Notes', 'Trip'])
  // A server shows a message in both folders for a moment.
  await expect.poll(() => onServer('INBOX')).toEqual(['Plans', 'Tea'])
  // The search covers the folder that is open on this client, which is the inbox after the poll
  // above. Tea and Plans must be marked as read there.
  await expect.poll(() => imap.otherClient.search({ seen: false })).toEqual([])
})

test('no to-do counts as done while its mail is unchanged, whatever the server refuses and whenever the application is killed', async () => {
  const home = await openHome(['News', 'Trip', 'Plans'])
  const { app, agent, imap, rowButton, todos, onServer } = home
  const statusOf = (name: string) => todos.get(name)?.status
  const refusal = () => app.page().getByText('The server could not carry out a change.')
  // Dovecot files new mail through the "tmp" of a folder.
  const maildir = join(inject('imapServer').folder, 'mail', imap.address, 'mail')
  // Without the right to write in "tmp", the server cannot put a message into the folder, so
  // archiving and moving fail while reading still works.
  const setRights = (rights: number) => {
    for (const folder of ['.Archive', '.Travel']) chmodSync(join(maildir, folder, 'tmp'), rights)
  }
  setRights(0o555)
  await rowButton('Trip', 'Move to Travel').click()
  await refusal().waitFor()
  await rowButton('Trip', 'Move to Travel').waitFor()
  // After a refused move the row is back with its button, and the status must not have become
  // completed.
  expect(statusOf('Trip')).toBe('active')

  await rowButton('News', 'Archive').click()
  // The status turns to completed although the server cannot file the mail yet. The kill comes in
  // this gap, so the next start has to find the unfinished change, try it, report the refusal and
  // open the to-do again.
  await waitFor('the to-do to be done', () => statusOf('News') === 'completed')
  await app.process().kill()
  await app.startAgain()
  await refusal().waitFor()
  await waitFor('it to be open again', () => statusOf('News') === 'active')
  // The rights come back only after the refusal has been dealt with. Earlier, the archive of News
  // could have succeeded.
  setRights(0o777)

  await agent.open()
  await rowButton('Plans', 'Archive').click()
  // Nothing is awaited between the click and the kill, so the archive may be cut off at any point.
  await app.process().kill()
  await app.startAgain()
  await agent.open()
  // On a busy machine the archive may have been finished before the kill.
  if (statusOf('Plans') === 'active') await rowButton('Plans', 'Archive').click()
  await waitFor('the to-do to be done', () => statusOf('Plans') === 'completed')
  await expect.poll(() => onServer('Archive')).toEqual(['Plans'])
  // News is still in the inbox: its refused archive was taken back and not tried again once the
  // rights were restored.
  await expect.poll(() => onServer('INBOX')).toEqual(['News', 'Trip'])
})

test('a section of forty to-dos is archived at once, except for the three whose mail is missing', async () => {
  // An index gives "Gone" when dividing it by 13 leaves 5. Below 40 these are 5, 18 and 31, so 37
  // offers remain to be archived.
  const names = Array.from({ length: 40 }, (_, index) => `${index % 13 === 5 ? 'Gone' : 'Offer'} ${index}`)
  const { app, row, todos, onServer } = await openHome(names, 'cleanup')
  const archiveAll = app.page().getByRole('button', { name: 'Archive all' })
  await archiveAll.dblclick()
  const open = () => todos.list().flatMap(({ id, status }) => (status === 'active' ? id : []))
  // The names are sorted as text, which puts "Gone 5" behind "Gone 18" and "Gone 31".
  const gone = ['Gone 18', 'Gone 31', 'Gone 5']
  await expect.poll(() => open().sort()).toEqual(gone)
  await app.page().getByRole('button', { name: 'Clean up' }).click()
  for (const name of gone) await row(name).waitFor()
  expect(await row('Offer 0').count()).toBe(0)
  // The three messages are still on the server, because their to-dos named other ids and nothing
  // could be archived through them.
  await expect.poll(() => onServer('INBOX')).toEqual(gone)
  // The log must name the batch once, although the button was clicked twice. With no such entry
  // match gives null, which fails as well.
  expect(
    app
      .process()
      .output()
      .match(/cleanup action:archive/g),
  ).toHaveLength(1)
})
