// Makes text that is copied from the dark theme readable in other programs. The browser copies colours as they are
// drawn, and pale letters cannot be read on white, so the text is light for the moment of the copy.

import { isAppThemeDark } from '../preferences/theme.ts'
import { captureInFrame } from './frame-listeners.ts'

/**
 * Watches a document for copies. `showLight` does what this document needs beside the theme, and returns how to undo
 * it.
 */
export const copyInLightTheme = (shown: Document, showLight?: () => () => void): void => {
  let showDark: (() => void) | null = null
  const prepareCopy = (): void => {
    if (showDark || !isAppThemeDark()) return
    const { dataset } = document.documentElement
    const { theme } = dataset
    dataset.theme = 'light'
    const undo = showLight?.()
    showDark = () => {
      showDark = null
      undo?.()
      if (theme) dataset.theme = theme
      else delete dataset.theme
    }
    // The browser copies right after this event, and draws later.
    requestAnimationFrame(() => showDark?.())
  }
  for (const type of ['copy', 'cut']) captureInFrame(shown, type, prepareCopy)
  // What is cut has been copied by then. While the browser joins the rest, it writes out colours that must fit the theme.
  captureInFrame(shown, 'beforeinput', () => showDark?.())
}
