/*
 * Checks which items a right click offers, what they do, and how the composer in the page is
 * consulted. The first two tests build the template directly, with actions that only record. The
 * last one runs `popupBodyContextMenu` as a whole, with a window that answers for both the page
 * and the user.
 */
import { expect, test } from 'vitest'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import type { MenuRequest } from '#platform/window-types.ts'
import type { WindowMenu } from '#shared/types/menus.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { type BodyMenuActions, buildBodyContextMenuTemplate, popupBodyContextMenu } from './body-menu.ts'
import { answerWindowMenu } from './window-menu.ts'

/**
 * A click on nothing in particular, of which each case changes only what it needs. Undo is
 * possible and redo is not, so both states can be seen in the result.
 */
const CLICK: MenuRequest = {
  place: { x: 10, y: 20 },
  isEditable: false,
  hasSelectedText: false,
  link: null,
  pictureAddress: null,
  canUndo: true,
  canRedo: false,
  canCopy: false,
  suggestions: [],
  replaceWord: async () => undefined,
  readPicture: () => Promise.reject(new Error('no picture')),
}
const PICTURE = 'https://example.com/a.png'
const WEB = 'HTTPS://example.com/a b'
/**
 * A minus marks a disabled item and a bar the start of a new group.
 */
const EDITING = 'undo -redo | -cut -copy paste pasteAndMatchStyle | selectAll'
/**
 * In the composer redo is enabled, although `CLICK` says that it is not possible.
 */
const WRITING = EDITING.replace('-redo', 'redo')

/**
 * Without `anchorHref` the click is outside the composer. Null means a place in its text without a
 * link, and a string the address of the link there.
 */
const openMenu = (clicked: Partial<MenuRequest>, anchorHref?: string | null) => {
  const done: unknown[] = []
  // A single word is recorded as it is, several as a list.
  const note = (...words: unknown[]) => void done.push(words.length > 1 ? words : words[0])
  const actions: BodyMenuActions = {
    saveImage: () => note('save'),
    copyImage: () => note('copy picture'),
    copyLink: target => note(target),
    replaceMisspelling: word => note('replace', word),
    changeLink: action => note('link', action),
    edit: command => note('edit', command),
  }
  const composeLink = anchorHref === undefined ? null : { anchorHref }
  const items = buildBodyContextMenuTemplate({ ...CLICK, ...clicked }, composeLink, actions)
  const pick = (action: string) => {
    items.find(item => item.action === action)?.run()
    // Removes the record it returns, so the next pick cannot return it again.
    return done.pop()
  }
  const shown = items.flatMap(({ action, label, disabled, separatorBefore }) => [
    ...(separatorBefore ? ['|'] : []),
    `${disabled ? '-' : ''}${label ?? action}`,
  ])
  return { shown: shown.join(' '), pick }
}

// A row holds the name, the changes to `CLICK`, the expected items and, for the composer,
// `anchorHref`. Rows with several properties fix the precedence: a picture wins over a field, and
// a field over a link.
test.each<[string, Partial<MenuRequest>, string, (string | null)?]>([
  ['blank', { hasSelectedText: false, canCopy: true }, ''],
  ['a picture', { pictureAddress: PICTURE, isEditable: true }, 'saveImage copyImage'],
  ['a linked picture', { pictureAddress: PICTURE, link: WEB }, 'saveImage copyImage | copyLink'],
  ['a field', { isEditable: true, hasSelectedText: true, link: WEB }, EDITING],
  ['a misspelled word', { isEditable: true, suggestions: ['the', 'ten'] }, `the ten | ${EDITING}`],
  ['a letter', { isEditable: true, suggestions: ['the'] }, `addHyperlink | the | ${WRITING}`, null],
  ['a link in it', { isEditable: true }, `editLink removeLink | ${WRITING}`, WEB],
  ['a text of the assistant', { isEditable: true, canUndo: false }, `addHyperlink | ${WRITING}`, null],
  ['a link', { link: WEB }, 'copyLink | -copy'],
  ['a selection', { hasSelectedText: true, canCopy: true }, 'copy'],
  ['a link into the page', { link: '/settings' }, ''],
  ['a script', { link: 'javascript:alert(1)', hasSelectedText: true, canCopy: true }, 'copy'],
  ['a mail link without address', { link: 'mailto:?subject=x' }, ''],
])('a right click on %s', (_name, clicked, shown, anchorHref) => {
  expect(openMenu(clicked, anchorHref).shown).toBe(shown)
})

test('each item does what it says', () => {
  const letter = openMenu({ isEditable: true, suggestions: ['the', 'ten'] }, WEB)
  // Suggestions are counted from zero, so `suggestion1` is the second word, "ten".
  const picked = ['suggestion1', 'removeLink', 'pasteAndMatchStyle'].map(letter.pick)
  expect(picked).toEqual([
    ['replace', 'ten'],
    ['link', 'remove'],
    ['edit', 'pasteAndMatchStyle'],
  ])
  expect(openMenu({ link: WEB }).pick('copyLink')).toEqual({ kind: 'web', text: 'https://example.com/a%20b' })
  // Of the two recipients the first is copied, with `%40` decoded and without the subject. The
  // space in front is dropped when the address is parsed.
  const mail = openMenu({ link: ' mailto:anna%40example.com,ben@example.com?subject=x' })
  expect(mail.pick('copyLink')).toEqual({ kind: 'mail', text: 'anna@example.com' })
})

// A row holds the answer of the page, the item picked and the name of the link state in the usage
// event. A page that fails must lead to the same result as one without an editor.
test.each([
  ['a link', async () => ({ anchorHref: WEB }), 'removeLink', 'edit'],
  ['text', async () => ({ anchorHref: null }), 'addHyperlink', 'add'],
  ['no editor', async () => null, 'undo', 'none'],
  ['a page that fails', () => Promise.reject(new Error('gone')), 'undo', 'none'],
])(
  'the composer is asked for the point, here for %s, and does what is picked there',
  async (_name, readState, action, named) => {
    const events: unknown[] = []
    setTracker({ track: (...event) => void events.push(event) })
    afterUse(() => setTracker(undefined))
    const { window: silent, told } = createTestWindow()
    const calls: unknown[] = []
    const window = {
      ...silent,
      // Answers both the question about the link and the later call that changes it.
      callGlobal: (...call: unknown[]) => {
        calls.push(call)
        return readState()
      },
      push: (_channel: string, menu: unknown) => {
        const { menuId, place } = menu as WindowMenu
        expect(place).toEqual(CLICK.place)
        // The answer comes after `push` has returned, as it would from a user.
        queueMicrotask(() => answerWindowMenu(window, menuId, action))
      },
    }
    // The empty picture sources are not touched, because a click in a field offers no picture
    // items.
    await popupBodyContextMenu(window, { ...CLICK, isEditable: true }, {} as never)
    // Undefined for `undo`. The page then gets no second call, and the window receives the editing
    // command instead.
    const done = { removeLink: 'remove', addHyperlink: 'add' }[action]
    expect(calls).toEqual([
      ['__vedovudComposeLinkMenuState', 10, 20],
      ...(done ? [['__vedovudComposeLinkMenuAction', done, 10, 20]] : []),
    ])
    expect(told).toEqual(done ? [] : ['undo'])
    const shown = { surface: 'editable', compose_link: named, has_spelling_suggestions: false }
    expect(events).toEqual([['mail_body_context_menu_shown', shown]])
  },
)
