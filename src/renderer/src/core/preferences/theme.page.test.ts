/*
 * Checks that the stored, chosen and pushed colours reach the attributes of the root element. The
 * real styles are loaded because `look` also reads the computed colour scheme, which depends on
 * them.
 */
import '#renderer/styles/all.css'
import { expect, test } from 'vitest'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { initTheme, isAppThemeDark, setAccent, setTheme, themeState } from './theme.ts'

const { dataset } = document.documentElement
const look = () => [dataset.theme, dataset.accent, getComputedStyle(document.documentElement).colorScheme]

test('the window applies the stored theme, shows each change at once and refuses an unknown theme', async () => {
  const { push } = openPageBridge({
    config: {
      getTheme: () => 'dark',
      // Not a known accent, so the state keeps its default, for which no attribute is set.
      getAccent: () => 'mauve' as never,
      setTheme: () => true,
      setAccent: () => true,
    },
  })
  await initTheme()
  expect([...look(), isAppThemeDark()]).toEqual(['dark', undefined, 'dark', true])
  await setAccent('teal')
  await setTheme('light')
  expect([...look(), isAppThemeDark()]).toEqual(['light', 'teal', 'light', false])
  // Purple is the default accent and 'system' the default theme, so choosing them removes both
  // attributes instead of writing them.
  await setAccent('purple')
  await setTheme('system')
  expect(look()).toEqual([undefined, undefined, 'light dark'])
  expect([await setTheme('sepia' as never), await setAccent('mauve' as never)]).toEqual([false, false])
  expect(themeState).toEqual({ preference: 'system', accent: 'purple' })

  // The user has chosen them in another window.
  push('config', 'onColorsChanged', { theme: 'dark', accent: 'teal' })
  // No waiting is needed: the watcher runs synchronously with the change of state.
  expect(look()).toEqual(['dark', 'teal', 'dark'])
})
