// Runs before each file of page tests. Makes a change of the window's size wait until the page has noticed it.
// Otherwise menus that close when the window is resized would close in the middle of a test.

import { page } from 'vitest/browser'

const nextFrame = () => new Promise(resolve => requestAnimationFrame(resolve))
const resizeWindow = page.viewport

page.viewport = async (width, height) => {
  await resizeWindow(width, height)
  await nextFrame()
  await nextFrame()
}
