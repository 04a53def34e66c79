/*
 * Drives the context menu of a line in a browser page and checks what the list sends in answer.
 * `showList` sets up a long list with folders, and its `rightClick` opens the menu with the mouse.
 * The tests then choose by pointer or keys and compare `events`, whose entries name the event and
 * the ids it carried, such as `bulk-archive m0`. These checks poll, because a choice is carried
 * out after a wait.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { EmailRow } from '#shared/types/email.ts'
import { boxAtRest } from '#tests/support/page/box-at-rest.ts'
import { exampleEmail, exampleThread } from '#tests/support/page/example-emails.ts'
import { exampleFolder } from '#tests/support/page/example-folders.ts'
import { showExampleList } from '#tests/support/page/example-list.ts'
import { mouse } from '#tests/support/page/mouse.ts'
import { speak } from '#tests/support/page/speak.ts'
import { useAccountsStore } from '../../store/accounts.ts'
import { storeChoice } from '../../store/email/accounts/stored-choices.ts'

/** Shows a list with a hundred loaded rows. */
const showList = async (...oldest: readonly EmailRow[]) => {
  // `c2` and `c1` share a thread and make the one line `row:c`; the 120 others are lines of their
  // own, such as `row:thread-m0`. Messages passed as `oldest` come after all of these, beyond the
  // hundred loaded rows.
  const list = await showExampleList([
    ...['c2', 'c1'].map((id, index) => exampleEmail(id, -index, { threadId: 'c' })),
    ...Array.from({ length: 120 }, (_, index) => exampleEmail(`m${index}`, -9 - index)),
    ...oldest,
  ])
  // Without folders on the account the move item would not be offered. `Harbour` is the one that a
  // test finds by typing.
  const folders = { primary: [exampleFolder('INBOX'), exampleFolder('Harbour')], more: [] }
  list.store.accounts = list.store.accounts.map(account => ({ ...account, platform: 'google', folders }))
  return {
    ...list,
    // `part` is the share of the line's width at which the pointer lands: 0.02 is close to its
    // left edge, 0.98 close to its right.
    async rightClick(key: string, part = 0.5): Promise<void> {
      const { left, width, top, height } = await boxAtRest(() => list.line(key))
      for (const action of ['press', 'release'] as const)
        await mouse(action, left + width * part, top + height / 2, { button: 'right' })
    },
  }
}

const menu = page.getByTestId('mail-row-menu')
const folderCard = page.getByTestId('mail-row-menu-folders')
/**
 * Takes the smallest of the four distances to the window's edges: a card 8 pixels from the left
 * passes, one at 7 fails. The submenu is placed with the same margin of 8.
 */
const isInWindow = (element: Element): boolean => {
  const { left, top, right, bottom } = element.getBoundingClientRect()
  return Math.min(left, top, innerWidth - right, innerHeight - bottom) >= 8
}

// One locale is written from left to right and one from right to left, as the submenu swaps its
// preferred side between them.
test.for(['en-US', 'ar-EG'] as const)(
  'menu and folders stay in the window, and one Escape closes one of them: %s',
  async locale => {
    // Read before the change, so that the old size can be put back even when the test fails.
    const size = [innerWidth, innerHeight] as const
    onTestFinished(() => page.viewport(...size))
    await page.viewport(800, 640)
    await speak(locale)
    const { rightClick, line } = await showList()
    for (const [key, part] of [
      ['row:c', 0.02],
      ['row:thread-m8', 0.98],
    ] as const) {
      await rightClick(key, part)
      await page.getByTestId('mail-row-menu-move').click()
      await expect.element(folderCard).toBeVisible()
      expect([menu, folderCard].map(card => isInWindow(card.element()))).toEqual([true, true])
      // The first Escape may close only the folders; the second closes the menu and must return
      // the focus to the line.
      await userEvent.keyboard('{Escape}')
      await expect.element(folderCard).not.toBeInTheDocument()
      await expect.element(menu).toBeVisible()
      await userEvent.keyboard('{Escape}')
      await expect.element(menu).not.toBeInTheDocument()
      await expect.element(line(key)).toHaveFocus()
    }
  },
)

test('the keys alone choose an action, a folder and a time', async () => {
  const { rightClick, events } = await showList()
  await rightClick('row:c')
  // Counted from `open-window`, four steps pass over `reply`, `reply-all` and `forward` and end on
  // `archive`. A new item above it changes this count.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowDown}{ArrowDown}{Enter}')
  await expect.poll(() => events).toEqual(['thread-archive c'])

  await rightClick('row:thread-m0')
  page.getByTestId('mail-row-menu-move').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(folderCard).toBeVisible()
  await userEvent.keyboard('harb{Enter}')
  // The line holds a single message, so the event is `bulk-move` with its id and not a thread
  // event. Only the last event is compared, as the list of events keeps growing.
  await expect.poll(() => events.at(-1)).toBe('bulk-move Harbour m0')

  await rightClick('row:thread-m1')
  await page.getByTestId('mail-row-menu-snooze').click()
  await expect.element(page.getByTestId('snooze-menu')).toBeVisible()
  await userEvent.keyboard('tomorrow{Enter}')
  await expect.poll(() => events.at(-1)).toBe('snooze-thread thread-m1 tomorrow')
})

test('the last used time is marked, also when the list was shown before the user was known', async () => {
  // The choice is stored for the user before the list is shown, but the user id is set afterwards.
  // The mark can appear only if the choice is read again when the id changes.
  storeChoice('snoozePreset', 'ada', 'tomorrow')
  const { rightClick } = await showList()
  useAccountsStore().userId = 'ada'
  await rightClick('row:thread-m1')
  await page.getByTestId('mail-row-menu-snooze').click()
  await expect.element(page.getByRole('menuitem', { name: /^Tomorrow Last used/ })).toBeVisible()
})

test('a right click on another row opens its menu, and a menu closes when its row is removed', async () => {
  const { rightClick, store, events } = await showList()
  await rightClick('row:c', 0.5)
  await rightClick('row:thread-m0', 0.1)
  await page.getByTestId('mail-row-menu-archive').click()
  // Compares the whole list of events, which also proves that nothing was sent for the first row.
  await expect.poll(() => events).toEqual(['bulk-archive m0'])

  await rightClick('row:thread-m1')
  await expect.element(menu).toBeVisible()
  // Takes the line out of the list under its open menu, without any action by the user.
  store.emails = store.emails.filter(({ id }) => id !== 'm1')
  await expect.element(menu).not.toBeInTheDocument()
})

test('an action on a conversation that was never opened also reaches what lies below the loaded rows', async () => {
  const older = (id: string, folder: string) =>
    exampleEmail(id, Date.UTC(1960), { threadId: 'c', folders: [folder], unread: true })
  const { rightClick, store, events } = await showList(older('c0', 'INBOX'), older('sent', 'SENT'))
  // States four messages while only two are among the loaded rows, so the other two have to be
  // read.
  store.threadsMetadata = new Map(store.threadsMetadata).set('c', exampleThread('c', 4))
  await rightClick('row:c')
  await page.getByTestId('mail-row-menu-mark-unread').click()
  await rightClick('row:c')
  await page.getByTestId('mail-row-menu-mark-read').click()
  // Marking as unread leaves out `sent`, as the user's own replies are not made unread; marking as
  // read includes it.
  await expect.poll(() => events).toEqual(['bulk-mark-read c0 c1 c2', 'bulk-mark-read c0 c1 c2 sent'])
})

test('"Star" stars a conversation also when an older message of it turns out to have a star', async () => {
  const starred = exampleEmail('c0', Date.UTC(1960), { threadId: 'c', isStarred: true })
  const { rightClick, store, events } = await showList(starred)
  store.threadsMetadata = new Map(store.threadsMetadata).set('c', exampleThread('c', 3))
  await rightClick('row:c')
  // Waits until the star of `c0` is known. Otherwise the pick could come too early to test that
  // the action stays the one the line showed.
  await expect.poll(() => store.threadMessagesCache.get('c')).toHaveLength(3)
  await page.getByTestId('mail-row-menu-mark').click()
  await expect.poll(() => events).toEqual(['bulk-mark c2'])
})

test('the star under the pointer also goes from what lies below the loaded rows', async () => {
  const starred = { threadId: 'c', isStarred: true }
  const others = Array.from({ length: 120 }, (_, index) => exampleEmail(`m${index}`, -index))
  // The two starred messages stand at the two ends, with 120 others between them, so `c0` lies
  // below the loaded rows.
  const folder = [exampleEmail('c1', 1, starred), ...others, exampleEmail('c0', -200, starred)]
  const { line, store, usage } = await showExampleList(folder)
  store.threadsMetadata = new Map(store.threadsMetadata).set('c', exampleThread('c', 2))
  line('row:c').dispatchEvent(new PointerEvent('pointerenter'))
  await page.getByRole('button', { name: 'Remove star' }).click()
  // The count of 2 shows that `c0` lost its star along with `c1`.
  await expect
    .poll(() => usage.filter(([name]) => name === 'mail_mark_toggled'))
    .toMatchObject([['mail_mark_toggled', { marked: false, count: 2 }]])
})
