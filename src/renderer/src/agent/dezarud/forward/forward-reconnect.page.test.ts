/*
 * Shows the real dialog in a browser page, over a bridge whose answers depend on `isOnline`, and
 * checks that a search which failed offline is repeated without further typing.
 * `openDialogOffline` decides what the device has stored and then shows the dialog; `setOnline`
 * changes the answers and announces the new state. The bridge and both variables are shared by the
 * tests, so each test has to begin with `openDialogOffline`.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { DezarudDirectorySnapshot } from '#shared/types/dezarud.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import ForwardToDezarudDialog from '../../forward-to-dezarud-dialog.vue'

const workspace = { id: 'srv', slug: 'studio', name: 'Studio' }
const directory = { agents: [], channels: [], fetchedAt: 1, ownerId: 'ada', serverIds: ['srv'] }
const channels = [{ workspace, channel: { id: 'elms', name: 'Elms' } }]
let known: DezarudDirectorySnapshot
let isOnline: boolean
const answer = <Data>(data: Data): IpcResult<Data> =>
  isOnline ? { success: true, data } : { success: false, error: { message: 'offline' } }
// Shared by all tests, because the page observes its network through the first bridge.
const { push } = openPageBridge({
  auth: { getSession: () => null },
  nativeAgent: {
    // Succeeds offline too, as stored data does, whereas the two requests below fail through
    // `answer`.
    dezarudAgentsCached: () => ({ success: true, data: known }),
    dezarudAgents: () => answer({ ...directory, channels }),
    dezarudMemberSearch: () => answer([{ actorId: 'e1', serverId: 'srv', displayName: 'Elmar' }]),
  },
})
const setOnline = (value: boolean): void => {
  // Has to change before the event is pushed, because the page may ask again as soon as it hears
  // of it.
  isOnline = value
  push('mail', 'onOpsNetworkStateChanged', { state: value ? 'online' : 'offline' })
}
const dialog = page.getByRole('dialog', { name: 'Forward to Dezarud' })
const openDialogOffline = (knownServerIds: readonly string[]): void => {
  // Set before the dialog is shown, since the stored directory is read as soon as the search is
  // set up.
  known = { ...directory, serverIds: knownServerIds }
  setOnline(false)
  showComponent(ForwardToDezarudDialog, { detail: exampleEmail('m1', 0), provider: 'gmail' })
}

test('channels and people that were searched offline are offered once the servers answer', async () => {
  openDialogOffline(['srv'])
  await dialog.getByRole('combobox').fill('Elm')
  await expect.element(dialog.getByText('People could not be searched for.')).toBeVisible()
  await dialog.getByRole('textbox', { name: 'Your note' }).fill('@elm')
  // One message is in the list of recipients, the other beside the note.
  await expect.poll(() => page.getByText('People could not be searched for.').elements()).toHaveLength(2)

  setOnline(true)
  await expect.element(dialog.getByRole('option', { name: /Elms/ })).toBeVisible()
  // Elmar is found by both searches, the one for recipients and the one for the note.
  await expect.poll(() => page.getByRole('option', { name: /Elmar/ }).elements()).toHaveLength(2)
})

test('people for the note are offered too, even if the device knew no workspace', async () => {
  // Without a stored workspace, the search has to load the directory first, and the failure of
  // that counts as a failed search.
  openDialogOffline([])
  await dialog.getByRole('textbox', { name: 'Your note' }).fill('@elm')
  await expect.element(page.getByText('People could not be searched for.')).toBeVisible()
  setOnline(true)
  await expect.element(page.getByRole('option', { name: /Elmar/ })).toBeVisible()
})
