/*
 * Checks what the assistant receives, first with no message open and then with one. The last step
 * leaves a foreign conversation in the store, to show that it is not passed on.
 */
import { expect, test, vi } from 'vitest'
import { createAgentDock } from '#renderer/agent/agent-dock.ts'
import { createMemoryStorage } from '#tests/support/memory-storage.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'

test('the assistant gets the open message with its own conversation', async () => {
  vi.stubGlobal('localStorage', createMemoryStorage())
  const dock = createAgentDock({})
  const attachEmail = vi.fn()
  const { workspace, store, gmail, sync, settle } = await openWorkspace(dock, {
    attachEmail,
    attachCalendar: () => {},
  })
  workspace.onSummarizeEmail()
  workspace.onAgentAttach()
  // Without an open message both handlers return before they reach the dock.
  expect([dock.slots.mail.seed, attachEmail.mock.calls, dock.slots.mail.open]).toEqual([null, [], false])

  const first = gmail.deliver({ subject: 'Railing' })
  await sync(gmail, gmail.folderId('inbox'))
  const row = store.emails.find(({ id }) => id === first.id)
  if (!row) throw new Error('The message has not arrived')
  await workspace.selectEmail(row)
  await settle()
  workspace.onSummarizeEmail()
  // The second call must not close the dock, which a plain toggle would do.
  workspace.onSummarizeEmail()
  const email = { messageId: row.id, platform: 'gmail' }
  const { open, seed, context } = dock.slots.mail
  expect({ open, seed, context }).toMatchObject({ open: true, seed: { email }, context: { email } })

  // Its one member shares neither thread nor id with the open message, so that message is
  // described alone.
  store.thread = [{ ...row, id: 'other', threadId: 'other', from: 'Somebody else', textBody: 'Hello' }]
  workspace.onAgentAttach()
  expect(attachEmail.mock.lastCall?.[1]).toMatchObject([{ from: row.from }])
})
