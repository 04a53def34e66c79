/*
 * Checks how the results of render tools become cards, and which state a result has. The table
 * sends each result through the helper for tool messages, so parseRenderResultCard gets text as it
 * does from a real message. The last test covers readRenderResult, which adds the states around
 * that parser.
 */
import { expect, test } from 'vitest'
import { failedResult, toolResult } from '#tests/support/agent/example-messages.ts'
import { parseRenderResultCard, readRenderResult } from './render-results.ts'

/**
 * The spaces check that the id is trimmed: the slides row expects "p".
 */
const PROJECT = { project_id: ' p ' }

// A card lists only the fields that matter to its row, and null means that no card may come out.
// In the first row " " and 7 are no paths, so two slides remain, and the height "1080" is a text
// instead of a number and becomes 0.
test.for<readonly [tool: string, result: unknown, card: object | null]>([
  [
    's1_render_slides',
    { ...PROJECT, deck: ' Opening ', slides: ['1.html', ' ', 7, '2.html'], width: 1920, height: '1080' },
    {
      kind: 'slides',
      icon: 'presentation',
      title: 'Opening',
      projectId: 'p',
      slides: ['1.html', '2.html'],
      slideCount: 2,
      slideWidth: 1920,
      slideHeight: 0,
    },
  ],
  ['render_slides', { deck: 'Opening', slides: [] }, null],
  ['render_slides', { ...PROJECT, deck: 'Opening' }, null],
  ['render_deck', { ...PROJECT, deck_name: 'Opening', title: 'T' }, { kind: 'deck', title: 'Opening' }],
  ['render_deck', { ...PROJECT, title: 'T' }, { title: 'T', deckName: '' }],
  [
    'render_doc',
    { ...PROJECT, doc: 'Plan', title: 'T', format: 'paged_html', rev: '3' },
    { title: 'T', rev: '3' },
  ],
  ['render_doc', PROJECT, null],
  ['render_generated_image', { generated_images: [1] }, { kind: 'generated_image', icon: 'image' }],
  ['render_generated_image', { generated_images: [] }, null],
  ['render_image', { flow_items: [] }, { kind: 'image' }],
  ['render_video', [1], { kind: 'video' }],
  ['render_video', { videos: [1] }, null],
  ['render_map', { engine: 'google_maps', title: 'Harbour' }, { title: 'Harbour' }],
  ['render_map', { title: 'Harbour' }, null],
  ['render_stock_price', { stock_symbol: 'HBR', title: 'T' }, { kind: 'stock', title: 'HBR' }],
  ['render_phone_call', { local_results: [1] }, { kind: 'phone_call' }],
  ['render_phone_call', { local_results: {} }, null],
  ['render_past_projects', { projects: [] }, { kind: 'past_projects' }],
  ['render_timeline', [1], { kind: null, icon: 'generic', title: '', toolName: 'render_timeline' }],
  ['render_timeline', { title: 'Week' }, { title: 'Week' }],
  ['render_timeline', {}, null],
  ['render_timeline', { title: 'Week', error: 'too long' }, null],
  ['render_timeline', 'Done.', null],
  ['render_search', { title: 'Week' }, null],
  ['Render_Timeline', { title: 'Week' }, null],
])('%s with %j gives the card %j', ([tool, result, card]) => {
  const data = parseRenderResultCard(tool, toolResult('c', result).content)
  if (card) expect(data).toMatchObject(card)
  else expect(data).toBeNull()
})

test('a result without content is pending, unless it reports a failure', () => {
  const failed = failedResult('c')
  // The text "null" is content, but makes no document card, so it is an error and not pending. The
  // last entry has no content either, yet its message type already reports the failure.
  const states = [
    null,
    toolResult('c', ' '),
    toolResult('c', 'null'),
    failed,
    { ...failed, content: '' },
  ].map(result => readRenderResult('render_doc', result).state)
  expect(states).toEqual(['pending', 'pending', 'error', 'error', 'error'])
})
