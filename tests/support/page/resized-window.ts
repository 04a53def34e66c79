// Runs before each file of page tests. The tool returns before the page hears of its new size, and whatever closes with
// a resized window would then close in the middle of a test.

import { page } from 'vitest/browser'

const nextFrame = () => new Promise(resolve => requestAnimationFrame(resolve))
const resizeWindow = page.viewport

page.viewport = async (width, height) => {
  await resizeWindow(width, height)
  await nextFrame()
  await nextFrame()
}
