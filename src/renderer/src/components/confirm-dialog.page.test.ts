/*
 * Checks in a real page how a yes-or-no question handles focus, Tab, Enter, Escape and clicks
 * beside it. One helper builds the scene: a button opens the question, a flag stands for a menu
 * over it, and a surrounding element hears the keydowns that bubble out. Every reaction adds a
 * word to one shared list, so a test compares the whole list and sees both the order of the
 * reactions and that no other layer has answered as well.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import { useAnchoredOverlay } from '#renderer/core/anchored-overlays.ts'
import { setDefaultBindings } from '#renderer/core/keymap/bindings.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { registerCommand } from '#renderer/core/keymap/commands.ts'
import { DEFAULT_BINDINGS } from '#renderer/core/keymap/default-bindings.ts'
import { installShortcutDispatcher } from '#renderer/core/keymap/dispatcher.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import ConfirmDialog from './confirm-dialog.vue'

/**
 * Shows a button that opens the question, a menu that may stand open over it, and a surface below that hears Escape
 * too.
 */
const showQuestion = () => {
  const isAsking = ref(false)
  const isMenuOpen = ref(false)
  // Filled from three sides: the answers, the closing of the menu, and the keydowns that reach the
  // surrounding element. An entry "surface Escape" therefore means that no layer above has kept
  // the key.
  const heard: string[] = []
  const answer = (word: string) => () => {
    heard.push(word)
    isAsking.value = false
  }
  showComponent({
    setup() {
      // No menu is drawn. For the handling of Escape it is enough that an overlay says whether it
      // is open and how it closes.
      useAnchoredOverlay(
        () => isMenuOpen.value,
        () => {
          heard.push('menu closed')
          isMenuOpen.value = false
        },
      )
      return () =>
        h('div', { onKeydown: (event: KeyboardEvent) => heard.push(`surface ${event.key}`) }, [
          h('button', { onClick: () => (isAsking.value = true) }, 'Delete'),
          isAsking.value &&
            h(ConfirmDialog, {
              title: 'Delete it for good?',
              body: 'This cannot be undone.',
              confirmLabel: 'Delete it',
              cancelLabel: 'Keep it',
              onConfirm: answer('confirmed'),
              onCancel: answer('cancelled'),
            }),
        ])
    },
  })
  return { heard, isMenuOpen }
}

const button = (name: string) => page.getByRole('button', { name, exact: true })

test('a question focuses the answer that changes nothing, keeps Tab inside and returns the focus', async () => {
  const { heard } = showQuestion()
  button('Delete').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Keep it')).toHaveFocus()
  // A screen reader says it before the button.
  const question = page.getByRole('alertdialog', { name: 'Delete it for good?' })
  await expect.element(question).toHaveAccessibleDescription('This cannot be undone.')
  await userEvent.tab()
  await expect.element(button('Delete it')).toHaveFocus()
  await userEvent.tab({ shift: true })
  await expect.element(button('Keep it')).toHaveFocus()
  // The Enter that opened the question has bubbled to the surface and stands in the list already.
  // It is emptied so that the next comparison covers only the answer.
  heard.length = 0
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Delete')).toHaveFocus()
  // The keydown bubbles to the surface first, and only then does the button turn Enter into a
  // click, which cancels.
  expect(heard).toEqual(['surface Enter', 'cancelled'])
})

test('each Escape closes one layer: the menu, the question, then the surface below', async () => {
  const { heard, isMenuOpen } = showQuestion()
  setDefaultBindings(DEFAULT_BINDINGS)
  onTestFinished(installShortcutDispatcher())
  onTestFinished(
    registerCommand({
      id: CommandId.AppDismissDialog,
      category: 'global',
      titleKey: 'common.dismiss',
      // Stands for whatever the app closes with its own shortcut. It must come last, once neither
      // the menu nor the question is left to take the key.
      run: () => heard.push('surface closed'),
    }),
  )
  await button('Delete').click()
  await expect.element(button('Keep it')).toHaveFocus()
  isMenuOpen.value = true
  await userEvent.keyboard('{Escape}')
  expect(heard).toEqual(['menu closed'])
  await userEvent.keyboard('{Escape}')
  await expect.element(button('Delete')).toHaveFocus()
  expect(heard).toEqual(['menu closed', 'cancelled'])
  await userEvent.keyboard('{Escape}')
  expect(heard).toEqual(['menu closed', 'cancelled', 'surface closed'])
})

test('an Escape that ends an input method’s text closes nothing', async () => {
  const { heard, isMenuOpen } = showQuestion()
  await button('Delete').click()
  await expect.element(button('Keep it')).toHaveFocus()
  // Sent to the focused element by hand, because the event has to carry the composing flag.
  const composing = () =>
    document.activeElement?.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Escape', isComposing: true, bubbles: true }),
    )
  composing()
  isMenuOpen.value = true
  composing()
  // The first event meets the question alone, the second one also the open menu. Both pass through
  // to the surface, and neither "cancelled" nor "menu closed" appears.
  expect(heard).toEqual(['surface Escape', 'surface Escape'])
})

test('a click beside the question does not move the focus out of it', async () => {
  const { heard } = showQuestion()
  await button('Delete').click()
  await expect.element(button('Keep it')).toHaveFocus()
  // Two pixels from the corner of the scrim is outside the question's own box. The click must
  // neither answer nor take the focus away, so the Escape after it still cancels.
  await userEvent.click(document.querySelector('.scrim') as Element, { position: { x: 2, y: 2 } })
  await userEvent.keyboard('{Escape}')
  expect(heard).toEqual(['cancelled'])
})
