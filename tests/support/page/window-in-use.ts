// Runs before each file of page tests. Gives the test's frame the focus and moves the pointer away. The outer page has
// the focus until a test clicks, and can get it back while frames of other sites are loading. The pointer would still
// be where the last test has left it.

import { beforeEach } from 'vitest'
import { cdp } from 'vitest/browser'

beforeEach(async () => {
  window.focus()
  await cdp().send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: -1, y: -1 })
})
