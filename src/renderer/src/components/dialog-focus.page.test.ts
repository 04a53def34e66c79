/*
 * Checks how a dialog takes the focus, keeps it and gives it back, and which dialog hears Escape.
 * Most tests put the directive on plain elements, and the others use the whole dialog component. A
 * shared helper focuses a button before the dialog opens and places another one after it, so that
 * a test can see the focus leave or return. The last tests guard against one gesture counting
 * twice: a held Enter and a double click that meet a dialog which has just opened or closed.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref, type VNode, withDirectives } from 'vue'
import { boxAtRest } from '#tests/support/page/box-at-rest.ts'
import { holdEnter } from '#tests/support/page/hold-enter.ts'
import { mouse } from '#tests/support/page/mouse.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import AppDialog from './app-dialog.vue'
import { vDialogFocus } from './dialog-focus.ts'

/**
 * Taken from the directive's mounted hook, whose second parameter is the binding, so the options
 * here follow the directive without a type of their own.
 */
type Options = Parameters<NonNullable<typeof vDialogFocus.mounted>>[1]['value']

const showDialog = (content: () => VNode[], { options = {} as Options, isModal = true } = {}) => {
  const isOpen = ref(true)
  // Holds the focus when the dialog opens, so it is the place to which the focus goes back by
  // default. It lies outside the shown component, and a test that opens several dialogs in turn
  // removes it itself.
  const before = document.body.appendChild(document.createElement('button'))
  before.focus()
  showComponent(() => [
    isOpen.value &&
      withDirectives(
        h('div', { role: 'dialog', 'aria-modal': isModal, 'aria-label': 'Dialog', tabindex: -1 }, content()),
        [[vDialogFocus, options]],
      ),
    h('button', 'After'),
  ])
  return { before, isOpen, dialog: page.getByRole('dialog', { name: 'Dialog', exact: true }) }
}

const button = (name: string) => page.getByRole('button', { name, exact: true })

test('a dialog with nothing to focus keeps the focus itself', async () => {
  const { dialog } = showDialog(() => [
    h('button', { disabled: true }, 'Disabled'),
    h('section', { hidden: true }, [h('button', 'Hidden')]),
  ])
  // Tab and Shift+Tab are both tried, since leaving forwards and leaving backwards are separate
  // ways out. The disabled and the hidden button must not count as places to go.
  for (const shift of [false, true]) {
    await expect.element(dialog).toHaveFocus()
    await userEvent.tab({ shift })
  }
  await expect.element(dialog).toHaveFocus()
})

test('Tab leaves a dialog that is not modal', async () => {
  showDialog(() => [h('button', 'Inside')], { isModal: false })
  await expect.element(button('Inside')).toHaveFocus()
  await userEvent.tab()
  await expect.element(button('After')).toHaveFocus()
})

// The inner dialog is a child of the outer one, so an Escape pressed in it would bubble to both if
// the inner one let it pass.
test('Escape in a dialog within a dialog reaches the inner one only', async () => {
  const closed: string[] = []
  const inner = () =>
    withDirectives(h('div', { role: 'dialog', 'aria-modal': true, tabindex: -1 }, [h('button', 'Inner')]), [
      [vDialogFocus, { onEscape: () => closed.push('inner') }],
    ])
  showDialog(() => [h('button', 'Outer'), inner()], { options: { onEscape: () => closed.push('outer') } })
  // The outer dialog focuses its first button, not one in the inner dialog. The test moves the
  // focus inwards itself.
  await expect.element(button('Outer')).toHaveFocus()
  button('Inner').element().focus()
  await userEvent.keyboard('{Escape}')
  button('Outer').element().focus()
  await userEvent.keyboard('{Escape}')
  expect(closed).toEqual(['inner', 'outer'])
})

test('Escape still closes a dialog whose focused control has disappeared, and only the topmost one', async () => {
  const closed: string[] = []
  showDialog(() => [h('button', 'Below')], { options: { onEscape: () => closed.push('below') } })
  showDialog(() => [h('button', 'Control')], { options: { onEscape: () => closed.push('top') } })
  await expect.element(button('Control')).toHaveFocus()
  // When the focused element is removed, the focus falls to the body. The keydown then no longer
  // passes through the dialog, and Escape has to reach it another way.
  button('Control').element().remove()
  await expect.poll(() => document.activeElement).toBe(document.body)
  await userEvent.keyboard('{Escape}')
  // Both dialogs are open and neither holds the focus. The one opened last answers alone.
  expect(closed).toEqual(['top'])
})

test('an editor that takes the focus behind a dialog gets it only once the dialog has closed', async () => {
  const isOpen = ref(true)
  const editor = { contenteditable: 'true', role: 'textbox' }
  // Three places compete for the focus: an editor behind the dialog, one inside it, and a button
  // stacked above it. Only the first one has to wait until the dialog closes.
  showComponent(() => [
    h('div', { ...editor, 'aria-label': 'Behind', style: { blockSize: '300vh' } }, 'Hello'),
    isOpen.value &&
      h(
        AppDialog,
        { title: 'Dialog', initialFocus: '[role=textbox]', onClose: () => (isOpen.value = false) },
        () => h('div', { ...editor, 'aria-label': 'Inside' }),
      ),
    h('div', { style: { position: 'fixed', insetBlockEnd: 0, zIndex: 10_000 } }, [h('button', 'Above')]),
  ])
  const behind = page.getByRole('textbox', { name: 'Behind' })
  const inside = page.getByRole('textbox', { name: 'Inside' })
  await expect.element(inside).toHaveFocus()
  await userEvent.keyboard('It ')
  behind.element().focus()
  // An editor that takes the focus also sets the selection. Offset 1 lies after its only text
  // node, so the caret stands behind "Hello".
  getSelection()?.collapse(behind.element(), 1)
  await expect.element(inside).toHaveFocus()
  // The text continues after "It ", so the inner editor has got back its caret along with the
  // focus.
  await userEvent.keyboard('jumps')
  await expect.element(inside).toHaveTextContent('It jumps')
  // A control above the dialog may keep the focus, unlike the editor behind it.
  button('Above').element().focus()
  // The dialog would take the focus back only a moment later.
  await userEvent.keyboard('{Shift}')
  expect(document.activeElement).toBe(button('Above').element())
  inside.element().focus()
  await userEvent.keyboard('{Escape}')
  await expect.element(behind).toHaveFocus()
  await userEvent.keyboard('!')
  // The editor gets the focus that it was refused before, with the caret still at the end, so the
  // new character follows "Hello".
  await expect.element(behind).toHaveTextContent('Hello!')
})

test('the focus returns to the given element if that can take it, or else to the previous one', async () => {
  for (const canReturn of [true, false]) {
    const returnFocus = document.body.appendChild(document.createElement('button'))
    const { before, isOpen, dialog } = showDialog(() => [h('button', 'Inside')], { options: { returnFocus } })
    await expect.element(button('Inside')).toHaveFocus()
    // Disabled only while the dialog is open, so whether the element can take the focus has to be
    // decided on closing. In the second round it cannot, and the button focused before the opening
    // gets it.
    returnFocus.disabled = !canReturn
    isOpen.value = false
    await expect.element(dialog).not.toBeInTheDocument()
    expect(document.activeElement).toBe(canReturn ? returnFocus : before)
    // Both buttons hang directly on the body and would otherwise remain there for the next round.
    returnFocus.remove()
    before.remove()
  }
})

test('holding the Enter that opened a dialog presses nothing in it, and the next press does', async () => {
  const isOpen = ref(false)
  const pressed: string[] = []
  const Menu = () =>
    withDirectives(
      h('div', { role: 'menu' }, [h('button', { onClick: () => pressed.push('Delete') }, 'Delete')]),
      [[vDialogFocus]],
    )
  const open = () => {
    isOpen.value = true
  }
  showComponent(() => [h('button', { onClick: open }, 'More'), isOpen.value && Menu()])
  button('More').element().focus()
  // The focus moves to "Delete" while the key is still down. A button answers repeated keydowns of
  // Enter with clicks, so without a guard the opening key would go on to delete.
  await holdEnter(() => expect.element(button('Delete')).toHaveFocus())
  expect(pressed).toEqual([])
  await userEvent.keyboard('{Enter}')
  expect(pressed).toEqual(['Delete'])
})

test('the second click of a double click is ignored where the first one has opened or closed a dialog', async () => {
  const presses: string[] = []
  const isOpen = ref(false)
  // The button covers the whole window. Wherever no dialog lies over it, a click opens one, so a
  // second click that gets through is noticed.
  const style = 'position: fixed; inset: 0; inline-size: 100%; block-size: 100%'
  const press = () => presses.push('inside')
  showComponent(() => [
    h('button', { style, onClick: () => (isOpen.value = true) }, 'Open'),
    isOpen.value &&
      h(AppDialog, { title: 'Dialog', onClose: () => (isOpen.value = false) }, () =>
        h('button', { onClick: press }, 'Inside'),
      ),
  ])
  const dialog = page.getByRole('dialog', { name: 'Dialog' })
  const click = async (x: number, y: number, options: Parameters<typeof mouse>[3]) => {
    await mouse('press', x, y, options)
    await mouse('release', x, y, options)
  }
  // Marks a click as the second of a double click.
  const second = { clickCount: 2 }
  await click(5, 5, {})
  // Measured while the dialog is open, because later clicks aim at this spot before the button is
  // there.
  const { x, y } = await boxAtRest(() => button('Inside').query())
  // The point (5, 5) is now beside the dialog, where a click normally closes it. As the second
  // half of the opening double click it must not.
  await click(5, 5, second)
  await expect.element(dialog).toBeVisible()
  // Clicks with a later time: a slow machine takes its time between the two.
  await click(5, 5, { atMs: performance.now() + 5000 })
  await expect.element(dialog).not.toBeInTheDocument()
  await expect.element(button('Open')).toHaveFocus()
  // The reverse case: the dialog has gone, and the second click falls on the button beneath, which
  // would open it again.
  await click(5, 5, second)
  expect(isOpen.value).toBe(false)

  await click(x + 5, y + 5, {})
  await expect.element(dialog).toBeVisible()
  // Now the second click lands on the button inside the dialog that the first one has opened. It
  // must not press it, while the separate click afterwards does, so the list ends with one entry.
  await click(x + 5, y + 5, second)
  expect(presses).toEqual([])
  await click(x + 5, y + 5, {})
  expect(presses).toEqual(['inside'])
})
