import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { DezarudDirectorySnapshot } from '#shared/types/dezarud.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import ForwardToDezarudDialog from '../../forward-to-dezarud-dialog.vue'

test('channels and people that were looked for without a network are offered once the servers answer', async () => {
  const workspace = { id: 'srv', slug: 'studio', name: 'Studio' }
  const known: DezarudDirectorySnapshot = {
    agents: [],
    fetchedAt: 1,
    ownerId: 'ada',
    serverIds: ['srv'],
    channels: [],
  }
  const channels = [{ workspace, channel: { id: 'elms', name: 'Elms' } }]
  let isOnline = false
  const answer = <Data>(data: Data): IpcResult<Data> =>
    isOnline ? { success: true, data } : { success: false, error: { message: 'offline' } }
  const { push } = openPageBridge({
    auth: { getSession: () => null },
    nativeAgent: {
      dezarudAgentsCached: () => ({ success: true, data: known }),
      dezarudAgents: () => answer({ ...known, channels }),
      dezarudMemberSearch: () => answer([{ actorId: 'e1', serverId: 'srv', displayName: 'Elmar' }]),
    },
  })
  showComponent(ForwardToDezarudDialog, { detail: exampleEmail('m1', 0), provider: 'gmail' })
  const dialog = page.getByRole('dialog', { name: 'Forward to Dezarud' })
  await dialog.getByRole('combobox').fill('Elm')
  await expect.element(dialog.getByText('People could not be searched for.')).toBeVisible()
  await dialog.getByRole('textbox', { name: 'Your note' }).fill('@elm')
  // Among the recipients, and beside the note.
  await expect.poll(() => page.getByText('People could not be searched for.').elements()).toHaveLength(2)

  isOnline = true
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(dialog.getByRole('option', { name: /Elms/ })).toBeVisible()
  await expect.poll(() => page.getByRole('option', { name: /Elmar/ }).elements()).toHaveLength(2)
})
