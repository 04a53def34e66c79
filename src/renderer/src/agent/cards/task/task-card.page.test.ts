/*
 * Mounts the task card in a browser page and drives it from outside: activity goes into the store,
 * the final message and other props change through a reactive object, and buttons are clicked. The
 * checks read the rendered text, the button names and the recorded calls. The clock is faked, so a
 * test has to move time itself, and a stop request stays unanswered until the test releases it.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { h, nextTick, shallowReactive } from 'vue'
import type { SubagentRequest } from '#shared/types/agent-requests.ts'
import { holdEnter } from '#tests/support/page/hold-enter.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useSubagentActivityStore } from '../../session/subagent-activity-store.ts'
import type { AgentMessage } from '../../session/types.ts'
import TaskCard from './task-card.vue'

const NOW = 1_700_000_000_000

const TASK = {
  description: 'Make four slides',
  prompt: 'Read the notes.\nThen write.',
  subagent_type: 'writer',
}

/** Uses fake timers, so time only advances with `pass`. */
const openCard = ({ args = TASK, isAsking = true }: { args?: unknown; isAsking?: boolean } = {}) => {
  // `Date` has to be faked together with the timers, because the stop control compares
  // `Date.now()` with the time of the first press while a timeout ends the armed state. Promises
  // stay real, which `nextTick` relies on.
  vi.useFakeTimers({
    now: NOW,
    toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
  })
  onTestFinished(() => void vi.useRealTimers())
  const stops: SubagentRequest[] = []
  // The bridge answers a stop request only after `endStop`, so the state "Stopping…" lasts as long
  // as a test needs it.
  const held = Promise.withResolvers<void>()
  openPageBridge({
    nativeAgent: {
      async abortSubagent(request) {
        stops.push(request)
        await held.promise
        return { success: true, data: false }
      },
    },
  })
  // Only the top level is reactive. A test has to assign a whole new `toolCall` or `message`,
  // since a change inside one would not render the card again.
  const inputs = shallowReactive<Record<string, unknown> & { message: AgentMessage | null }>({
    toolCall: {
      id: 'c',
      function: { name: 'task', arguments: typeof args === 'string' ? args : JSON.stringify(args) },
    },
    message: null,
    isAsking,
    projectId: 'p',
  })
  const onWatchLive = vi.fn()
  const onOpenFile = vi.fn()
  let store: ReturnType<typeof useSubagentActivityStore> | undefined
  showComponent({
    setup() {
      // Requested inside `setup`, so that `tell` feeds the same store that the card reads.
      store = useSubagentActivityStore()
      // The spread reads the inputs during rendering, which is what makes a later assignment to
      // them reach the card.
      return () => h(TaskCard, { ...inputs, onWatchLive, onOpenFile } as never)
    },
  })
  return {
    inputs,
    stops,
    onWatchLive,
    onOpenFile,
    endStop: () => held.resolve(),
    // Without `fields` this is a running tool event that has no step id. Its `call_id` matches the
    // id of the tool call, which ties the event to this card.
    async tell(fields: object): Promise<void> {
      store?.apply({
        call_id: 'c',
        child_session_id: 's',
        kind: 'tool',
        state: 'running',
        title: 'x',
        ...fields,
      })
      await nextTick()
    },
    async pass(ms: number): Promise<void> {
      vi.advanceTimersByTime(ms)
      await nextTick()
    },
    // `fields` can override the defaults, for example to send a result that belongs to another
    // call.
    async end(content: string, fields: Partial<AgentMessage> = {}): Promise<void> {
      const result: AgentMessage = { id: 'r', role: 'tool', content, toolCalls: [], toolCallId: 'c' }
      inputs.message = { ...result, ...fields }
      await nextTick()
    },
  }
}

/** Clicks directly, because the locator's own waiting needs real timers. */
const press = async (name: string): Promise<void> => {
  ;(page.getByRole('button', { name, exact: true }).element() as HTMLElement).click()
  await nextTick()
}
const buttons = () =>
  page
    .getByRole('button')
    .elements()
    .map(button => button.getAttribute('aria-label') ?? button.textContent.trim())
const lineOf = (selector: string) => document.querySelector(`.now ${selector}`)?.textContent
const announcement = () => page.getByRole('status').element().textContent
/**
 * Removes the invisible characters that isolate text direction, and joins runs of white space, so
 * that rows compare as plain text.
 */
const rows = () =>
  [...document.querySelectorAll('.task-activity > li')].map(row =>
    row.textContent.replace(/[\s\u2068\u2069]+/g, ' ').trim(),
  )

test('while the helper is running, the card shows its activity, and how long it has been quiet', async () => {
  const { tell, pass, inputs } = openCard({ isAsking: false })
  expect([announcement(), buttons()]).toEqual(['', ['Task']])
  inputs.isAsking = true
  await nextTick()
  expect([announcement(), lineOf('.phrase'), lineOf('.number')]).toEqual([
    'The helper is working',
    'Starting',
    '00:00',
  ])
  await pass(20_000)
  expect([lineOf('.phrase'), lineOf('.number')]).toEqual(['No news yet', '00:20'])

  // Both events carry the step id `a`. That is how the printed line "two" ends up next to "Build",
  // the description of the tool.
  const shell = { tool: 'bash', step_id: 'a' }
  await tell({ ...shell, detail: { description: 'Build', command: 'make' } })
  await tell({ ...shell, kind: 'term', detail: { tail: 'one\ntwo' } })
  await pass(5000)
  expect([lineOf('.phrase'), lineOf('.printed'), lineOf('.number')]).toEqual(['Build', 'two', '00:05'])
  // The sandbox repeats this entry after a lost connection.
  await tell({ title: 'Old', step_id: 'b', replay: true })
  // 5 + 85 = 90 seconds after the last real event, which is exactly when the quiet note appears.
  // The repeated entry must not restart the count.
  await pass(85_000)
  expect([lineOf('.phrase'), lineOf('.number')]).toEqual([
    'Quiet for a while. It may still be at work.',
    '01:30',
  ])
})

test('stopping a helper takes two presses, and a double click counts as one', async () => {
  const { stops, pass, endStop, inputs } = openCard()
  const stop = () => buttons()[0]
  await press('Stop')
  // 300 ms is inside the dead zone of 400 ms, so the second press is ignored.
  await pass(300)
  await press('Stop now?')
  expect([stop(), stops]).toEqual(['Stop now?', []])
  // 300 + 3700 = 4000 ms after the first press the armed state ends. The ignored press has not
  // extended it.
  await pass(3700)
  expect(stop()).toBe('Stop')

  await press('Stop')
  // 1000 ms is past the dead zone but within the 4000 ms window, so the next press does stop the
  // helper.
  await pass(1000)
  await press('Stop now?')
  await press('Stopping…')
  expect(stop()).toBe('Stopping…')
  // A single request shows that the press on "Stopping…" has sent nothing more.
  await expect.poll(() => stops).toEqual([{ projectId: 'p', callId: 'c' }])
  endStop()
  await expect.poll(() => stop()).toBe('Stop')

  inputs.projectId = null
  await nextTick()
  expect(buttons()).toEqual(['Show what the helper does'])
})

test('each step shows whether it is done or has failed, and its file opens', async () => {
  const { tell, end, onOpenFile } = openCard()
  const done = { state: 'completed' }
  await tell({ tool: 'webfetch', step_id: 'a', detail: { description: 'Look up the tide' }, ...done })
  await tell({ tool: 'validate_skill', step_id: 'b', detail: { path: '/skills/tide' }, ...done })
  await tell({ tool: 'read', step_id: 'c', detail: { path: '/docs/a.md' }, ...done })
  await press('Show what the helper does')
  // Rows without a usable address or path show a placeholder, even if the event has a description.
  expect(rows()).toEqual(['Read(no address)', 'Checked skill(no path)', 'Reada.md'])
  expect(document.querySelectorAll('.task-activity .is-error')).toHaveLength(0)
  expect(document.querySelectorAll('.task-activity .is-done')).toHaveLength(2)
  await tell({ kind: 'error', title: 'No answer', step_id: 'd', state: 'error' })
  expect(rows().at(-1)).toBe('No answerFailed')
  await press('a.md')
  // The row shows just the file name, but the event carries the full path.
  expect(onOpenFile.mock.calls).toEqual([[{ name: '/docs/a.md', kind: 'file' }]])
  // The expanded list stays expanded.
  await end('Done')
  expect(rows()).toHaveLength(4)
})

test('all slides of a helper share one row, which opens them', async () => {
  const { tell, end, onWatchLive } = openCard()
  await tell({ kind: 'deck', title: 'Plan' })
  // A named deck is not enough for the button. There has to be a slide.
  expect(buttons()).not.toContain('Watch')
  await tell({ title: 'First' })
  // Slide 2 is written twice under the same step id and path, so the count ends at 3.
  for (const number of [1, 2, 2, 3])
    await tell({
      tool: 'write',
      step_id: `${number}`,
      title: `${number}`,
      detail: { path: `/w/Plan.slides/slides/${number}.html` },
    })
  await press('Show what the helper does')
  expect(rows()).toEqual(['First', '3 slides so farWatch'])
  await press('Hide what the helper does')
  await press('Watch')
  await end('Done')
  await press('View slides')
  await press('Activity')
  expect(rows()).toEqual(['First', '3 slidesView slides'])
  // The helper wrote to `/w/Plan.slides/…`, but the card hands over paths relative to the project.
  const slides = [1, 2, 3].map(number => `Plan.slides/slides/${number}.html`)
  const canvas = { agent: 'writer', deck: 'Plan', slides }
  // Both buttons, during the run and after it, pass the same canvas.
  expect(onWatchLive.mock.calls).toEqual([[canvas], [canvas]])
})

test('a finished helper shows its result and its task, or the reason of its failure', async () => {
  const { inputs, end } = openCard()
  // The `toolCallId` differs from the id of this card's call, so the message does not end the
  // helper.
  await end('Not mine', { toolCallId: 'other' })
  expect(announcement()).toBe('The helper is working')

  // The `task_id:` line is dropped and the rest is trimmed, which leaves "All\nwell".
  await end('task_id: abc (to go on)\n\nAll\nwell')
  expect([announcement(), buttons()]).toEqual(['The helper is done', ['Result', 'Task']])
  await press('Result')
  await press('Task')
  const texts = () => [...document.querySelectorAll('.text')].map(({ textContent }) => textContent)
  expect(texts()).toEqual(['All\nwell', TASK.prompt])
  // The answer ends at the first closing tag after the opening one. The text around the tags and
  // the second closing tag are left out.
  await end('Before\n<task_result>\n One\n</task_result> after </task_result>')
  expect(texts()[0]).toBe('One')
  // A blank answer leaves nothing to expand, so the result button disappears.
  await end(' ')
  expect(buttons()).toEqual(['Task'])

  // The message type marks the failure, not the wording of the content.
  await end('Stopped by the user', { messageType: 'opencode_tool_error' })
  expect(announcement()).toBe('The helper has failed')
  expect(page.getByText('Stopped by the user').elements()).toHaveLength(1)
  // Covers broken JSON, JSON that is not an object, and fields of the wrong type. The `toString`
  // that is no function would throw if the prompt were simply converted to a string.
  for (const args of ['{', '[]', '{"prompt":{"toString":0},"description":[],"agent":{}}']) {
    inputs.toolCall = { id: 'c', function: { name: 'task', arguments: args } }
    await nextTick()
    expect(buttons(), args).toEqual(['Copy'])
  }
})

test('a held key stops nothing, and the focus stays on the card', async () => {
  const { end, stops, pass } = openCard()
  ;(page.getByRole('button', { name: 'Stop' }).element() as HTMLElement).focus()
  // 1000 ms is past the dead zone, so timing alone would not keep a held key from confirming the
  // stop.
  await holdEnter(() => pass(1000))
  expect([buttons()[0], stops]).toEqual(['Stop now?', []])
  await end('Done')
  await nextTick()
  // The focused stop button is gone once the result arrives, so the focus has to move to the card
  // instead of getting lost.
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Helper')
})
