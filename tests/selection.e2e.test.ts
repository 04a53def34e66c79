/*
 * Selects, moves, restores and stars messages with keys, then combines keys with a selection made
 * by a click. The results are read from the mailbox on the backend, so a change that is only shown
 * on the screen does not pass. `tabTo` walks to a control with the Tab key, which also proves that
 * it can be reached that way.
 */
import type { Locator, Page } from 'playwright'
import { expect, test } from 'vitest'
import { createMailScreen } from './support/app/mail-screen.ts'

const tabTo = async (page: Page, control: Locator): Promise<void> => {
  await control.waitFor()
  // Looks before each press, so a control that already has the focus needs none. The limit ends
  // the walk when the focus never arrives.
  for (let presses = 0; presses < 60; presses++) {
    if (await control.evaluate(element => element.matches(':focus'))) return
    await page.keyboard.press('Tab')
  }
  throw new Error('Tab does not lead to the control')
}

test('keys select a range, move it and undo that, and then apply to what a click has selected', async () => {
  const { app, outlook, signIn, folder, line, stretchTimers } = await createMailScreen({
    messagesPerMailbox: 0,
  })
  outlook.addFolder({ id: 'harbour', name: 'Harbour', wellKnownName: null, parentId: null })
  const [now, subjects] = [Date.now(), ['First plan', 'Second plan', 'Third plan']]
  // Each message is a second older than the one before, so "First plan" is at the top of the list.
  const sent = subjects.map((subject, index) => outlook.deliver({ subject, date: now - index * 1000 }))
  const inbox = outlook.folderId('inbox')
  const readFolders = () => sent.map(({ id }) => outlook.find(id)?.folderIds.join())
  await signIn()
  const page = app.page()
  await stretchTimers()
  const pane = page.getByRole('region', { name: '2 messages selected' })

  await folder('Inbox', outlook.owner.address).press('Enter')
  await tabTo(page, line('First plan'))
  const press = async (...keys: readonly string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  // Selects the first message, steps down and extends the selection to the second. After Escape,
  // the same two are selected upwards from the second.
  await press('Control+Space', 'ArrowDown', 'Shift+Space')
  await pane.waitFor()
  await press('Escape')
  await pane.waitFor({ state: 'detached' })
  await press('Control+Space', 'ArrowUp', 'Shift+Space')
  await tabTo(page, pane.getByRole('button', { name: 'Move', exact: true }))
  await page.keyboard.press('Enter')
  // The typed letters narrow the choice to "Harbour", and the line break presses Enter. The third
  // message was not selected and must stay.
  await page.keyboard.type('harb\n')
  await expect.poll(readFolders).toEqual(['harbour', 'harbour', inbox])
  expect(await pane.count()).toBe(0)

  await tabTo(page, page.getByRole('button', { name: 'Undo' }))
  await page.keyboard.press('Enter')
  await expect.poll(readFolders).toEqual([inbox, inbox, inbox])
  for (const subject of subjects) await line(subject).waitFor()

  const selectAll = page.getByRole('checkbox', { name: 'Select all' })
  await selectAll.click()
  // A name given as text matches any part of the label, so this finds the region whatever the
  // number in front.
  await page.getByRole('region', { name: 'messages selected' }).waitFor()
  // The focus is still on the clicked checkbox, yet the key must star all three messages.
  await page.keyboard.press('s')
  await expect.poll(() => sent.map(({ id }) => outlook.find(id)?.starred)).toEqual([true, true, true])

  await selectAll.press('Space')
  await page.getByRole('region', { name: 'messages selected' }).waitFor()
  // Changing to the second tab must end the selection.
  await page.getByRole('tab').nth(1).press('Enter')
  await page.getByRole('region', { name: 'messages selected' }).waitFor({ state: 'detached' })
})
