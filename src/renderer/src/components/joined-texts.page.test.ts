/*
 * Lays the component out in a real page and measures it, because order and shortening show only in
 * the layout, while the text content stays the same.
 */
import { expect, test } from 'vitest'
import { h } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import JoinedTexts from './joined-texts.vue'

test.each([
  ['rtl', 'اليوم · Harbour corner, by the north gate', 'ltr'],
  ['ltr', 'Today · عند البوابة الشمالية للميناء القديم', 'rtl'],
])(
  'in a UI from %s, “%s” keeps its order and is shortened at the end of its last text',
  (dir, text, direction) => {
    showComponent(() => h('div', { dir, style: 'width: 120px' }, h(JoinedTexts, { text })))
    const line = document.querySelector('.joined-texts') ?? expect.fail('There is no line')
    const [first, last] = [...line.querySelectorAll('bdi')]
    if (!first || !last) expect.fail('A text is missing')
    expect(line.textContent).toBe(text)
    // In a right-to-left UI the first text lies to the right of the last.
    expect(first.getBoundingClientRect().left > last.getBoundingClientRect().left).toBe(dir === 'rtl')
    // Content wider than its box is cut off, which may happen to the last text alone.
    expect([first, last].map(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth)).toEqual([
      false,
      true,
    ])
    expect(getComputedStyle(last)).toMatchObject({ direction, textOverflow: 'ellipsis' })
  },
)
