/*
 * Runs the connectors panel in a real browser page against a simulated main process. The function
 * openPanel mounts the component, answers its requests from a small server object, and hands that
 * object back so that a test can change it between requests. Promises in the server object hold an
 * answer back until the test resolves them, which makes the order of events certain. A wait or a
 * failure must be set before the moment at which the simulated request reads it. Results are
 * checked through the names and states of buttons, and through the recorded tracking events and
 * closings.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, ref } from 'vue'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { provideScreenShown } from '#renderer/core/shell-host.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import ConnectorsBrowser from './connectors-browser.vue'

/**
 * The only catalogue entry. Cards for Slack come from an installed tool without an offer, and
 * cards for PayPal from the light table.
 */
const NOTION = {
  name: 'notion',
  title: 'Notion',
  icon: null,
  description: 'Pages',
  oauthUrl: '/api/oauth/notion/authorize',
  revokeUrl: null,
  tools: ['read_page', 'create_page'],
  authType: 'oauth',
} as const

const ok = <Data>(data: Data) => ({ success: true, data }) as const
/**
 * The tests expect the panel's own wording in alerts, not this message.
 */
const REFUSED = { success: false, error: { message: 'status 500' } } as const

/**
 * The accessible name of a card's button holds its state and its title, as in Connect Notion or
 * Connected Notion, so finding a button by name also checks the state.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const banner = (text: string) => page.getByText(text)

// Runs after a failed test too, so that fake timers cannot leak into the next one.
afterEach(() => void vi.useRealTimers())

/**
 * Takes fails as an argument because the first lists are requested while the panel opens, when a
 * test cannot yet reach the server object.
 */
const openPanel = (installed: readonly string[] = [], fails = false) => {
  /** The server's state, which a test can change. */
  const server = {
    installed: new Set(installed),
    fails,
    /** Delays the next lists. */
    listsWait: Promise.resolve(),
    keyWait: Promise.resolve(),
    revokeWait: Promise.resolve(),
  }
  const events: string[] = []
  const closings: unknown[] = []
  let reads = 0
  const { push } = openPageBridge({
    log: { forward: () => ok(true) },
    tracking: {
      event: name => {
        events.push(name)
        return ok(true)
      },
    },
    nativeAgent: {
      async connectorsList() {
        // Counts requests, not answers, so a test can wait until a request has started although
        // its answer is still held back.
        reads += 1
        // Reads both values before the wait, and the next line copies the installed keys. This
        // answer therefore shows the server as it was at the request, even if the test changes it
        // meanwhile.
        const { fails, listsWait } = server
        const customTools = [...server.installed].map(key => ({ key, name: key, icon: null, isMcp: false }))
        await listsWait
        return fails ? REFUSED : ok({ customTools, mcpTools: [] })
      },
      connectorsCatalog: () => (server.fails ? REFUSED : ok([NOTION])),
      connectorsAllowlist: () => ok({ toolIds: ['all'], isAdmin: false, isExplicit: false }),
      // A path cannot be resolved against such an origin, so resolveIcon gives null for the icons
      // of the light table.
      connectorsWebOrigin: () => ok('data:'),
      connectorsOpenOAuth: () => ok(true),
      async connectorsRevoke() {
        // Unlike the lists, this reads fails after the wait, so a test can decide the outcome
        // while the request is pending. A success does not remove the service from installed, so
        // its card stays connected.
        await server.revokeWait
        return server.fails ? REFUSED : ok(true)
      },
      async connectorsConnectLight({ connector }) {
        await server.keyWait
        if (server.fails) return REFUSED
        // Added only after the wait and the check, so a refused key leaves the service
        // unconnected.
        server.installed.add(connector)
        return ok(true)
      },
    },
  })
  const [isOpen, isScreenShown] = [ref(true), ref(true)]
  showComponent({
    setup() {
      provideScreenShown(() => isScreenShown.value)
      // Setting isOpen to false removes the panel. The close event is only recorded and does not
      // remove it.
      return () => isOpen.value && h(ConnectorsBrowser, { onClose: () => closings.push('close') })
    },
  })
  return {
    isOpen,
    isScreenShown,
    server,
    events,
    closings,
    readCount: () => reads,
    changed: () => push('nativeAgent', 'onConnectorsChanged', undefined),
  }
}

test('a failed disconnection shows an error and changes nothing, and a removed service disappears at once', async () => {
  const { server, events, readCount, changed } = openPanel(['notion', 'slack'])
  server.fails = true
  await button('Connected Notion').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('That did not work. Try again.')
  await expect.element(button('Connected Notion')).toHaveAttribute('aria-disabled', 'false')
  // The single read is the one from opening the panel: a failed disconnection neither loads the
  // lists again nor records an event.
  expect([readCount(), events]).toEqual([1, []])

  server.fails = false
  // Slack is not in the catalogue, so its card exists only as long as the lists name it as
  // installed.
  server.installed.delete('slack')
  changed()
  await expect.element(button('Connected Slack')).not.toBeInTheDocument()
})

test('a disconnection that fails after the panel has closed is reported too', async () => {
  const { server, isOpen } = openPanel(['notion'])
  const answer = Promise.withResolvers<void>()
  server.revokeWait = answer.promise
  await button('Connected Notion').click()
  await expect.element(button('Connected Notion')).toHaveAttribute('aria-disabled', 'true')
  isOpen.value = false
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // Has to be set before the answer is released, since the simulated request looks at it right
  // after the wait.
  server.fails = true
  answer.resolve()
  await expect
    .poll(() => useAppToast().toasts.value)
    .toMatchObject([{ text: 'That did not work. Try again.', subtext: isolate('Notion') }])
})

test('only the latest lists count, and failed ones keep the cards as they are', async () => {
  const { server, changed, readCount } = openPanel()
  await expect.element(button('Connect Notion')).toBeVisible()
  const late = Promise.withResolvers<void>()
  server.listsWait = late.promise
  server.fails = true
  changed()
  // The second request must have taken its failing state before the next lines repair the server
  // for the third.
  await expect.poll(readCount).toBe(2)
  server.listsWait = Promise.resolve()
  server.fails = false
  server.installed.add('notion')
  changed()
  await expect.element(button('Connected Notion')).toBeVisible()
  // Now the older, failed answer arrives after the newer one. It must not replace the lists that
  // show Notion as connected.
  late.resolve()
  await late.promise
  server.fails = true
  changed()
  await expect.element(banner('Not all connectors could be loaded')).toBeVisible()
  await expect.element(button('Connected Notion')).toBeVisible()
  server.fails = false
  await button('Try again').click()
  await expect.element(banner('Not all connectors could be loaded')).not.toBeInTheDocument()
})

test('two services that are disconnected one after the other both stay busy until the latest lists arrive', async () => {
  const { server, readCount } = openPanel(['notion', 'slack'])
  const [earlier, latest] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  // The first lists must have arrived before the next line, so that only the reload after the
  // disconnection is held back.
  await expect.element(button('Connected Notion')).toBeVisible()
  server.listsWait = earlier.promise
  await button('Connected Notion').click()
  await expect.poll(readCount).toBe(2)
  server.listsWait = latest.promise
  await button('Connected Slack').click()
  await expect.poll(readCount).toBe(3)
  earlier.resolve()
  // By then, a card that does not wait would show as available again.
  for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
  await expect.element(button('Connected Notion')).toHaveAttribute('aria-disabled', 'true')
  latest.resolve()
  // The button still says Connected because the simulated server keeps the service installed. Only
  // the busy state ends.
  await expect.element(button('Connected Notion')).toHaveAttribute('aria-disabled', 'false')
})

test('if the first lists fail, only an error and a button to retry show', async () => {
  const { server } = openPanel([], true)
  await expect.element(banner('The connectors could not be loaded')).toBeVisible()
  server.fails = false
  await button('Try again').click()
  await expect.element(button('Connect Notion')).toBeVisible()
})

test('a service that the user has not allowed in the browser can be tried again after two minutes', async () => {
  const { events } = openPanel()
  await expect.element(button('Connect Notion')).toBeVisible()
  // The element is needed for its own click method, which works without the test tool.
  const connect = button('Connect Notion').element() as HTMLElement
  // Uses fake timers only here, because clicks of the test tool would advance them too.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  connect.click()
  // Lets Vue apply the busy state, so that the second click meets a card that is already
  // connecting.
  await nextTick()
  connect.click()
  vi.advanceTimersByTime(119_000)
  await expect.element(button('Connecting… Notion')).toHaveAttribute('aria-disabled', 'true')
  // 119 seconds and this one make the full two minutes.
  vi.advanceTimersByTime(1000)
  await expect.element(button('Connect Notion')).toHaveAttribute('aria-disabled', 'false')
  expect(events).toEqual(['agent_connector_install_started'])
})

test('a key can be sent once all fields are filled, and connects even if the form is closed meanwhile', async () => {
  const { server, events, closings } = openPanel()
  await button('Connect PayPal').click()
  // The second field gets only a space, which must not count as filled, so Enter sends nothing.
  await userEvent.keyboard('client{Tab} {Enter}')
  expect(events).toEqual(['agent_connector_install_started'])
  const checked = Promise.withResolvers<void>()
  server.keyWait = checked.promise
  await userEvent.keyboard('secret{Enter}')
  const form = page.getByRole('dialog', { name: 'Connect PayPal' })
  await expect.element(form.getByRole('button', { name: 'Connecting…' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(form).not.toBeInTheDocument()
  // The first Escape closes only the form. The panel reports its own closing after the second one.
  expect(closings).toEqual([])
  checked.resolve()
  await expect.element(button('Connected PayPal')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  expect(closings).toEqual(['close'])
})

test('a key that is refused after its form has closed is reported too', async () => {
  const { server } = openPanel()
  const checked = Promise.withResolvers<void>()
  server.keyWait = checked.promise
  await button('Connect PayPal').click()
  // Escape follows directly after Enter, while the held promise keeps the request open.
  await userEvent.keyboard('client{Tab}secret{Enter}{Escape}')
  await expect.element(page.getByRole('dialog', { name: 'Connect PayPal' })).not.toBeInTheDocument()
  server.fails = true
  checked.resolve()
  await expect.element(page.getByRole('alert')).toHaveTextContent('That did not work. Try again.')
})

test('a user who opens an e-mail to find the key gets the form back as it was', async () => {
  const { isScreenShown } = openPanel()
  await button('Connect PayPal').click()
  const form = page.getByRole('dialog', { name: 'Connect PayPal' })
  const field = form.getByRole('textbox').first()
  await field.fill('client')
  isScreenShown.value = false
  await expect.element(form).not.toBeInTheDocument()
  // Nothing modal may remain in the page while the screen is hidden, or it could block what the
  // user opens instead.
  expect(document.querySelector('[aria-modal="true"]')).toBeNull()
  isScreenShown.value = true
  await expect.element(field).toHaveFocus()
  await expect.element(field).toHaveValue('client')
})
