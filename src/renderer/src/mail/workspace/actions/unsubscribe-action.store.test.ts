/*
 * Holds the answer to an unsubscribe request back, changes what the user sees meanwhile, and
 * checks where the letter to the list ends up. It opens in the composer if the message is still in
 * view, and otherwise waits behind a toast. The cases share one workspace and its toasts, so their
 * order counts.
 */
import { expect, test } from 'vitest'
import { popContext, pushContext } from '#renderer/core/keymap/contexts.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'
import { waitFor } from '#tests/support/wait-for.ts'

test('the message that a list wants for unsubscribing opens at once only while its mail is still shown', async () => {
  const { workspace, store, main, gmail, shell, sync, settle } = await openWorkspace()
  const from = { name: 'Offers', address: 'offers@list.example' }
  gmail.deliver({ subject: 'News', from, isBulk: true })
  await settle()
  await sync(gmail, gmail.folderId('inbox'))
  const row = await waitFor('the mail of the list', () => store.emails[0])
  const url = 'mailto:leave@list.example'
  // `goOn` runs after the request has started and before its answer, which is the moment that each
  // case varies.
  const leaveAnd = async (goOn: () => unknown) => {
    await workspace.selectEmail(row)
    const answered = Promise.withResolvers<void>()
    main.intercept('unsubscribe', async () => {
      await answered.promise
      return { success: true, data: { methodUsed: 'open_in_browser', url } }
    })
    const leaving = workspace.onUnsubscribe()
    await goOn()
    answered.resolve()
    await leaving
  }
  const recipients = () => workspace.state.composer?.prefillTo

  await leaveAnd(() => {})
  await expect.poll(recipients).toEqual(['leave@list.example'])

  await leaveAnd(() => {
    shell.activeMode.value = 'calendar'
  })
  expect([recipients(), main.toastTexts()]).toEqual([undefined, [expect.stringContaining('Offers')]])
  shell.activeMode.value = 'mail'

  // The overlay is closed only after the answer has come, so a second toast joins the first.
  await leaveAnd(() => pushContext('search.open'))
  popContext('search.open')
  expect([recipients(), main.toastTexts()]).toEqual([undefined, Array(2).fill(expect.any(String))])

  await leaveAnd(() => workspace.openComposer('new', { prefillTo: ['ada@post.example'] }))
  expect(recipients()).toEqual(['ada@post.example'])
  // The letter to Ada stays until the user asks for the other one.
  useAppToast().toasts.value[0]?.action?.onClick()
  await expect.poll(recipients).toEqual(['leave@list.example'])
})
