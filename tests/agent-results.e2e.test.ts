// The card that shows what the agent has found in a turn.

import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { refusal } from '#local-backend/answers.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { startMailScreen } from './support/app/mail-screen.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const COUNT = 60
const READ = 'POST /api/vu-zodar/emails/read'
const MARK_READ = 'POST /api/vu-zodar/emails/mark-read-batch'

test('e-mails that the agent names show details from the device, and can be marked as read on their server', async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 2 * COUNT })
  const { app, gmail } = screen
  const { faults, requests, store } = app.backend
  const agent = store.of(scriptedAgent)
  agent.conduct.isLifelike = false
  const inbox = gmail.folderId('inbox')
  const messages = gmail.messages.filter(({ folderIds }) => folderIds.includes(inbox)).slice(0, COUNT)
  // The scene runs when its name is asked for. Its tool result holds ids and unread flags but no
  // subjects, so whatever else the card shows must come from somewhere other than the agent.
  agent.scenes.push({
    name: 'bare list',
    async play({ callTool, say }) {
      const emails = messages.map(({ id, unread }) => ({ message_id: id, unread }))
      const command = `zub gmail list --account ${gmail.owner.address} --limit ${COUNT}`
      await callTool('bash', { command }, () => JSON.stringify({ status: 'ok', emails }))
      await say('These are all.')
    },
  })
  // The last of the named messages stands for all of them: once it can be read with cacheOnly, the
  // test takes the others to be on the device too. Without this wait the card could need the
  // server for details.
  const oldest = { emailId: messages.at(-1)?.id ?? '', accountId: gmail.accountId, cacheOnly: true }
  const isCached = () =>
    app.page().evaluate(async query => (await vedovudBridge.mail.readEmail(query)).success, oldest)
  await expect.poll(isCached).toBe(true)
  const { open, ask, transcript } = agentScreen(screen)
  await open()
  await ask('bare list')
  const references = transcript().getByRole('region', { name: 'E-mails', exact: true })
  // The card starts with three rows, so with 60 messages the button reads "Show 57 more".
  await references.getByRole('button', { name: `Show ${COUNT - 3} more` }).click()
  const rows = references.getByRole('listitem')
  await expect
    .poll(() => rows.locator('.subject').allTextContents())
    .toEqual(messages.map(({ subject }) => subject))
  // This has to be checked before a row is opened. An empty list shows that the 60 subjects were
  // found without one read request.
  expect(requests.to(READ)).toEqual([])
  expect(await findAccessibilityFaults(app.page())).toEqual([])

  const marks = rows.getByRole('img', { name: 'Unread' })
  // The index of a message serves as the index of its row, which holds because the subjects were
  // just compared in order. The first two unread ones are used, and isUnread asks the mail
  // server's copy anew at each call.
  const [opened, refused] = messages.flatMap(({ id, unread }, index) =>
    unread ? [{ row: rows.nth(index).getByRole('button'), isUnread: () => gmail.find(id)?.unread }] : [],
  )
  const count = await marks.count()
  await opened?.row.click()
  await expect.poll(() => opened?.isUnread()).toBe(false)
  await expect.poll(() => marks.count()).toBe(count - 1)
  const answered = Promise.withResolvers<void>()
  // The refusal is held back so that the state in between can be seen. With 5 marks at first,
  // opening one message leaves 4, the second click shows 3 at once, and the released refusal
  // brings back 4.
  faults.plan(MARK_READ, { heldUntil: answered.promise, answer: refusal(400, 'invalid_request') })
  await refused?.row.click()
  await expect.poll(() => marks.count()).toBe(count - 2)
  answered.resolve()
  await expect.poll(() => marks.count()).toBe(count - 1)
  expect(refused?.isUnread()).toBe(true)
})
