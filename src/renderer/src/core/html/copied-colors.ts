// Other programs write on white paper. The browser copies a text as it is drawn, and there nobody could read the pale
// letters of the dark theme. So a text is light for the moment in which it is copied.

import { isAppThemeDark } from '../preferences/theme.ts'
import { captureInFrame } from './frame-listeners.ts'

/** `showLight` does what the document needs besides, and answers how that is undone. */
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
