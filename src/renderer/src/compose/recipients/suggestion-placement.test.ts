import { expect, test } from 'vitest'
import { placeSuggestions } from './suggestion-placement.ts'

test.each([
  [300, 200, { top: '304px', translate: '0 -100%', maxHeight: '300px' }],
  [150, 100, { top: '192px', translate: 'none', maxHeight: '120px' }],
  [200, 600, { top: '242px', translate: 'none', maxHeight: '320px' }],
])('with %d px above and %d px below the list stands at %j', (above, below, style) => {
  const anchor = { top: above + 8, bottom: above + 38, left: 10.4, width: 200 }
  expect(placeSuggestions(anchor, anchor.bottom + below + 8)).toEqual({
    ...style,
    left: '10px',
    width: '200px',
  })
})
