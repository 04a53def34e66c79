/*
 * Checks which theme source and colour the windows are given for each choice of theme, using a
 * real config store in a temporary folder.
 */
import { expect, test } from 'vitest'
import { createUserConfigStore } from '#main/foundation/user-config/store.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { syncWindowBackground } from './window-background.ts'

test('windows follow the theme, or the system if the user has chosen that', async () => {
  const folder = temporaryFolder()
  const config = createUserConfigStore(() => folder)
  const told: string[] = []
  // Both setters write to one list, so the expected values also prove the order: the theme source
  // reaches both windows before the colour does.
  const note = async (value: string) => void told.push(value)
  const window = { setBackgroundColor: note, setThemeSource: note }
  const paint = async (theme: 'light' | 'dark' | 'system', systemPrefersDark: boolean) => {
    void config.setTheme(theme)
    const displays = { prefersDark: async () => systemPrefersDark }
    await syncWindowBackground([window, window], { config, displays })
    // Empties the list, so that each call returns only its own values.
    return told.splice(0)
  }
  expect(await paint('system', false)).toEqual(['system', 'system', '#ffffff', '#ffffff'])
  expect(await paint('system', true)).toEqual(['system', 'system', '#1f1f1f', '#1f1f1f'])
  // The light theme ignores a dark system for the colour, although its theme source is still
  // "system".
  expect(await paint('light', true)).toEqual(['system', 'system', '#ffffff', '#ffffff'])
  expect(await paint('dark', false)).toEqual(['dark', 'dark', '#1f1f1f', '#1f1f1f'])
})
