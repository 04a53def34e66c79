/*
 * Draws a directional, a plain and an unknown icon in right-to-left text and compares their width,
 * content and mirroring.
 */
import { expect, test } from 'vitest'
import { h } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import AppIcon from './app-icon.vue'

test('an icon with an unknown name still takes its space, and only directional icons are mirrored', () => {
  // The cast lets a name through that the type forbids. The name is also the class by which the
  // icon is found below.
  const icon = (name: string) => h(AppIcon, { name: name as 'send', size: 14, class: name })
  showComponent(() => h('p', { dir: 'rtl' }, ['send', 'clock', 'unheard-of'].map(icon)))
  const drawn = ['send', 'clock', 'unheard-of'].map(name => {
    const element = document.querySelector(`.${name}`) as SVGElement
    const { width } = element.getBoundingClientRect()
    return [width, element.childElementCount > 0, getComputedStyle(element).transform !== 'none']
  })
  expect(drawn).toEqual([
    [14, true, true],
    [14, true, false],
    [14, false, false],
  ])
})
