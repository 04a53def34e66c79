/*
 * Checks the card for a rendered result, from the raw tool output to the target that a press
 * emits. `show` parses the output as the app does, mounts the card, and replaces the bridge with
 * one that leaves each deck request open until the test answers it. Tests can thus answer late, in
 * the wrong order or with nothing, and see which slide stays. `push` plays the events of the main
 * process, and the spies record whether a press asks for a preview or for opening elsewhere.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowReactive } from 'vue'
import { fromAgentFileProxyUrl } from '#shared/agent/file-url.ts'
import { fromWebAddress } from '#shared/bridge/own-schemes.ts'
import type { DeckSlideManifest } from '#shared/types/agent-home.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { boxAtRest } from '#tests/support/page/box-at-rest.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { RENDER_KIND_SPECS } from '../blocks/render-kinds.ts'
import { parseRenderResultCard } from '../blocks/render-results.ts'
import type { RenderCardData } from '../session/types.ts'
import RenderResultCard from './render-result-card.vue'
import RenderStatusRow from './render-status-row.vue'

type Answer = IpcResult<DeckSlideManifest | null>
type Request = Readonly<{ deckName: string | undefined; answer: (deck: Answer) => void }>

const show = (toolName: string, result: unknown, projectId = '') => {
  const requests: Request[] = []
  const { push } = openPageBridge({
    nativeAgent: {
      // The promise stays pending until a test calls `answer`, and a second call for the same
      // request has no effect.
      homeDeckSlides: ({ deckName }) => new Promise(answer => void requests.push({ deckName, answer })),
    },
  })
  const data = parseRenderResultCard(toolName, JSON.stringify(result))
  if (!data) throw new Error('This result makes no card')
  // Only `data` and `projectId` themselves are reactive, so a change has to replace `data` as a
  // whole.
  const props = shallowReactive<{ data: RenderCardData; projectId: string }>({ data, projectId })
  const hear = { preview: vi.fn(), open: vi.fn() }
  showComponent(() =>
    h('div', { style: 'inline-size: 480px' }, [
      h(RenderResultCard, { ...props, onPreview: hear.preview, onOpen: hear.open }),
    ]),
  )
  return { props, requests, push, ...hear, card: page.getByRole('article') }
}

const deckOf = (url: string, width = 1920, height = 1080): Answer => ({
  success: true,
  data: { title: '', width, height, slides: [{ url, index: 0 }] },
})

const SLIDES = {
  project_id: 'p 1',
  deck: 'Opening',
  title: 'The opening',
  slides: ['Opening.slides/slides/01.html'],
  rev: '3',
  width: 1280,
  height: 720,
}

test('slides open from the card, its button and its first slide, once for each press', async () => {
  const { card, requests, preview, open } = show('mcp_0a1b2c3d_render_slides', SLIDES)
  await expect.element(card).toHaveTextContent('The openingSlides · 1 slidePreview')
  // The first slide can show only after this answer, and it is one of the places pressed below.
  requests[0]?.answer(deckOf('https://store.blob.core.windows.net/01.html'))
  // A point near the corner hits the card itself, and not a button in it.
  await card.click({ position: { x: 4, y: 4 } })
  for (const button of card.getByRole('button', { name: 'Preview' }).all()) await button.click()
  // Goes back from the button clicked last, so that the keyboard opens the preview too.
  await userEvent.tab({ shift: true })
  await userEvent.keyboard('{Enter} ')
  // The size comes from the tool's result, 1280 by 720, and not from the deck answer, which says
  // 1920 by 1080.
  const target = {
    mode: 'slides',
    projectId: 'p 1',
    name: 'Opening',
    title: 'The opening',
    slides: SLIDES.slides,
    width: 1280,
    height: 720,
    rev: '3',
    kind: 'slides',
  }
  // One call comes from the card, two from the buttons, and two from Enter and Space. A press on a
  // button that also counted for the card around it would add more.
  expect(preview.mock.calls).toEqual(Array(5).fill([target]))
  expect(open).not.toHaveBeenCalled()
})

test('the first slide is completely visible, and after two quick changes only the second one shows', async () => {
  const { props, requests, card } = show('render_deck', { project_id: 'p', deck_name: 'A' })
  const frame = () => document.querySelector('iframe')
  // The frame loads the slide through an address of the app, so both conversions are undone to
  // compare it with the original.
  const address = () => fromAgentFileProxyUrl(fromWebAddress(frame()?.src ?? ''))
  // Waits after each change, because Vue would otherwise combine several changes into one update
  // and the card would ask only once.
  const change = async (more: Partial<RenderCardData>) => {
    props.data = { ...props.data, ...more }
    await nextTick()
  }
  const slide = (name: string) => `https://store.blob.core.windows.net/${name}.html`
  requests[0]?.answer(deckOf(slide('a')))
  await expect.poll(address).toBe(slide('a'))
  const box = await boxAtRest(frame)
  // The frame keeps the full size of the deck inside and is only scaled down on screen. The client
  // size ignores that scaling, while the box shows it: a width of 480 gives a height of 270.
  expect([frame()?.clientWidth, frame()?.clientHeight]).toEqual([1920, 1080])
  expect(box.width).toBeCloseTo(card.element().clientWidth)
  expect(box.height).toBeCloseTo((card.element().clientWidth * 1080) / 1920)

  for (const more of [{ deckName: 'B' }, { deckName: 'C' }, { rev: '2' }, { rev: '3' }]) await change(more)
  // A new revision asks again even though the name stays C, since the slides may have changed.
  expect(requests.map(({ deckName }) => deckName)).toEqual(['A', 'B', 'C', 'C', 'C'])
  // Answers the newest request first, so the outdated answers arrive last. They must not replace
  // slide 4, which belongs to the current revision.
  for (const [index, { answer }] of [...requests.entries()].reverse()) answer(deckOf(slide(`${index}`)))
  await expect.poll(address).toBe(slide('4'))

  // When the newest revision has no deck, the slide of the old one must go too, and a button to
  // open the result elsewhere takes its place.
  await change({ rev: '4' })
  requests.at(-1)?.answer({ success: true, data: null })
  await expect.poll(frame).toBeNull()
  await expect.element(card.getByRole('button', { name: 'Open in Viriroro' })).toBeVisible()
})

test.each([
  [
    'render_doc',
    { project_id: 'p', doc: 'Plan', format: 'paged_html' },
    'PlanDocument · Pages to printPreview',
  ],
  ['render_doc', { project_id: 'p', doc: 'Plan', format: 'html' }, 'PlanDocument · Web pagePreview'],
  ['render_image', { flow_items: [] }, 'PicturesPicture search · Opens in the browserOpen in Viriroro'],
  ['a_render_tide_table', { high: 1 }, 'A render tide tableResult · Opens in the browserOpen in Viriroro'],
])('%s says what it is and where it opens', async (tool, result, text) => {
  const { card, open } = show(tool, result, 'a&b')
  await expect.element(card).toHaveTextContent(text)
  // The last button is the one that names the action in the text above.
  await card.getByRole('button').last().click()
  const kind = tool === 'render_image' ? 'image' : 'unknown'
  // Documents have a preview in the app, so they do not emit `open`. The others use the project id
  // of the conversation, and its `&` has to be encoded, or it would end the `id` parameter.
  expect(open.mock.calls).toEqual(tool === 'render_doc' ? [] : [[{ url: '/agents?id=a%26b', kind }]])
})

test('a result without a project cannot be opened', async () => {
  // Neither the result nor the conversation names a project, so there is no address to open.
  const { card, open } = show('render_map', { engine: 'places', title: 'Pier 4' })
  await expect.element(card).toHaveTextContent('Pier 4MapNothing to open')
  await expect.element(card.getByRole('button')).toBeDisabled()
  await card.click()
  expect(open).not.toHaveBeenCalled()
})

test('each kind of result has texts for its card, its pending state and its failure', async () => {
  // Null stands for a result of no known kind, which needs texts as well.
  const kinds = [null, ...RENDER_KIND_SPECS.map(({ kind }) => kind)]
  const { data } = show('render_map', { engine: 'places' }).props
  showComponent(() =>
    kinds.flatMap(kind => [
      h(RenderResultCard, { data: { ...data, kind } }),
      h(RenderStatusRow, { kind, state: 'pending' }),
      h(RenderStatusRow, { kind, state: 'error', quiet: kind === 'generated_image' }),
    ]),
  )
  await nextTick()
  // A missing text would show as its key, so no such key may appear anywhere on the page.
  expect(document.body.textContent).not.toContain('agent.render')
  // All failures but the unobtrusive one have an icon.
  expect(document.querySelectorAll('[role=status] svg')).toHaveLength(kinds.length - 1)
})

test('the first slide of a deck that was opened offline loads once the servers answer', async () => {
  const { requests, push } = show('mcp_0a1b2c3d_render_slides', SLIDES)
  // An answer without a deck leaves the card without a slide, so it asks again when the connection
  // returns.
  requests[0]?.answer({ success: true, data: null })
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => requests.length).toBe(2)
  requests[1]?.answer(deckOf('https://store.blob.core.windows.net/01.html'))
  await expect.poll(() => document.querySelector('iframe')).not.toBeNull()
  // Now the slide is there, so another loss and return of the connection must not cause a third
  // request.
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await nextTick()
  expect(requests).toHaveLength(2)
})
