/*
 * Throws real errors in a page and checks what the capture makes of them: tracking events, a
 * forwarded log line and the list of recent errors. The listeners and the Vue handler are
 * installed once for the whole run, while each test gets new recorders through a newly opened
 * bridge. The recent errors live in the module and carry over from test to test.
 */
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createApp, defineComponent, h } from 'vue'
import type { LogRecord } from '#shared/types/log-record.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { createTrackedResizeObserver } from '../perf/resize-observers.ts'
import {
  collectRendererContext,
  installErrorHandlers,
  installRendererErrorListeners,
  setErrorSurfaceProvider,
} from './error-capture.ts'

let events = recordCalls<[name: string, properties: Readonly<Record<string, unknown>>]>()
let lines = recordCalls<[LogRecord]>()

const FailingScreen = defineComponent({
  name: 'FailingScreen',
  // Thrown inside a Vue event handler, so it reaches the app's error handler. The address in the
  // text must not appear in an event.
  setup: () => () => h('button', { onClick: () => fail('No way to ann@example.org') }),
})

const fail = (message: string): never => {
  throw new Error(message)
}

const app = createApp(FailingScreen)
const screen = document.createElement('div')

beforeAll(() => {
  // The run itself listens too, and would count every error of this page as a failure.
  for (const type of ['error', 'unhandledrejection'])
    window.addEventListener(type, event => event.preventDefault(), { capture: true })
  installRendererErrorListeners()
  // The second call must add no listeners, or each error would be counted twice and the exact
  // numbers of events below would not hold.
  installRendererErrorListeners()
  installErrorHandlers(app)
  app.mount(screen)
})

afterAll(() => app.unmount())

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Has to come before the bridge is opened, which is given the `answer` functions of these new
  // recorders.
  events = recordCalls()
  lines = recordCalls()
  openPageBridge({ tracking: { event: events.answer }, log: { forward: lines.answer } })
  setErrorSurfaceProvider(() => null)
  // The query is there to be cut off: the events are expected to give the route as '#/inbox'
  // alone.
  location.hash = '#/inbox?thread=18c2f0'
  onTestFinished(() => {
    location.hash = ''
  })
})

test('an uncaught error creates a short and a full event, and the last ten are kept', async () => {
  // Thrown from a timer, the error reaches the window instead of failing the test.
  setTimeout(() => fail('x'.repeat(300)))
  await expect.poll(() => events.calls).toHaveLength(2)
  const [[shortName, short], [fullName, full]] = events.calls as [[string, object], [string, object]]
  expect([shortName, fullName]).toEqual(['error_renderer_exception', 'error_renderer_uncaught'])
  // The short message is cut at 200 characters: 16 for 'Uncaught Error: ' and 184 of the 300 x's.
  // The full event keeps all 300.
  expect(short).toMatchObject({ message: `Uncaught Error: ${'x'.repeat(184)}`, line: expect.any(Number) })
  expect(full).toMatchObject({ name: 'Error', message: 'x'.repeat(300), route: '#/inbox', surface: '-' })
  expect(full).toMatchObject({ ro_activity: null, stack: expect.stringContaining('error-capture') })
  expect(lines.calls.flat().map(({ message }) => message.slice(0, 30))).toEqual([
    '[RendererError] window_error s',
  ])

  const before = collectRendererContext({ route: 'feedback', mood: 'calm' })
  expect(before).toMatchObject({
    route: 'feedback',
    mood: 'calm',
    windowSize: { w: innerWidth, h: innerHeight },
  })
  // Copied so that the later comparison reveals whether an already collected context changes when
  // new errors come in.
  const rememberedBefore = [...before.recentErrors]
  expect(rememberedBefore.at(-1)?.message).toBe(`Uncaught Error: ${'x'.repeat(300)}`)
  for (const number of Array(10).keys()) void Promise.reject(new Error(`Late ${number}`))
  // Ten rejections with a short and a full event each add 20 to the first two. They also push the
  // older errors out of the list.
  await expect.poll(() => events.calls).toHaveLength(2 + 20)
  const { recentErrors } = collectRendererContext({})
  expect(recentErrors.map(({ message }) => message)).toEqual(
    [...Array(10).keys()].map(number => `Late ${number}`),
  )
  expect(before.recentErrors).toEqual(rememberedBefore)

  // Empties the recorder's own array; a new one would not receive the later calls.
  events.calls.length = 0
  // A failing provider must not hide the error being reported: the surface becomes '-', and the
  // event is about the button's error.
  setErrorSurfaceProvider(() => fail('No surface'))
  screen.querySelector('button')?.click()
  await expect.poll(() => events.calls).toHaveLength(1)
  expect(events.calls[0]).toMatchObject([
    'error_renderer_component',
    { component: 'FailingScreen', message: 'No way to …', route: '#/inbox', surface: '-' },
  ])
  expect(JSON.stringify(events.calls)).not.toContain('ann@')
  // An error caught by the Vue handler creates one event and is not added to the recent errors.
  expect(collectRendererContext({}).recentErrors).toEqual(recentErrors)
})

test('any thrown value becomes readable text', async () => {
  setErrorSurfaceProvider(() => 'mail_list')
  // JSON cannot express an object that contains itself, so its text is '[object Object]'. The
  // object without a prototype is the opposite case: `String` would throw on it, but JSON gives
  // '{}'.
  const circle: Record<string, unknown> = {}
  circle.itself = circle
  // Of the 42 stack lines, 0 to 29 are kept, and a last line counts the other 12.
  const deep = Object.assign(new Error('deep'), {
    stack: Array.from({ length: 42 }, (_, line) => line).join('\n'),
  })
  for (const reason of ['text', { code: 7 }, circle, undefined, Object.create(null), deep])
    void Promise.reject(reason)
  // Six rejections with two events each.
  await expect.poll(() => events.calls).toHaveLength(12)
  const full = events.calls.filter(([name]) => name === 'error_renderer_unhandled_rejection')
  expect(full.map(([, { message }]) => message)).toEqual([
    'text',
    '{"code":7}',
    '[object Object]',
    'undefined',
    '{}',
    'deep',
  ])
  expect(full[0]?.[1]).toEqual({ message: 'text', route: '#/inbox', surface: 'mail_list' })
  expect(String(full.at(-1)?.[1].stack).split('\n').slice(-2)).toEqual(['29', '… (12 more lines)'])
})

test('the report of a resize observer loop names the busiest observers', async () => {
  const box = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => box.remove())
  // Growing the box inside its own callback makes a new observation due in the same frame, which
  // the browser reports as a loop error on the window.
  const grow = vi.fn(() => {
    box.style.height = `${box.offsetHeight + 1}px`
  })
  const observer = createTrackedResizeObserver('WorkspaceLayout:body', grow)
  onTestFinished(() => observer.disconnect())
  observer.observe(box)
  await expect.poll(() => events.calls.length).toBeGreaterThan(1)
  // Ends the growth before the checks, as the loop would go on creating errors.
  observer.disconnect()
  // Skips the short event and takes the full one, whose source is the page address without the
  // hash.
  const [, full] = events.calls
  expect(full).toMatchObject([
    'error_renderer_uncaught',
    {
      source: location.origin + location.pathname,
      ro_activity: expect.stringMatching(/^WorkspaceLayout:body\(/),
    },
  ])
  expect(lines.calls[0]?.[0].message).toContain(' ro_activity:WorkspaceLayout:body(')
})
