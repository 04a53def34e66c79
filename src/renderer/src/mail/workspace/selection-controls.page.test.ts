/*
 * Checks in a real browser how the toolbar, the bulk pane and the folder picker react to their
 * props. The table tests mount a component and compare its buttons as a single string, which
 * covers order, labels and disabled state at once. The later tests open the picker by a click and
 * check its place, the return of focus and its closing.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { exampleFolder } from '#tests/support/page/example-folders.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import BulkActionsPane from './bulk-pane.vue'
import MoveButton from './move-button.vue'
import MailSelectionToolbar from './selection-toolbar.vue'

/**
 * There are 200 folders so that the picker's list is longer than the window and its height has to
 * be limited.
 */
const moveFolders = Array.from({ length: 200 }, (_, index) => exampleFolder(`Folder ${index}`))

/** Lists the buttons, the disabled ones in brackets. */
const listButtons = () =>
  [...document.querySelectorAll('button')]
    .map(button => (button.disabled ? `(${button.textContent.trim()})` : button.textContent.trim()))
    .join(', ')

test.for([
  [{ hasSelection: false }, '(Delete), (Archive), (Snooze), (Move), (Star), (Mark unread), Assistant'],
  [{ groupUnsupported: true }, '(Delete), (Archive), (Snooze), (Move), (Star), (Mark unread), Assistant'],
  [{ snoozeDisabled: true }, 'Delete, Archive, (Snooze), Move, Star, Mark unread, Assistant'],
  [{ archiveDisabled: true }, 'Delete, (Archive), Snooze, Move, Star, Mark unread, Assistant'],
  [{ isScheduled: true }, 'Assistant'],
  [
    { deleteDisabled: true, moveFolders: [], selectionMarked: true, selectionUnread: true, hasAi: false },
    '(Delete), Archive, Snooze, (Move), Remove star, Mark read',
  ],
] as const)('the toolbar with %o', ([props, buttons]) => {
  // The case's props come last and override the defaults: an empty moveFolders disables Move, and
  // hasAi: false removes Assistant.
  showComponent(MailSelectionToolbar, { hasSelection: true, hasAi: true, moveFolders, ...props })
  expect(listButtons()).toBe(buttons)
})

test.for([
  [
    { moveFolders, spamView: true, hideArchive: true, hideMarkRead: true },
    'Delete, Not spam, Move, Star, Remove star, Cancel',
  ],
  [
    { deleteDisabled: true, hideSpam: true },
    '(Delete), Archive, Star, Remove star, Mark read, Mark unread, Cancel',
  ],
] as const)('the bulk pane hides what it cannot offer: case %#', ([props, buttons]) => {
  showComponent(BulkActionsPane, { count: 2, ...props })
  expect(listButtons()).toBe(buttons)
})

test('the bulk pane names a single message as one', async () => {
  showComponent(BulkActionsPane, { count: 1 })
  await expect.element(page.getByRole('heading')).toHaveTextContent('1 message selected')
})

// The button is 80 by 28. At the top left the picker starts at 28 + 4 = 32 and keeps 8 from the
// edge. In the last case neither side has room for 360, so it spans 8 to 292 of 300, centred on
// 340.
test.for([
  { height: 700, place: 'top: 0; left: 0', box: { top: 32, left: 8, height: 360 } },
  { height: 700, place: 'bottom: 0; right: 0', box: { bottom: 668, right: 592, height: 360 } },
  { height: 300, place: 'top: 136px; left: 300px', box: { top: 8, bottom: 292, left: 200 } },
])(
  'the picker of a button at $place stays in the window, also after it has shrunk',
  async ({ height, place, box }) => {
    const size = [innerWidth, innerHeight] as const
    // The viewport outlives a test, so the old size is put back even when an assertion fails.
    onTestFinished(() => page.viewport(...size))
    await page.viewport(600, 800)
    const style = `position: fixed; width: 80px; height: 28px; ${place}`
    showComponent(() =>
      h(MoveButton, { folders: moveFolders, currentFolderId: null, align: 'center', style }, () => 'Move'),
    )
    await page.getByRole('button').click()
    // The picker opened at a height of 800, so it must now be placed again without being reopened.
    await page.viewport(600, height)
    await expect
      .poll(() => page.getByRole('dialog').element().getBoundingClientRect().toJSON())
      .toMatchObject(box)

    await userEvent.keyboard('{Escape}')
    await expect.element(page.getByRole('button')).toHaveFocus()
  },
)

test('the folders for a message close when a toast opens another one, which would be moved otherwise', async () => {
  // The render function reads this reactive object, so assigning selectedId below renders the
  // toolbar again with the new message.
  const props = shallowReactive({ hasSelection: true, moveFolders, selectedId: 'first' })
  showComponent(() => h(MailSelectionToolbar, props))
  await page.getByRole('button', { name: 'Move' }).click()
  await expect.element(page.getByRole('dialog')).toBeVisible()
  props.selectedId = 'second'
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
})
