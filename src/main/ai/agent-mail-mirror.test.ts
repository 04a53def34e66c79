/*
 * Checks that changes announced in the agent's tool calls reach the device's storage although the
 * server sends no updates of its own. One test runs whole conversations against the test server
 * and lets the mirror listen to their events; the others hand tool calls straight to it. The
 * mirror does not report when a change is finished, so the tests wait with a barrier call or poll
 * the stored mail.
 */
import { expect, test } from 'vitest'
import type { AINavigation } from '#shared/types/ai-conversation.ts'
import { filedEmail, folderOf, openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { AISyncService } from './agent-mail-mirror.ts'
import { AIConversationService } from './conversation.ts'

/** Opens a mailbox that changes only through the mirror, because no other changes arrive from the server. */
const openMirror = async () => {
  const world = await openQuietMailbox(0)
  const { storage } = world.stores()
  const navigations: AINavigation[] = []
  const mirror = new AISyncService({
    control: world.service.controlPlane,
    sendToRenderers: (_namespace, _name, payload) => void navigations.push(payload),
  })
  const server = world.mail.of('outlook')
  const inbox = folderOf(world.mailbox, server.accountId, 'inbox')

  const cache = (id: string, folders: readonly string[] = [inbox.folderId]) => {
    const { email } = filedEmail(inbox, id, Date.now(), { unread: true })
    return storage.setEmails([{ email, folders }])
  }
  // Without an id the field is left out, so the mirror builds its key from the name and the
  // arguments. Arguments given as text are passed on unchanged, which allows JSON that is cut off.
  const call = (id: string | undefined, name: string, args: object | string) => ({
    ...(id && { id }),
    function: { name, arguments: typeof args === 'string' ? args : JSON.stringify(args) },
  })
  const show = (payload: Readonly<Record<string, unknown>>) =>
    mirror.onAIEvent({ reqId: 'r', type: 'event', payload })
  let barriers = 0
  return {
    ...world,
    storage,
    mirror,
    navigations,
    server,
    inbox,
    cache,
    call,
    show,
    /** Waits for all earlier changes, which are made in the order of their calls. */
    async settle() {
      // Each barrier needs a new id: the mirror would skip a call id that it has handled, and a
      // mail that is already starred would end the wait at once.
      const id = `barrier-${barriers++}`
      await cache(id)
      show({ tool_calls: [call(id, 'set_flag', { email_id: id })] })
      await waitFor('the earlier changes', async () => (await storage.getEmail(id))?.isStarred === true)
    },
  }
}

test('changes by the agent on the server are visible on the device at once', async () => {
  const { server, cache, storage, mirror, navigations, auth, environment, mailbox } = await openMirror()
  let ended = 0
  const conversation = new AIConversationService(
    event => {
      if (event.type === 'done') ended += 1
    },
    { auth, environment },
  )
  conversation.addEventListener(mirror.onAIEvent)
  const ask = async (userInput: string): Promise<void> => {
    const before = ended
    conversation.ask({ reqId: userInput, userInput })
    await waitFor('the turn to end', () => ended > before)
  }
  const read = async (id: string) => {
    const email = await storage.getEmail(id)
    return (
      email && {
        unread: email.unread,
        isStarred: email.isStarred,
        folders: await storage.getFoldersForEmail(id),
      }
    )
  }

  const { id } = server.deliver({ subject: 'Lease' })
  await cache(id)
  const inInbox = { folders: [server.folderId('inbox')] }
  // The mail starts unread and unstarred in the inbox, so each step needs a real change. Archiving
  // comes last because it takes away the folder that the other steps expect.
  const steps = [
    ['Mark "Lease" as read', { unread: false, ...inInbox }],
    ['Mark "Lease" as unread', { unread: true, ...inInbox }],
    ['Star "Lease"', { isStarred: true, ...inInbox }],
    ['Unstar "Lease"', { isStarred: false, ...inInbox }],
    ['Archive "Lease"', { folders: [] }],
  ] as const
  for (const [prompt, expected] of steps) {
    await ask(prompt)
    // The turn can end before the stored mail has changed, because the mirror does not wait for
    // its changes.
    await expect.poll(() => read(id), { message: prompt }).toMatchObject(expected)
  }
  // The server has the mail in its archive while the device shows no folder, so the empty list
  // does not come from a sync.
  expect(server.find(id)?.folderIds).toEqual([server.folderId('archive')])

  const [moved, deleted] = [server.deliver({ subject: 'Offer' }).id, server.deliver({ subject: 'Spare' }).id]
  await cache(moved)
  await cache(deleted)
  await ask('Move "Offer" away')
  await expect.poll(() => read(moved)).toMatchObject({ folders: [] })
  await ask('Delete "Spare"')
  await expect.poll(() => read(deleted)).toBeNull()

  const question = server.deliver({ subject: 'Question' })
  await ask('Answer "Question" and say that I have read it')
  await expect.poll(() => navigations).toEqual([{ kind: 'open-drafts-folder' }])
  const drafts = folderOf(mailbox, server.accountId, 'drafts')
  const { emails } = await storage.getEmailsForFolder(drafts.accountId, drafts.folderId)
  const [draft] = emails
  expect(draft).toMatchObject({ subject: 'Re: Question', threadId: question.threadId })
  await ask('Send "Re: Question"')
  await expect.poll(() => storage.getEmail(String(draft?.id))).toBeNull()
  expect(server.messages[0]).toMatchObject({ subject: 'Re: Question', folderIds: [server.folderId('sent')] })
})

test('a call that is shown several times is carried out once, as soon as it is complete', async () => {
  const { cache, call, show, settle, storage } = await openMirror()
  await cache('a')
  const isStarred = async () => (await storage.getEmail('a'))?.isStarred
  const star = { message_id: 'a' }
  for (const id of ['known', undefined]) {
    const whole = call(id, 'gmail_set_flag', star)
    // The cut-off arguments do not parse, so this call is dropped before its key is stored and the
    // whole call can still run later. The other entries name no known tool and must not cause an
    // error.
    show({ tool_calls: [call(id, 'gmail_set_flag', '{"message_id":'), null, 'x', {}] })
    await settle()
    expect(await isStarred()).toBe(false)
    show({ tool_calls: [whole], message: { tool_calls: [whole] } })
    await settle()
    expect(await isStarred()).toBe(true)
    // Makes a repeated execution visible, because starring twice looks the same as starring once.
    // It also prepares the second round, whose key starts with "anon:" and is therefore new.
    await storage.patchEmailMeta('a', { isStarred: false })
    show({ message: { tool_calls: [whole] } })
    await settle()
    expect(await isStarred()).toBe(false)
  }
})

test('only the newest calls are remembered after a long turn', async () => {
  const { cache, call, show, settle, storage, mirror } = await openMirror()
  await cache('a')
  const unstar = () => storage.patchEmailMeta('a', { isStarred: false })
  const calls = Array.from({ length: 300 }, (_, index) => call(`c${index}`, 'set_flag', { email_id: 'a' }))
  show({ tool_calls: calls })
  await settle()
  await unstar()
  // The end of a turn trims the memory. It holds 301 keys, c0 to c299 and one barrier, which is
  // more than 256, so the 173 oldest go and 128 stay: c173 to c299 and the barrier. The last 100
  // calls are thus still known, while c0 runs again.
  mirror.onAIEvent({ reqId: 'r', type: 'done' })
  show({ tool_calls: calls.slice(-100) })
  await settle()
  expect(await storage.getEmail('a')).toMatchObject({ isStarred: false })
  show({ tool_calls: calls.slice(0, 1) })
  await settle()
  expect(await storage.getEmail('a')).toMatchObject({ isStarred: true })
})

test('a message is removed from the inbox before any other folder, and mail that is not on the device changes nothing', async () => {
  const { cache, call, show, settle, storage } = await openMirror()
  // The columns are the id, the folders before the move and those left after it. INBOX wins
  // wherever it stands, then a name that contains "inbox", then the first folder.
  const places = [
    ['two', ['Work', 'INBOX'], ['Work']],
    ['odd', ['Work', 'My-Inbox'], ['Work']],
    ['one', ['Work'], []],
  ] as const
  for (const [id, folders] of places) await cache(id, folders)
  const message_ids = places.flatMap(([id]) => [id, `unknown-${id}`, ''])
  // Only the value false would keep the mail unread, so the text "no" still marks it as read.
  show({ tool_calls: [call('read', 'outlook_mark_as_read', { message_ids, is_read: 'no' })] })
  show({ tool_calls: [call('move', 'gmail_move_email', { message_ids })] })
  // A sent reply also names the message that it answers.
  show({ tool_calls: [call('send', 'send_email', { draft_id: 'gone', message_id: 'two' })] })
  await settle()
  // A call for several mails handles them one by one, and the mirror does not make later calls
  // wait for it, so a single barrier may overtake it.
  await settle()
  for (const [id, , left] of places) {
    await expect.poll(() => storage.getFoldersForEmail(id)).toEqual(left)
    expect(await storage.getEmail(id)).toMatchObject({ unread: false })
  }
})
