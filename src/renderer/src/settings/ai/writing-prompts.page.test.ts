/*
 * Tests the panel of writing prompts against a small server kept in memory, which can refuse
 * changes or confirm them without sending the list. Tests also alter its prompts directly, which
 * stands for another device, as the panel is not told. What the rows show is compared with the
 * changes the server received, so a change shown too early or sent wrongly is noticed.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, ref } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { AiShortcut } from '#shared/types/ai-write.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import AiWriteShortcutsPanel from './writing-prompts.vue'

/**
 * The exact match keeps "Delete" in the dialog apart from "Delete: One" in a row.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('textbox', { name, exact: true })
const rows = page.getByRole('listitem')
/**
 * Gives the parts of a row without gaps: name, category label and instruction, as in
 * "OneRepliesWrite One".
 */
const rowTexts = () => rows.elements().map(row => row.textContent)

/**
 * Builds the server with one prompt per name, where the name is also the id. A later change of
 * name leaves the id as it was.
 */
const showPrompts = (...names: readonly string[]) => {
  const server = {
    isDown: false,
    /** If true, a change is stored, but the answer holds no list. */
    isForgetful: false,
    prompts: names.map(
      (name, order): AiShortcut => ({
        id: name,
        name,
        instruction: `Write ${name}`,
        category: 'reply',
        is_active: true,
        order,
      }),
    ),
    changes: [] as unknown[],
  }
  const change = (given: unknown, prompts: () => AiShortcut[]) => {
    // Noted before the refusal, so attempts that fail while the server is down are counted too.
    // Those answered with "Gone" never get here.
    server.changes.push(given)
    if (server.isDown) return { success: false, error: { message: 'down' } } as const
    // The new list is computed only now, so a refused change leaves the prompts untouched.
    server.prompts = prompts()
    return { success: true, data: server.isForgetful ? null : server.prompts } as const
  }
  const { push } = openPageBridge({
    aiShortcuts: {
      list: () =>
        server.isDown
          ? { success: false, error: { message: 'down' } }
          : { success: true, data: server.prompts },
      create: shortcut => change(shortcut, () => [...server.prompts, { ...shortcut, id: 'new', order: 9 }]),
      update: ({ id, patch }) =>
        server.prompts.some(prompt => prompt.id === id)
          ? change({ id, ...patch }, () =>
              server.prompts.map(prompt => (prompt.id === id ? { ...prompt, ...patch } : prompt)),
            )
          : { success: false, error: { message: 'Gone' } },
      delete: ({ id }) =>
        server.prompts.some(prompt => prompt.id === id)
          ? change({ id }, () => server.prompts.filter(prompt => prompt.id !== id))
          : { success: false, error: { message: 'Gone' } },
    },
    log: { forward: () => ({ success: true, data: true }) },
  })
  return { server, push, show: () => showComponent(AiWriteShortcutsPanel) }
}

test('a prompt can be added, and a refusal keeps everything that was typed', async () => {
  const { server, show } = showPrompts()
  show()
  await expect.element(page.getByText('No prompts yet')).toBeVisible()
  await button('Add a prompt').click()
  await expect.element(field('Name')).toHaveFocus()
  // Blanks are no name: Save has to stay disabled even with an instruction filled in.
  await userEvent.keyboard('  ')
  await userEvent.fill(field('Instruction'), ' Thank them ')
  await expect.element(button('Save')).toBeDisabled()
  await userEvent.fill(field('Name'), ' Thanks ')
  server.isDown = true
  await button('Save').click()
  // Makes sure the refusal has been given before the form is inspected.
  await expect.poll(() => server.changes).toHaveLength(1)
  await expect.element(button('Save')).toBeEnabled()
  await expect.element(field('Instruction')).toHaveValue(' Thank them ')
  // The failure must not appear as a toast.
  expect(useAppToast().toasts.value).toEqual([])
  server.isDown = false
  await button('Save').click()
  await expect.poll(rowTexts).toEqual(['ThanksAll mailThank them'])
  await expect.element(button('Add a prompt')).toHaveFocus()
  const sent = { name: 'Thanks', instruction: 'Thank them', category: 'general', is_active: true }
  // Both attempts sent the same trimmed texts, although the form itself kept the blanks around
  // them.
  expect(server.changes).toEqual([sent, sent])

  // From here the answer carries no list, yet the added prompt has to appear.
  server.isForgetful = true
  await button('Add a prompt').click()
  await userEvent.fill(field('Name'), 'Sorry')
  await userEvent.fill(field('Instruction'), 'Be sorry')
  await button('Save').click()
  await expect.element(button('Add a prompt')).toHaveFocus()
  await expect.poll(rowTexts).toEqual(['ThanksAll mailThank them', 'SorryAll mailBe sorry'])
})

test('changes from another device appear when the settings open again or the user returns to the window', async () => {
  const { server } = showPrompts('One')
  const isOpen = ref(true)
  showComponent(() => (isOpen.value ? h(AiWriteShortcutsPanel) : null))
  await expect.poll(rowTexts).toEqual([expect.stringContaining('Write One')])
  server.prompts = server.prompts.map(prompt => ({ ...prompt, instruction: 'Write it anew' }))
  isOpen.value = false
  // Waits until the old row is gone, so the next check cannot be met by what was shown before
  // closing.
  await expect.poll(rowTexts).toEqual([])
  isOpen.value = true
  await expect.poll(rowTexts).toEqual([expect.stringContaining('Write it anew')])
  server.prompts = server.prompts.map(prompt => ({ ...prompt, instruction: 'Write it once more' }))
  // Returning to the window must load the list again without the panel being mounted anew.
  window.dispatchEvent(new Event('focus'))
  await expect.poll(rowTexts).toEqual([expect.stringContaining('Write it once more')])
})

test('a prompt that another device deletes while it is edited here is saved as a new one', async () => {
  const { server, show } = showPrompts('One')
  show()
  await button('Edit: One').click()
  await userEvent.fill(field('Name'), 'First')
  // The other device removes the prompt, so the first Save is answered with "Gone".
  server.prompts = []
  await button('Save').click()
  await expect.element(button('Save')).toBeEnabled()
  // The second press must create a prompt instead of updating one. It keeps the category and
  // instruction of the deleted prompt.
  await button('Save').click()
  await expect.poll(rowTexts).toEqual(['FirstRepliesWrite One'])
})

test('deleting a prompt that another device has already deleted works', async () => {
  const { server, show } = showPrompts('One', 'Two')
  show()
  await button('Delete: One').click()
  // Removes "One" while the question is open. The server answers "Gone", which counts as done: the
  // row disappears and no error is shown.
  server.prompts = server.prompts.slice(1)
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await expect.poll(rowTexts).toEqual([expect.stringContaining('Two')])
  expect(useAppToast().toasts.value).toEqual([])
})

test('a prompt is changed, switched off and deleted only once the server has confirmed it', async () => {
  const { server, show } = showPrompts('One', 'Two')
  show()
  await button('Edit: One').click()
  await userEvent.fill(field('Name'), 'First')
  await button('Save').click()
  await expect.poll(rowTexts).toEqual(['FirstRepliesWrite One', 'TwoRepliesWrite Two'])

  // The second press hits the row as it was at the first.
  const toggle = button('Off: Two').element() as HTMLElement
  // Both clicks come before the page can update. Each must send `is_active: false`, as the second
  // would otherwise switch the prompt on again.
  toggle.click()
  toggle.click()
  await expect.element(button('On: Two')).toBeVisible()
  server.isDown = true
  await button('On: Two').click()
  // One edit, two presses of the switch and this refused attempt make four. The prompt must stay
  // off after the refusal.
  await expect.poll(() => server.changes).toHaveLength(4)
  await expect.element(button('On: Two')).toBeVisible()
  server.isDown = false

  // A cancelled question sends nothing. The form of the same prompt is then opened, so that "Two"
  // is deleted while it is being edited.
  await button('Delete: Two').click()
  await button('Cancel').click()
  await button('Edit: Two').click()
  for (const name of ['Two', 'First']) {
    await button(`Delete: ${name}`).click()
    await button('Delete').click()
    await expect.element(button(`Delete: ${name}`)).not.toBeInTheDocument()
    // The button that had the focus goes away with its row, so the focus needs a place that
    // remains.
    await expect.element(button('Add a prompt')).toHaveFocus()
  }
  // An edit sends the texts and category without the switch, and the switch sends only itself. The
  // last entry still names "One", which is shown as "First" by then.
  expect(server.changes).toEqual([
    { id: 'One', name: 'First', instruction: 'Write One', category: 'reply' },
    { id: 'Two', is_active: false },
    { id: 'Two', is_active: false },
    { id: 'Two', is_active: true },
    { id: 'Two' },
    { id: 'One' },
  ])
})

test('opening another prompt replaces a half-written one', async () => {
  const { show } = showPrompts('One')
  show()
  await button('Add a prompt').click()
  await userEvent.fill(field('Instruction'), 'Thank them')
  // The typed instruction gives way without a question, and the form holds that of "One".
  await button('Edit: One').click()
  await expect.element(field('Instruction')).toHaveValue('Write One')
})

test('a list that could not be loaded is requested again, and a sign-out empties it', async () => {
  const { server, push, show } = showPrompts('One')
  server.isDown = true
  show()
  await expect.element(button('Add a prompt')).toBeVisible()
  await nextTick()
  // A failed load must not look like an empty list.
  expect(page.getByText('No prompts yet').elements()).toEqual([])
  server.isDown = false
  // Mounting the panel again is enough to request the list once more.
  show()
  await expect.poll(rowTexts).toEqual(['OneRepliesWrite One'])
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  await expect.poll(() => rows.elements()).toEqual([])
})
