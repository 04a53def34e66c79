/*
 * Loads widget documents into real frames and checks what they post to their parent and how they
 * are drawn, since heights and computed colours need a browser's layout. `openWidget` plays the
 * part of the card: it applies the reported heights to the frame, which can set off another
 * measurement. The application's styles are loaded because `buildWidgetDoc` takes its fonts from
 * `--font-ui` of the surrounding page.
 */
import '#renderer/styles/all.css'
import { expect, onTestFinished, test } from 'vitest'
import { buildWidgetDoc } from './widget-document.ts'

/**
 * Runs a widget in a frame as its card does, and records its messages. Only in this test can the frame's window be accessed.
 */
const openWidget = async (code: string, theme: 'light' | 'dark' = 'light') => {
  const frame = document.createElement('iframe')
  const told: Readonly<Record<string, unknown>>[] = []
  const listen = ({ source, data }: MessageEvent) => {
    // Other windows may post to this page too.
    if (source !== frame.contentWindow) return
    told.push(data)
    if (data.type === 'viriroro_visualize_height') frame.style.height = `${data.height}px`
  }
  addEventListener('message', listen)
  onTestFinished(() => {
    removeEventListener('message', listen)
    frame.remove()
  })
  frame.style.cssText = 'width: 400px; height: 200px; border: 0'
  frame.scrolling = 'no'
  frame.srcdoc = buildWidgetDoc(code, theme)
  document.body.append(frame)
  // The first message proves that the widget's own document has replaced the blank one, so
  // `contentDocument` may be read from here on.
  await expect.poll(() => told.length).toBeGreaterThan(0)
  const page = frame.contentDocument
  if (!page) throw new Error('The widget has no document')
  const find = (selector: string) => page.querySelector<HTMLElement>(selector) ?? page.body
  return {
    told,
    height: () => told.findLast(({ type }) => type === 'viriroro_visualize_height')?.height,
    find,
    styleOf: (selector: string) => getComputedStyle(find(selector)),
  }
}

test('a widget is as high as its content, even after the content has shrunk', async () => {
  const widget = await openWidget('<div id="box" style="height: 40px">Tide</div>')
  // The frame starts at 200 pixels and the content has 40, so this is the minimum, not the height
  // of the frame.
  expect(widget.height()).toBe(100)
  for (const [content, height] of [
    [5000, 5000],
    [300, 300],
    [10, 100],
  ] as const) {
    widget.find('#box').style.height = `${content}px`
    await expect.poll(widget.height).toBe(height)
  }
})

// The layout takes 80 + 2 × 30 = 140 pixels, but the second paragraph ends at 400 + 50 = 450. Once
// the frame has grown to that, nothing sticks out any more, and the remembered reach has to keep
// the height.
test('a widget is high enough for content that reaches beyond its layout', async () => {
  const { height } = await openWidget(
    '<p style="margin: 30px 0; height: 80px">Tide</p><p style="position: absolute; top: 400px; height: 50px; margin: 0">Menu</p>',
  )
  await expect.poll(height).toBe(450)
})

test('the code of a widget can send a prompt to the chat', async () => {
  const { told } = await openWidget('<script>sendPrompt(42)</script>')
  // No polling is needed: the script runs before the load event, so its prompt is posted ahead of
  // the first height.
  expect(told).toContainEqual({ type: 'viriroro_visualize_send_prompt', text: '42' })
})

test('colour classes tint a shape and keep its label readable, in both themes', async () => {
  // The leading white space checks that the code is still recognised as an SVG.
  const svg =
    '\n <svg viewBox="0 0 800 400"><g class="c-blue"><rect width="9" height="9"/><text>Tide</text></g></svg>'
  const light = await openWidget(svg)
  expect(light.styleOf('rect')).toMatchObject({ fill: 'rgb(235, 243, 254)', stroke: 'rgb(5, 97, 197)' })
  expect(light.styleOf('text')).toMatchObject({ fill: 'rgb(5, 63, 124)', stroke: 'none' })
  expect(light.find('svg').getBoundingClientRect()).toMatchObject({ width: 400, height: 200 })
  const dark = await openWidget(svg, 'dark')
  // The dark theme reverses the ramp, so step 50 is now the darkest blue.
  expect(dark.styleOf('rect')).toMatchObject({ fill: 'rgb(6, 41, 79)', stroke: 'rgb(146, 190, 248)' })
  expect(dark.styleOf('html')).toMatchObject({
    colorScheme: 'dark',
    fontFamily: getComputedStyle(document.body).fontFamily,
  })
})
