import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { suggestedTodos } from '#local-backend/agent/todos/todos.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { dataOf } from './support/data-of.ts'
import { offerService, startPrivateBus } from './support/desktop/private-bus.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const MAIL = 'From: ben@mail.test\r\nSubject: Tea\r\nMessage-ID: <tea@mail.test>\r\n\r\nTea?'

test('to-dos are not requested while hidden, follow their mail, and show without a network', async () => {
  const system = await startPrivateBus()
  const screen = await createMailScreen(
    { messagesPerMailbox: 5 },
    { DBUS_SYSTEM_BUS_ADDRESS: system.address },
  )
  const { app } = screen
  const { accountId, address, otherClient } = await screen.addDovecotAccount()
  await otherClient.append('INBOX', MAIL)
  const { projects } = app.backend.store.of(scriptedAgent)
  projects.create({ type: 'vedovud_agent', name: 'Plans', sessionState: {} })
  await screen.signIn()
  const inbox = { accountId, folderId: 'INBOX' }
  const mail = await waitFor('the mail', async () => {
    const list = app.page().evaluate(query => vedovudBridge.mail.listFromCache(query), inbox)
    return (await dataOf(list)).emails[0]
  })

  const todos = app.backend.store.of(suggestedTodos)
  const [sample] = todos.list()
  if (!sample) throw new Error('The sample has no to-do')
  const metadata = { message_id: mail.id, account_email: address, platform: 'imap' }
  todos.put({ ...sample, id: 'tea', metadata })
  const readCached = () => dataOf(app.page().evaluate(() => vedovudBridge.nativeAgent.homeTodosCached()))
  const readTodo = async () => (await readCached()).todos.find(({ id }) => id === 'tea')
  await app.page().evaluate(() => vedovudBridge.nativeAgent.homeTodosOpen({ openGeneration: 1 }))
  await waitFor('the to-do', async () => (await readTodo())?.meta.messageId === mail.id)

  const login = await offerService(system.address, 'org.freedesktop.login1')
  const session = app.environment.DBUS_SESSION_BUS_ADDRESS ?? ''
  const screenSaver = await offerService(session, 'org.gnome.ScreenSaver')
  const lock = (isOn: boolean) =>
    screenSaver.signal('/org/gnome/ScreenSaver', 'org.gnome.ScreenSaver', 'ActiveChanged', ['b', isOn])
  const sleep = (isOn: boolean) =>
    login.signal('/org/freedesktop/login1', 'org.freedesktop.login1.Manager', 'PrepareForSleep', ['b', isOn])
  const minimize = (isOn: boolean) =>
    isOn ? app.page().evaluate(() => vedovudBridge.window.minimize()) : screen.clickNotification({})
  const pauses: readonly ((isOn: boolean) => unknown)[] = [minimize, lock, sleep]
  for (const pause of pauses) {
    await waitFor('the server to hold a wait', () => todos.waits === 1)
    await pause(true)
    await waitFor('the server to hold nothing', () => todos.waits === 0)
    await pause(false)
  }
  await waitFor('the server to hold a wait', () => todos.waits === 1)
  // A browser ends its connections when the machine falls asleep.
  await app.process().reconnect()

  await dataOf(
    app.page().evaluate(moved => vedovudBridge.mail.archive(moved), { ...inbox, emailId: mail.id }),
  )
  const newId = await waitFor('the to-do to follow', async () => {
    const messageId = (await readTodo())?.meta.messageId
    return messageId !== mail.id && messageId
  })
  await waitFor('the server to follow', () => todos.get('tea')?.metadata.message_id === newId)

  const complete = { todoId: 'tea', status: 'completed' } as const
  const completed = app.page().evaluate(change => vedovudBridge.nativeAgent.homeTodoUpdate(change), complete)
  expect(await dataOf(completed)).toEqual({ failed: [] })
  await otherClient.mailboxOpen('Archive')
  await waitFor(
    'the moved mail to be read',
    async () => String(await otherClient.search({ seen: true })) === '1',
  )

  // Only the server sets the time of the user's last action.
  await waitFor('the server to confirm it', async () => (await readTodo())?.lastUserActionAt)
  expect((await readTodo())?.status).toBe('completed')
  const { todos: last } = await readCached()
  const readRecents = () =>
    dataOf(
      app.page().evaluate(page => vedovudBridge.nativeAgent.recentsListCache(page), { offset: 0, limit: 5 }),
    )
  const recents = await readRecents()
  expect(recents.items).toMatchObject([{ name: 'Plans' }])
  await app.process().quit()
  await app.backend.close()
  await app.startAgain()
  expect((await readCached()).todos).toEqual(last)
  expect(await readRecents()).toEqual(recents)
})
