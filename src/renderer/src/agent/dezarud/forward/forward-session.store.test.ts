/*
 * Drives a forward session through a user's steps: choose recipients, confirm, fail, change
 * something and confirm again. `openForward` joins the renderer's stores to the handlers of the
 * main process and to the team chat of the test backend, and `begin` starts a session in it. What
 * the renderer asked for is read from `sent`, and what arrived in a channel from `posts`; the two
 * differ when a request is refused or repeated. The order of choosing matters, because messages
 * are sent in that order.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { teamChat } from '#local-backend/team-chat/team-chat.ts'
import { createDezarudService } from '#main/agent/workspace/dezarud-service.ts'
import { dezarudDirectoryHandlers } from '#main/app/bridge/agent/dezarud-directory-handlers.ts'
import { dezarudForwardHandlers } from '#main/app/bridge/mail/sending/dezarud-forward-handlers.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { DezarudForward } from '#shared/types/dezarud-forward.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openMailbox, USER } from '#tests/support/mailbox/open-mailbox.ts'
import { WINDOW } from '#tests/support/mailbox/open-sending.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { selectionOf } from '../destination-items.ts'
import { useDezarudDirectoryStore } from '../directory-store.ts'
import { useForwardSession } from './forward-session.ts'
import { channelRecipientSelection } from './recipients.ts'

type Outcome = 'posted' | 'refused' | 'answer lost'

/** Opens a message with the real connection to the team chat. `outcomes` determines how the next posts to a channel end. */
const openForward = async () => {
  const world = await openMailbox({ messagesPerMailbox: 1 })
  const dezarudService = createDezarudService({ ...world, userDataPath: temporaryFolder() })
  afterUse(dezarudService.stop)
  dezarudService.startForUser(USER)
  const window = openStores({ ...world, agentHandlers: dezarudDirectoryHandlers({ dezarudService }) })

  const pages: string[] = []
  const shell = { openAddress: async (address: string) => void pages.push(address) }
  const handlers = dezarudForwardHandlers({
    emailApi: world.api,
    mailService: world.service,
    environment: world.environment,
    shell,
  })
  const outcomes = new Map<string, Outcome>()
  const failure = { success: false, error: { message: 'fetch failed' } }
  // A refused request never reaches the handler, so nothing is posted. With a lost answer the
  // handler does run and the post exists, but the renderer is told that it failed. Channels
  // without an outcome get the handler's own answer.
  window.intercept('forwardToDezarud', async (_, forward) => {
    const outcome = outcomes.get((forward as DezarudForward).channelId)
    if (outcome === 'refused') return failure
    const answer = await handlers.forwardToDezarud(WINDOW, forward as DezarudForward)
    return outcome === 'answer lost' ? failure : answer
  })
  window.intercept('openDezarudChannel', (_, channel) =>
    handlers.openDezarudChannel(WINDOW, channel as Parameters<typeof handlers.openDezarudChannel>[1]),
  )

  const directory = useDezarudDirectoryStore()
  // `channel` looks up its rows in this store, so the store has to be filled before a test chooses
  // a recipient.
  await directory.refreshDezarudDirectory()
  const mailbox = world.mail.of('gmail')
  const [message] = mailbox.messages
  const begin = (more: Partial<EmailRow> = {}, viewFolderId: string | null = null) => {
    const ended = { count: 0 }
    // A session lasts as long as the component that calls it. This scope takes the component's
    // place.
    const scope = effectScope()
    afterUse(() => scope.stop())
    const session = scope.run(() =>
      useForwardSession({
        detail: { id: message?.id, accountId: mailbox.accountId, ...more } as EmailRow,
        provider: 'gmail',
        viewFolderId,
        onDone: () => void ended.count++,
      }),
    )
    if (!session) throw new Error('The scope has ended')
    return { ...session, ended, end: () => scope.stop() }
  }
  const channel = (name: string) => {
    const row = directory.dezarudChannels.find(({ channel }) => channel.name === name)
    if (!row) throw new Error(`There is no channel ${name}`)
    return channelRecipientSelection(row)
  }
  const chat = world.backend.store.of(teamChat)
  /** The user's own posts. */
  const posts = (channelId: string) =>
    chat.channel(channelId).posts.filter(({ sender }) => sender === chat.me).length
  const sent = () => window.callsOf('forwardToDezarud') as readonly DezarudForward[]
  return { ...world, window, directory, outcomes, pages, begin, channel, posts, sent }
}

test('each recipient gets the message once, however often the user has to try', async () => {
  const { begin, channel, outcomes, posts, sent, pages, window } = await openForward()
  const session = begin()
  for (const name of ['Design', 'Office', 'Permits']) session.toggleRecipient(channel(name))
  // The post arrives in Office, but the session has to treat it as failed.
  outcomes.set('office', 'answer lost')
  await session.confirm('Look')
  expect(session.state.recipients.map(({ failed }) => failed)).toEqual([false, true, false])
  expect(session.state).toMatchObject({ phase: 'compose', error: expect.stringContaining('1 recipient') })
  // The forward is not done for the user, although Office already has its post.
  expect([session.ended.count, posts('office')]).toEqual([0, 1])

  outcomes.clear()
  await session.confirm('Look')
  // The second attempt goes to Office alone, since the other two are known to have the message.
  expect(sent().map(({ channelId }) => channelId)).toEqual(['design', 'office', 'permits', 'office'])
  // The whole request is the same, including its idempotency key. That is why Office still has one
  // post after two requests.
  expect(sent()[3]).toEqual(sent()[1])
  expect(['design', 'office', 'permits'].map(posts)).toEqual([1, 1, 1])
  // The toast names all three recipients, not just the one of the last attempt.
  expect([session.ended.count, window.toastTexts()]).toEqual([
    1,
    ['Forwarded to Design, Office, and Permits'],
  ])
  // The action opens the channel that received the message first. Its click handler returns no
  // promise, so the page that it opens is polled for.
  await useAppToast().toasts.value[0]?.action?.onClick()
  await expect
    .poll(() => pages)
    .toEqual([expect.stringMatching(/\/dezarud\/ellison-partner\/channel\/design$/)])

  const events = window.usageEvents().filter(([name]) => String(name).startsWith('mail_forward'))
  // There is one confirmation and one result for each attempt, not for each recipient. The count
  // falls from 3 to 1 because only pending recipients are counted.
  expect(events.map(([name, properties]) => [name, properties])).toMatchObject([
    ['mail_forward_to_dezarud_confirm', { retry: false, recipient_count: 3, target_kind: 'channel' }],
    ['mail_forward_to_dezarud_failure', { retry: false, error_type: 'network' }],
    ['mail_forward_to_dezarud_confirm', { retry: true, recipient_count: 1 }],
    ['mail_forward_to_dezarud_success', { retry: true }],
  ])
})

test('a changed note creates a new message, and removing the failed recipients completes the forward', async () => {
  const { begin, channel, outcomes, sent, window } = await openForward()
  const session = begin()
  for (const name of ['Design', 'Office']) session.toggleRecipient(channel(name))
  outcomes.set('design', 'refused').set('office', 'refused')
  await session.confirm('Look')
  // Nothing was delivered, so the error is the general one without a number of recipients.
  expect(session.state.error).toBe('This could not be forwarded. Try again.')
  outcomes.delete('design')
  await session.confirm('Look at this')
  const [, , design, office] = sent()
  // Two recipients with two different notes make four requests, each with a key of its own.
  expect(new Set(sent().map(({ idempotencyKey }) => idempotencyKey)).size).toBe(4)
  expect([design?.caption, office?.caption]).toEqual(['Look at this', 'Look at this'])

  // Removes Office, which was refused twice. Design has the message already, so confirming sends
  // no fifth request and ends the forward at once.
  session.toggleRecipient(channel('Office'))
  await session.confirm('Look at this')
  expect([sent().length, session.ended.count, window.toastTexts()]).toEqual([4, 1, ['Forwarded to Design']])
})

test('a destination can be chosen only once, and at most five are accepted', async () => {
  const { begin, channel, directory } = await openForward()
  const session = begin()
  const [agent] = directory.dezarudAgents
  if (!agent) throw new Error('There are no agents')
  const toAgent = selectionOf({ kind: 'agent-dm', agent })
  const everything = [...directory.dezarudChannels.map(({ channel: { name } }) => channel(name))]
  // The first five are accepted. Those after them, and the agent, leave the list as it is and set
  // the error.
  for (const selection of everything) session.toggleRecipient(selection)
  session.toggleRecipient(toAgent)
  expect(session.state.recipients).toHaveLength(5)
  expect(session.state.error).toBe('You can forward to 5 recipients at once.')
  // The same channel under another name and icon is still the same recipient, so this removes
  // Design. That makes room for the agent, which would otherwise be refused again.
  session.toggleRecipient({
    ...channel('Design'),
    channelName: 'Drawings',
    channelIconUrl: 'https://x.test/',
  })
  session.toggleRecipient(toAgent)
  expect(session.state.recipients.at(-1)?.key).toBe(`agent:${agent.serverId}:${agent.id}`)
  expect(session.state).toMatchObject({ error: '', recipients: { length: 5 } })
})

test('a post of a group mailbox is sent with both of its ids', async () => {
  const { begin, channel, sent } = await openForward()
  // Each case is an email and the folder being viewed. The first three find the group through the
  // email's folder, through the viewed folder and through the email's own group id. The fourth
  // lacks a conversation, and in the fifth the email's own folder, the inbox, outweighs the viewed
  // one.
  const cases = [
    [{ conversationId: 'c1', folderId: 'group-g1' }, null],
    [{ conversationId: 'c1' }, 'group-g1'],
    [{ conversationId: 'c1', groupId: 'g1' }, null],
    [{ folderId: 'group-g1' }, null],
    [{ conversationId: 'c1', folderId: 'INBOX' }, 'group-g1'],
  ] as const
  for (const [email, viewFolderId] of cases) {
    const session = begin(email, viewFolderId)
    session.toggleRecipient(channel('Design'))
    // An empty note is allowed.
    await session.confirm('')
  }
  const both = ['g1', 'c1']
  expect(sent().map(({ groupId, conversationId }) => [groupId, conversationId])).toEqual([
    both,
    both,
    both,
    [undefined, undefined],
    [undefined, undefined],
  ])
})

test('nothing more is sent after the user has signed out', async () => {
  const { begin, channel, window, sent } = await openForward()
  const session = begin()
  for (const name of ['Design', 'Office']) session.toggleRecipient(channel(name))
  // Holds back the answer that names the channel for Design, so that signing out falls between
  // resolving the destination and posting to it.
  const held = window.agent.holdNext('dezarudResolve')
  const sending = session.confirm('Look')
  await held.answered
  window.signOut()
  held.release()
  await sending
  // Design is not posted, the loop ends before Office, and the user who has left gets no toast.
  expect([sent().length, session.ended.count, window.toastTexts()]).toEqual([0, 0, []])
})
