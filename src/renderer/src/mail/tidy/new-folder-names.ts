// The names of new folders that the user wants the tidy-up to use.

import { shallowReactive } from 'vue'
import { belongsToInputMethod } from '#renderer/core/keymap/input-method.ts'
import { cleanTidyFolderName, TIDY_MAX_NEW_FOLDERS } from '#shared/mail/tidy.ts'

/**
 * `event.key` gives the typed character, so the full-width forms need their own entries.
 */
const ENDS_A_NAME: ReadonlySet<string> = new Set(['Enter', ';', '；', ',', '，'])

export const useNewFolderNames = () => {
  const state = shallowReactive({ names: [] as readonly string[], typed: '' })

  const addFolderName = (): void => {
    const name = cleanTidyFolderName(state.typed)
    // At the limit the typed text stays in the field.
    if (!name || state.names.length >= TIDY_MAX_NEW_FOLDERS) return
    const isListed = state.names.some(other => other.toLowerCase() === name.toLowerCase())
    if (!isListed) state.names = [...state.names, name]
    // A duplicate clears the field too: with "News" listed, "news" adds nothing.
    state.typed = ''
  }

  const removeFolderName = (name: string): void => {
    state.names = state.names.filter(other => other !== name)
  }

  return {
    state,
    addFolderName,
    removeFolderName,

    onFolderKeydown(event: KeyboardEvent): void {
      // Such a key, for example Enter, may only confirm a candidate.
      if (belongsToInputMethod(event)) return
      if (ENDS_A_NAME.has(event.key)) {
        // Otherwise the separator would land in the emptied field.
        event.preventDefault()
        addFolderName()
      } else if (event.key === 'Backspace' && !state.typed && !event.repeat)
        state.names = state.names.slice(0, -1)
    },
  }
}
