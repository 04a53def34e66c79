/*
 * Feeds sets of context keys to the shared conditions of the mail screen and checks which commands
 * could still run. One base set describes a list with a selection, the other adds an open
 * composer, and each case lays the same open keys over both.
 */
import { expect, test } from 'vitest'
import type { ContextKey } from '#renderer/core/keymap/contexts.ts'
import { inMailListOnly, inMailListWithSelectionOrBulk, isComposerOnTop } from './mail-contexts.ts'

test('dialogs and panels over the list or the composer block their shortcuts', () => {
  const list: readonly ContextKey[] = ['mode.mail', 'mail.hasAnyMailSelection']
  const composer: readonly ContextKey[] = [...list, 'compose.open']
  const cases: [open: ContextKey[], reachesList: boolean, reachesComposer: boolean][] = [
    [[], true, true],
    [['aiWrite.open'], true, true],
    [['compose.attachSource.open'], true, false],
    [['compose.translatePreview.open'], true, false],
    [['commandPalette.open'], false, false],
    [['shortcuts.open'], false, false],
    [['settings.open'], false, false],
    [['search.open'], false, false],
    [['mail.forwardToDezarud.open'], false, false],
    [['mail.reader.open'], false, false],
  ]
  for (const [open, reachesList, reachesComposer] of cases) {
    // The two conditions need different base sets: an open composer alone already blocks the list,
    // as the first check after the loop shows.
    const reached = [
      inMailListWithSelectionOrBulk(new Set([...list, ...open])),
      isComposerOnTop(new Set([...composer, ...open])),
    ]
    expect(reached, open.join()).toEqual([reachesList, reachesComposer])
  }
  expect(inMailListOnly(new Set(composer))).toBe(false)
  expect(isComposerOnTop(new Set<ContextKey>(['compose.open']))).toBe(false)
})
