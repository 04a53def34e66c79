/*
 * Mounts cards for HTML pages in a scrolling box and checks when a card loads its page in a frame,
 * when it offers the browser instead, and when it loads again. `show` sets up the bridge with one
 * storage host, a recorder for tracking events and an `openFile` that fails, then returns the
 * recorders and a function that lists the current frames.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { h, nextTick } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import { fromAgentFileProxyUrl } from '#shared/agent/file-url.ts'
import { fromWebAddress } from '#shared/bridge/own-schemes.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import HtmlArtifactCard from './html-page-card.vue'

/**
 * The first address gets a frame through the file proxy, the second because the bridge names its
 * host as a storage host. The third is neither, so it gets only a button.
 */
const OWN = 'https://www.viriroro.example/api/files/s/1'
const STORED = 'https://files.firm.example/page.html?signature=1'
const ELSEWHERE = 'https://elsewhere.example/page.html'

const show = (count: number, htmlUrl: string, fileName = 'Sign.html') => {
  const events = vi.fn()
  const openFile = vi.fn()
  const { push } = openPageBridge({
    app: { getStorageHosts: () => ['files.firm.example'] },
    tracking: { event: (name, properties) => events(name, properties) },
    nativeAgent: {
      openFile(file) {
        openFile(file)
        return { success: false, error: { message: 'No browser' } }
      },
    },
  })
  // The page of the tests itself does not scroll.
  const style = 'block-size: 500px; overflow: auto'
  showComponent(() =>
    h(
      'div',
      { style },
      Array.from({ length: count }, (_, index) =>
        h(HtmlArtifactCard, { artifact: { htmlUrl, fileName, title: `Page ${index}` } }),
      ),
    ),
  )
  const namesOf = () => events.mock.calls.map(([name]) => name)
  return { events, openFile, namesOf, push, frames: () => [...document.querySelectorAll('iframe')] }
}

test('only the pages that the user scrolls to are loaded, each once', async () => {
  const { frames, namesOf } = show(100, OWN)
  await expect.poll(() => frames().length).toBe(2)
  // The address is wrapped twice, so both wrappers must be undone to compare it.
  expect(frames().map(({ src }) => fromAgentFileProxyUrl(fromWebAddress(src)))).toEqual([OWN, OWN])
  expect(frames()[0]?.getAttribute('sandbox')).toBe('allow-scripts')

  // The second visit to "Page 99" shows that a loaded page is neither loaded nor reported again.
  for (const name of ['Page 99', 'Page 0', 'Page 99']) {
    page.getByRole('region', { name, exact: true }).element().scrollIntoView()
    await expect.poll(() => frames().some(({ title }) => title === name)).toBe(true)
  }
  // One event for each frame; a repeated report would make this list longer than the frames.
  expect(namesOf()).toEqual(frames().map(() => 'ai_artifact_rendered'))
  expect(frames().length).toBeLessThan(6)
})

test('shows a page from the storage of this run', async () => {
  const { frames } = show(1, STORED)
  await expect.poll(() => frames().length).toBe(1)
})

test('a page from another host opens in the browser, and the user is told if that fails', async () => {
  const { frames, events, openFile } = show(1, ELSEWHERE)
  await page.getByRole('button', { name: 'Open this page in your browser' }).click()
  expect(openFile).toHaveBeenCalledExactlyOnceWith({ url: ELSEWHERE })
  const tool = { tool: 'create_html' }
  expect(events.mock.calls).toEqual([
    ['ai_artifact_render_skipped', { ...tool, reason: 'unsupported_host' }],
    ['ai_artifact_open_clicked', { ...tool, surface: 'fallback' }],
  ])
  expect(frames()).toEqual([])
  // The failure comes back asynchronously, so the toast is polled.
  await expect
    .poll(() => useAppToast().toasts.value)
    .toMatchObject([{ text: expect.stringContaining('Your browser could not be opened') }])
})

test('a page that was opened offline loads once the servers answer, and then stays', async () => {
  const { push, frames } = show(1, OWN)
  const isComing = () => document.querySelector('.skeleton') !== null
  // A load event does not bubble, so the document hears that of a frame only while capturing.
  const hasLoaded = new Promise(load =>
    document.addEventListener('load', load, { capture: true, once: true }),
  )
  // Pushed before the frame has loaded, so this load counts as one made offline.
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  await hasLoaded
  const [first] = frames()
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(isComing).toBe(false)
  const [second] = frames()
  // A new element proves that the page was loaded again, not merely uncovered.
  expect(second).not.toBe(first)
  // The second frame loaded online, so a later loss of the network must not replace it and discard
  // what the user did there.
  for (const state of ['offline', 'online'] as const) {
    push('mail', 'onOpsNetworkStateChanged', { state })
    await nextTick()
  }
  expect(frames()[0]).toBe(second)
})
