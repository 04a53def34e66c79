import { nextTick } from 'vue'

/** After an action that may have removed the button which was pressed. Without a focus, keys would do nothing. */
export const keepFocus = async (fallback: () => Readonly<{ focus: () => void }> | null): Promise<void> => {
  await nextTick()
  if (document.activeElement === document.body) fallback()?.focus()
}
