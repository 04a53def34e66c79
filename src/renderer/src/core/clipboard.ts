/** Copies a text and returns whether that has worked. An empty text is not copied. */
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
