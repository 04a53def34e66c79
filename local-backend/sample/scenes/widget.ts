/*
 * Plays a scene that puts two pieces of markup into the answer, each through a call of the same
 * tool and each after a sentence that introduces it. The first is HTML with a script that reacts
 * to clicks, the second a still SVG drawing.
 */
import type { Scene } from '../../agent/scene.ts'

/**
 * The style variables, the `c-` classes and `sendPrompt` have to come from the page that shows the
 * widget. A bar is 30px high for each metre, so 4.8 becomes 144px. Only Thursday and Friday, with
 * 5.1 and 5.2, are above 5 and get the coral class.
 */
const TIDES = `<style>
  .tides { display: flex; align-items: end; gap: var(--space-8); height: 180px; padding: var(--space-16) }
  .tides button { flex: 1; height: calc(var(--metres) * 30px); border: var(--border-width-1) solid; border-radius: var(--radius-4); font: inherit; cursor: pointer }
  h2 { margin: 0; padding: var(--space-16) var(--space-16) 0; color: var(--color-text-primary); font-size: var(--text-h4) }
</style>
<h2 id="title">High tides of the week</h2>
<div class="tides"></div>
<script>
  const metres = { Mon: 4.1, Tue: 4.4, Wed: 4.8, Thu: 5.1, Fri: 5.2, Sat: 4.9, Sun: 4.5 }
  for (const [day, height] of Object.entries(metres)) {
    const bar = document.createElement('button')
    bar.className = height > 5 ? 'c-coral' : 'c-teal'
    bar.style.setProperty('--metres', height)
    bar.textContent = day
    bar.onclick = () => {
      document.getElementById('title').textContent = day + ': ' + height + ' m'
      sendPrompt('What happens at the harbour on ' + day + '?')
    }
    document.querySelector('.tides').append(bar)
  }
</script>`

/**
 * The spans leave gaps of 10 units, from 200 to 210 and from 430 to 440, and the piers stand in
 * their middle at 205 and 435. Each label is centred on its span, for example 10 + 190 / 2 = 105,
 * so a change of width moves both.
 */
const SPANS = `<svg viewBox="0 0 640 200" role="img" aria-label="The three spans of the footbridge">
  <g class="c-blue"><rect x="10" y="70" width="190" height="50" rx="8"/><text x="105" y="101" text-anchor="middle">Span A, 12 m</text></g>
  <g class="c-amber"><rect x="210" y="70" width="220" height="50" rx="8"/><text x="320" y="101" text-anchor="middle">Span B, 14 m, lifts</text></g>
  <g class="c-blue"><rect x="440" y="70" width="190" height="50" rx="8"/><text x="535" y="101" text-anchor="middle">Span C, 12 m</text></g>
  <g class="c-gray"><path d="M205 120 v50 M435 120 v50" stroke-width="6"/></g>
</svg>`

/** Shows a small program and a drawing inside the answer. */
const widget: Scene = {
  name: 'widget',
  async play(agent) {
    // The title is sent twice, as the parameter of the call and inside the JSON result next to the
    // code.
    const show = (title: string, code: string) =>
      agent.callTool('render_widget', { title }, () => JSON.stringify({ title, widget_code: code }))
    await agent.say('These are the tides. Choose a day.')
    await show('High tides', TIDES)
    await agent.say('And this is the bridge, from the town side.')
    await show('Spans of the footbridge', SPANS)
  },
}

export default widget
