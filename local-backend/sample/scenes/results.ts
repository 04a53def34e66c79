/*
 * Plays a long row of tool calls with prepared results, so that the application has many kinds of
 * them to display. The successful ones come first, then the failed ones, and both take the same
 * path through one helper that waits and encodes the result as JSON. The last call does not use
 * the helper and returns no content.
 */
import type { Scene, SceneAgent } from '../../agent/scene.ts'
import { SAMPLE_CONVERSATIONS } from '../agent/conversations.ts'

const RENDER_MS = 600

/** One tool call: the tool's name, its arguments and its result. */
type Result = readonly [tool: string, parameters: object, result: unknown]

/**
 * A function and not a constant, because the first result has to carry the project id of the
 * running agent.
 */
const successes = ({ projectId }: SceneAgent): readonly Result[] => [
  [
    'render_deck',
    { deck_name: 'Harbour weekly' },
    { project_id: projectId, deck_name: 'Harbour weekly', title: 'Harbour weekly' },
  ],
  [
    'render_generated_image',
    { prompt: 'The footbridge in the fog' },
    { title: 'The footbridge in the fog', generated_images: [{ name: 'fog.jpg', width: 1024, height: 768 }] },
  ],
  [
    'render_image',
    { query: 'wooden footbridges' },
    {
      title: 'Wooden footbridges',
      flow_items: [{ title: 'Larch over a canal' }, { title: 'Oak with nets' }],
    },
  ],
  ['render_video', { query: 'lifting a bridge' }, [{ title: 'A night lift in four minutes', seconds: 241 }]],
  [
    'render_map',
    { place: 'Pier 4' },
    {
      engine: 'places',
      title: 'Pier 4',
      places: [{ name: 'Old customs house', latitude: 51.449, longitude: -2.6 }],
    },
  ],
  ['render_stock_price', { symbol: 'LARCH' }, { stock_symbol: 'LARCH', price: 41.2, currency: 'EUR' }],
  [
    'render_phone_call',
    { query: 'boat hire' },
    { local_results: [{ title: 'Tidewater Ferries', phone: '+44 117 496 0182' }] },
  ],
  [
    'render_past_projects',
    {},
    { projects: SAMPLE_CONVERSATIONS.slice(0, 3).map(({ id, name }) => ({ id, name })) },
  ],
  ['mcp_0a1b2c3d_render_tide_table', { day: 'today' }, { title: 'Tides today', high: ['06:12', '18:40'] }],
  [
    'render_search',
    { query: 'opening hours of the lock' },
    { results: [{ title: 'The lock', hours: '7 to 21' }] },
  ],
  [
    'render_scholar',
    { query: 'oak in salt water' },
    { results: [{ title: 'Decay of oak below the tide line' }] },
  ],
]

/** Failed calls: two of the same kind in a row, and one that the application shows only as a small line. */
const FAILURES: readonly Result[] = [
  ['render_doc', { doc: 'Minutes.doc' }, { error: 'The document has no pages' }],
  ['render_doc', { doc: 'Guests.doc' }, { error: 'The document has no pages' }],
  ['render_generated_image', { prompt: 'The bridge in 1890' }, { error: 'No picture came out of it' }],
]

/**
 * Shows all other kinds of results, besides slides, documents, widgets and pages. The last one never arrives.
 */
const results: Scene = {
  name: 'results',
  async play(agent) {
    // A failure is also an ordinary return value here: the callback does not throw, and only the
    // `error` field in the JSON marks the call as failed.
    const show = ([tool, parameters, result]: Result) =>
      agent.callTool(tool, parameters, async () => {
        await agent.wait(RENDER_MS)
        return JSON.stringify(result)
      })
    await agent.say('I show you a little of everything.')
    // Each call is awaited, so the results appear in the order of the list. Eleven of them at 600
    // milliseconds take at least 6.6 seconds.
    for (const result of successes(agent)) await show(result)
    await agent.say('Not all of it works out.')
    // The two failed documents have to stay next to each other in FAILURES to be shown as a row of
    // the same kind.
    for (const failure of FAILURES) await show(failure)
    // Calls the tool directly, because `show` would encode the result as JSON, and this call has
    // to end without any result text.
    await agent.callTool('render_map', { place: 'Everywhere' }, () => '')
    await agent.say('The last map is still on its way.')
  },
}

export default results
