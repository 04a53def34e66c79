/*
 * Mounts widget cards and plays the part of their frames by dispatching message events on the
 * page's window. `tell` pairs a source window with data, so a test can send a report from the
 * right frame, from another window or from none. Heights are measured on the frames themselves,
 * and the widget's document is read back from the frame's address.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, nextTick, shallowReactive } from 'vue'
import { setTheme } from '#renderer/core/preferences/theme.ts'
import { widgetDocFromProxyUrl } from '#shared/agent/file-url.ts'
import { fromWebAddress } from '#shared/bridge/own-schemes.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import WidgetCard from './widget-card.vue'

const HEIGHT = 'viriroro_visualize_height'

const show = (...widgets: readonly string[]) => {
  openPageBridge({
    tracking: { event: () => ({ success: true, data: true }) },
    config: { setTheme: () => true },
  })
  const props = shallowReactive({ widgetCode: '' })
  // While `widgetCode` is empty, each card shows a paragraph with its own title. Setting it gives
  // the same code to all cards and redraws them.
  showComponent(() =>
    widgets.map(title => h(WidgetCard, { title, widgetCode: props.widgetCode || `<p>${title}</p>` })),
  )
  const frameOf = (title: string): HTMLIFrameElement => {
    const frame = document.querySelector<HTMLIFrameElement>(`iframe[title=${title}]`)
    if (!frame) throw new Error(`${title} does not show`)
    return frame
  }
  return {
    props,
    documentOf: (title: string) => widgetDocFromProxyUrl(fromWebAddress(frameOf(title).src)) ?? '',
    heights: () => widgets.map(title => frameOf(title).offsetHeight),
    async tell(source: Window | null, data: unknown): Promise<void> {
      // A constructed event lets the test choose the source, which a real `postMessage` would set
      // by itself.
      dispatchEvent(new MessageEvent('message', { source, data }))
      await nextTick()
    },
    windowOf: (title: string) => frameOf(title).contentWindow,
  }
}

test('a widget has the height that it reports, within limits, and never affects another one', async () => {
  const { tell, windowOf, heights } = show('Tides', 'Spans')
  expect(heights()).toEqual([200, 200])
  // The rows build on each other. 50 is raised to 100 and 5000 is cut to 2000, then the string and
  // NaN are ignored, so the 2000 of the row before them remains.
  for (const [height, expected] of [
    [640, 640],
    [50, 100],
    [5000, 2000],
    ['300', 2000],
    [Number.NaN, 2000],
  ]) {
    await tell(windowOf('Tides'), { type: HEIGHT, height })
    expect(heights()).toEqual([expected, 200])
  }
  // None of these may change a height: the page's own window, a missing source, another message
  // type, and data that is null.
  for (const [source, data] of [
    [window, { type: HEIGHT, height: 300 }],
    [null, { type: HEIGHT, height: 300 }],
    [windowOf('Spans'), { type: 'viriroro_visualize_send_prompt', height: 300 }],
    [windowOf('Spans'), null],
  ] as const)
    await tell(source, data)
  expect(heights()).toEqual([2000, 200])
})

test('a widget is redrawn when the theme changes, and keeps its height until it reports another one', async () => {
  const { tell, windowOf, heights, documentOf } = show('Tides')
  // 640 differs from the initial 200, so a redraw that reset the height would be noticed.
  await tell(windowOf('Tides'), { type: HEIGHT, height: 640 })
  for (const theme of ['dark', 'light'] as const) {
    await setTheme(theme)
    await nextTick()
    expect(documentOf('Tides')).toContain(`data-theme="${theme}"`)
  }
  expect(documentOf('Tides')).toContain('<p>Tides</p>')
  expect(heights()).toEqual([640])
})

test('a widget that is too large to show can still be saved', async () => {
  const { props } = show('Tides')
  props.widgetCode = 'x'.repeat(2_000_000)
  await nextTick()
  // With two million characters the card leaves out the frame altogether, but the download button
  // stays.
  expect(document.querySelector('iframe')).toBeNull()
  await expect.element(page.getByRole('button', { name: 'Download' })).toBeVisible()
})
