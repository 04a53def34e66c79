/*
 * Tests downloads, the replacement of expired addresses and the viewers of agent files together,
 * with a simulated project, network and disk. The simulation records what the code fetches, saves,
 * shows and tracks, and the tests compare these records. Its state can be changed between two
 * calls, for example to list a newer version or to let every request fail. Stores are restarted
 * before each test, because they remember saved files and toasts.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { h, nextTick } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import { fromAgentFileProxyUrl } from '#shared/agent/file-url.ts'
import { fromWebAddress } from '#shared/bridge/own-schemes.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { restartStores } from '#tests/support/page/restart-stores.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import { readVedovudTerminalContent, writeVedovudTerminalContent } from '../drafts/draft-binding.ts'
import { useOpenDrafts } from '../drafts/open-drafts.ts'
import { trackWriteBack } from '../drafts/write-backs.ts'
import { downloadAgentFile, isAgentFileDownloaded } from './download-file.ts'
import { fetchAgentFileBytes } from './fetch-file.ts'
import FilePane from './file-pane.vue'
import FilePlaceholder from './file-placeholder.vue'
import FileViewer from './file-viewer.vue'

/**
 * There is no path, so the name identifies the file in the project. The address counts as expired
 * because of its ending.
 */
const FILE = { name: 'out/Plan.zip', projectId: 'p1', downloadUrl: 'https://storage.example/old' }

/** Opens a project with one file, and a disk. Addresses that end with "old" have expired. */
const openProject = () => {
  const listed = {
    name: FILE.name,
    path: FILE.name,
    kind: 'zip',
    mtime: '1',
    downloadUrl: 'https://storage.example/new',
  }
  // Tests change this object while the code runs: the bridge and the network read it at each call.
  const project = { roster: [listed], rosterReads: 0, isBroken: false }
  const saved: string[] = []
  const shown: string[] = []
  const fetched: string[] = []
  const events: string[] = []
  vi.stubGlobal('fetch', async (address: string) => {
    // Undoes the two conversions that the loader applies, so that tests can compare the original
    // addresses.
    const target = fromAgentFileProxyUrl(fromWebAddress(address)) ?? ''
    fetched.push(target)
    return target.endsWith('old') || project.isBroken
      ? new Response(null, { status: 403 })
      : new Response('PK')
  })
  const { push } = openPageBridge({
    nativeAgent: {
      homeProjectFiles: () => {
        project.rosterReads++
        return { success: true, data: project.roster }
      },
      saveFile: ({ filename }) => {
        // The number in front keeps the paths distinct: the first copy is "0-Plan.zip", the second
        // "1-Plan.zip".
        const path = `/home/mara/Downloads/${saved.length}-${filename}`
        saved.push(path)
        return { success: true, data: { path, renamed: false } }
      },
      revealSavedFile: ({ path }) => {
        shown.push(path)
        // A copy exists as long as its path is in `saved`, so a test can remove one by overwriting
        // its entry.
        return { success: true, data: { revealed: saved.includes(path) } }
      },
    },
    tracking: {
      event: (name, properties) => {
        // Joins the name with the one property that matters, as in "agent_file_download_failed
        // no_url". A `reused_existing` of false is kept, because `??` skips only null and
        // undefined.
        events.push(`${name} ${properties?.reason ?? properties?.reused_existing ?? ''}`.trim())
        return { success: true, data: true }
      },
    },
  })
  return { project, saved, shown, fetched, events, push }
}

/**
 * A toast without a subtext ends in " · ", so such texts are compared in part.
 */
const toastTexts = () => useAppToast().toasts.value.map(({ text, subtext }) => [text, subtext].join(' · '))

beforeEach(restartStores)
// The replaced `fetch` is global and would otherwise remain for the next test.
afterEach(() => vi.unstubAllGlobals())

test('an expired address is replaced once by a new one', async () => {
  const { project, fetched } = openProject()
  // The old address answers 403, the project is read once, and the new address delivers "PK".
  const { bytes, urlRefreshed } = await fetchAgentFileBytes(FILE)
  expect([new TextDecoder().decode(bytes), urlRefreshed, project.rosterReads]).toEqual(['PK', true, 1])
  expect(fetched).toEqual(['https://storage.example/old', 'https://storage.example/new'])

  // Now the new address fails as well, which the error has to say.
  project.isBroken = true
  await expect(fetchAgentFileBytes(FILE)).rejects.toMatchObject({ status: 403, afterRefresh: true })
  // Neither file can be found again: one has no project, and the other is not in the list. So the
  // first error arrives without the mark.
  for (const lost of [
    { ...FILE, projectId: '' },
    { ...FILE, name: 'other' },
  ])
    await expect(fetchAgentFileBytes(lost)).rejects.toMatchObject({ status: 403, afterRefresh: false })
  // An empty address fails before any request, hence the status 0.
  await expect(fetchAgentFileBytes({ name: 'a', downloadUrl: '' })).rejects.toMatchObject({ status: 0 })
})

test('a file is saved once, and again only if it has changed or its copy is gone', async () => {
  const { project, saved, shown, events } = openProject()
  expect(isAgentFileDownloaded(FILE)).toBe(false)
  // Both requests start in the same tick, so the second joins the first: two results, but one
  // file.
  const outcomes = await Promise.all([downloadAgentFile(FILE, 'card'), downloadAgentFile(FILE, 'modal')])
  expect([outcomes, saved.length]).toEqual([['ok', 'ok'], 1])
  expect(toastTexts()).toEqual(['Downloaded · Saved as ~/Downloads/0-Plan.zip'])
  // A different address does not make it a different file, since a project file is identified by
  // project and name.
  expect(isAgentFileDownloaded({ ...FILE, downloadUrl: 'https://storage.example/later' })).toBe(true)

  // The project still lists mtime "1", so the copy is shown in its folder and `saved` does not
  // grow.
  expect([await downloadAgentFile(FILE, 'card'), saved.length]).toEqual(['reused', 1])
  expect(shown).toEqual(saved)
  expect(toastTexts()[0]).toContain('You have this file already')
  // The newest toast comes first. Its action downloads again although the copy is current.
  useAppToast().toasts.value[0]?.action?.onClick()
  await expect.poll(() => saved).toHaveLength(2)

  // Waits for the end of that download. Otherwise the next request would join it instead of seeing
  // the new mtime.
  await expect.poll(() => toastTexts()[0]).toContain('Downloaded')
  // The remembered mtime is "1" and the listed one now "2", so a third copy is saved.
  project.roster = project.roster.map(file => ({ ...file, mtime: '2' }))
  expect([await downloadAgentFile(FILE, 'card'), saved.length]).toEqual(['ok', 3])
  // The third path no longer exists, so showing it fails and the file is saved a fourth time.
  saved[2] = 'moved away'
  expect([await downloadAgentFile(FILE, 'card'), saved.length]).toEqual(['ok', 4])
  // The two simultaneous requests leave only one pair of events; the second pair comes from the
  // reused copy.
  expect(events.slice(0, 4)).toEqual([
    'agent_file_download_started',
    'agent_file_download_succeeded false',
    'agent_file_download_started',
    'agent_file_download_succeeded true',
  ])
})

test('changes of a draft that only this device has are kept when the file cannot be read', async () => {
  openProject()
  const scope = { projectId: 'p1', path: 'out/Answer.vedovud' }
  // Stores "newer" as the user's text on top of the text that the agent wrote.
  writeVedovudTerminalContent(scope, ['as the agent wrote it'], 'newer')
  showComponent(FileViewer, { file: { ...scope, name: scope.path, content: '' } })
  // The check below means something only after the viewer has finished its attempt to load.
  await expect.poll(() => document.querySelector('.empty, .raw')).not.toBeNull()
  expect(readVedovudTerminalContent(scope, 'as the agent wrote it')).toBe('newer')
})

test("downloading a draft includes the user's latest changes", async () => {
  const { project, fetched } = openProject()
  // The new address appears one tick late. A download that did not wait for the write would still
  // find the address ending in "new".
  const writeBack = async () => {
    await nextTick()
    project.roster = project.roster.map(file => ({ ...file, downloadUrl: 'https://storage.example/written' }))
  }
  const scope = { projectId: FILE.projectId, path: FILE.name }
  // Stands for an open card: when asked to save, it registers its write at once, before the
  // download looks for running writes.
  useOpenDrafts().registerCard(scope, () => trackWriteBack(scope.projectId, scope.path, writeBack()))
  expect([await downloadAgentFile(FILE, 'modal'), fetched]).toEqual([
    'ok',
    ['https://storage.example/written'],
  ])
})

test("a failed download shows an error, and the next user does not see the previous user's downloads", async () => {
  const { project, events, push } = openProject()
  // With neither a project nor an address there is nothing to fetch. This is tracked, but shows no
  // toast.
  expect(await downloadAgentFile({ name: 'a.zip' }, 'card')).toBe('no_url')
  expect(toastTexts()).toEqual([])
  project.isBroken = true
  expect(await downloadAgentFile(FILE, 'card')).toBe('error')
  expect(toastTexts()).toEqual([expect.stringContaining('could not be downloaded')])
  expect(events.filter(event => event.includes('failed'))).toEqual([
    'agent_file_download_failed no_url',
    'agent_file_download_failed fetch_failed',
  ])

  // A download that works comes first, so that there is an entry and a toast for the sign-out to
  // clear.
  project.isBroken = false
  await downloadAgentFile(FILE, 'card')
  expect(toastTexts()[0]).toContain('Downloaded')
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  expect([isAgentFileDownloaded(FILE), toastTexts()]).toEqual([false, []])
})

test('a file without a viewer offers its download', async () => {
  const { saved, events } = openProject()
  showComponent(FilePlaceholder, { file: FILE, type: 'binary' })
  await page.getByRole('button', { name: 'Download' }).click()
  await expect.element(page.getByRole('button', { name: 'Downloaded' })).toBeVisible()
  expect(saved).toHaveLength(1)
  // Showing the placeholder is tracked too, apart from the download.
  expect(events).toContain('agent_file_preview_unsupported')
  showComponent(FilePlaceholder, { file: { name: 'lost.zip' }, type: 'binary' })
  await expect.element(page.getByText('There is nothing to show of this file.')).toBeVisible()
  expect(page.getByRole('button').elements()).toHaveLength(1)
})

test('of two files with the same name, only the open one is marked', async () => {
  // Only the paths differ. The address repeats the path, so the text loaded later tells which file
  // was opened.
  const files = ['a/Plan.md', 'b/Plan.md'].map(path => ({
    name: 'Plan.md',
    path,
    kind: 'md',
    downloadUrl: path,
  }))
  openPageBridge({
    nativeAgent: {
      homeProjectFiles: () => ({ success: true, data: files }),
      homeFetchFileText: ({ url }) => ({ success: true, data: `Text of ${url}` }),
    },
  })
  showComponent({
    setup() {
      // Not awaited: the checks below wait for the rows themselves.
      void useNativeAgentShellStore().openBrowser('p1')
      return () => h(FilePane, { liveDeck: null })
    },
  })
  const rows = page.getByRole('listitem').getByRole('button')
  // Opens the second file, since a comparison by name alone would mark the first one as well.
  await rows.nth(1).click()
  await expect.element(page.getByText('Text of b/Plan.md')).toBeVisible()
  expect(rows.elements().map(row => row.ariaCurrent)).toEqual(['false', 'true'])
})

test('a list of files fills the pane, but leaves most of it to an open file', async () => {
  // Twelve rows fit into the 500 pixels of the pane as long as no file is open.
  const files = Array.from({ length: 12 }, (_, index) => {
    const name = `Note ${index}.md`
    return { name, path: name, kind: 'md', downloadUrl: name }
  })
  openPageBridge({
    nativeAgent: {
      homeProjectFiles: () => ({ success: true, data: files }),
      homeFetchFileText: ({ url }) => ({ success: true, data: `Text of ${url}` }),
    },
  })
  showComponent({
    setup() {
      void useNativeAgentShellStore().openBrowser('p1')
      return () => h('div', { style: 'display: flex; height: 500px' }, h(FilePane, { liveDeck: null }))
    },
  })
  const last = page.getByRole('button', { name: 'Note 11.md' })
  await expect.element(last).toBeInViewport({ ratio: 1 })
  const list = page.getByRole('list').element()
  // Equal heights mean that the list does not scroll.
  expect(list.scrollHeight).toBe(list.clientHeight)
  await last.click()
  await expect.element(page.getByText('Text of Note 11.md')).toBeVisible()
  // With a file open, the list shrinks to less than 200 of the 500 pixels, and the chosen row must
  // still be fully visible.
  expect(list.clientHeight).toBeLessThan(200)
  await expect.element(last).toBeInViewport({ ratio: 1 })
})

test('a page whose drawings would freeze the window shows without them', async () => {
  // The first drawing contains a reference to itself. The second hides its references in the
  // address of a picture, where a search of the page's elements alone would miss them.
  const content =
    '<h1>Costs</h1><svg><g id="a"><use href="#a"/></g></svg><img src="data:image/svg+xml,<svg><use/><use/>">'
  showComponent(FileViewer, { file: { name: 'Costs.html', content } })
  const shown = () => document.querySelector<HTMLIFrameElement>('.html-preview')?.contentDocument
  await expect.poll(() => shown()?.querySelector('h1')?.textContent).toBe('Costs')
  // The drawing is removed, while the picture keeps its element and loses only its address.
  expect(shown()?.querySelector('#a')).toBeNull()
  expect(shown()?.querySelector('img')?.getAttribute('src')).toBe('about:invalid')
})

test('a drawing shows in a frame without an origin, which therefore runs in its own process', async () => {
  openProject()
  // Replaces the network of `openProject`, which would refuse the old address, so that the drawing
  // loads at the first attempt.
  vi.stubGlobal('fetch', async () => new Response('<svg xmlns="http://www.w3.org/2000/svg"/>'))
  showComponent(FileViewer, { file: { ...FILE, name: 'Plan.svg', content: '' } })
  await expect.poll(() => document.querySelector('iframe')?.getAttribute('sandbox')).toBe('')
})
