import { expect, test, vi } from 'vitest'
import type { AgentDock } from '#renderer/core/ports/agent-dock.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'

const createDock = () => {
  const slot = () => ({ open: false, width: 320, context: null, telemetrySource: null })
  const slots: AgentDock['slots'] = { mail: slot(), calendar: slot() }
  return {
    slots,
    panel: {},
    toggle(workspace: 'mail' | 'calendar') {
      slots[workspace].open = !slots[workspace].open
    },
    bindContext() {},
    seed: vi.fn<AgentDock['seed']>(),
  }
}

test('the assistant gets the open message, with its conversation and with no other', async () => {
  const dock = createDock()
  const attachEmail = vi.fn()
  const { workspace, store, gmail, sync, settle } = await openWorkspace(dock, {
    attachEmail,
    attachCalendar: () => {},
  })
  workspace.onSummarizeEmail()
  workspace.onAgentAttach()
  expect([dock.seed.mock.calls, attachEmail.mock.calls, dock.slots.mail.open]).toEqual([[], [], false])

  const first = gmail.deliver({ subject: 'Railing' })
  await sync(gmail, gmail.folderId('inbox'))
  const row = store.emails.find(({ id }) => id === first.id)
  if (!row) throw new Error('The message has not arrived')
  await workspace.selectEmail(row)
  await settle()
  workspace.onSummarizeEmail()
  workspace.onSummarizeEmail()
  expect(dock.slots.mail).toMatchObject({ open: true, telemetrySource: 'email_detail' })
  expect(dock.seed).toHaveBeenLastCalledWith(
    'mail',
    expect.objectContaining({ email: expect.objectContaining({ messageId: row.id, platform: 'gmail' }) }),
  )

  store.thread = [{ ...row, id: 'other', threadId: 'other', from: 'Somebody else', textBody: 'Hello' }]
  workspace.onAgentAttach()
  expect(attachEmail.mock.lastCall?.[1]).toMatchObject([{ from: row.from }])
})
