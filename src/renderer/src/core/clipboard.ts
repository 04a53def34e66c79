/** Answers whether the text is on the clipboard. There is nothing to copy in an empty one. */
export const writeClipboardText = async (text: string): Promise<boolean> => {
  if (!text) return false
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    // Refused, for example while the window has no focus.
    return false
  }
}
