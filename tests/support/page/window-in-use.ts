// Runs before each file of page tests. These are frames of one page, which has the focus until a test clicks. If frames of
// other sites are loading then, the page can get it back a moment later, and the keys with it. The pointer still lies where
// the test before has left it, and enters whatever this one draws there.

import { beforeEach } from 'vitest'
import { cdp } from 'vitest/browser'

beforeEach(async () => {
  window.focus()
  await cdp().send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: -1, y: -1 })
})
