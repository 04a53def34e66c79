/*
 * Opens files by the agent in a dialog over the mail: a web page, a calendar event and a draft.
 * One app is started for the whole file, and each test puts its own file into the shared project
 * and opens it by name. The tests run in order in the same window, so the first two end only when
 * the dialog is gone. They check that the page stays confined to its frame, that the event's
 * dialog cannot be dismissed during saving, and that a draft survives being hidden.
 */
import type { Page } from 'playwright'
import { beforeAll, expect, test } from 'vitest'
import { projectFiles } from '#local-backend/agent/project-files.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { taggedFile } from '#local-backend/sample/tagged-file.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { openAgentFile } from './support/app/open-agent-file.ts'

/**
 * Names the route for the backend, both to hold its answer back and to wait until the request has
 * arrived.
 */
const CREATE_EVENT = 'POST /api/ai-calendar/events'

/** A page whose parts all try to run something, to send something, or to navigate. */
const HOSTILE_PAGE = `<!doctype html><html><head><title>Costs</title>
<meta http-equiv="refresh" content="0;url=/"><base href="https://evil.example/">
<script>parent.hasRun = true</script></head>
<body onload="parent.hasRun = true"><h1>What the bridge costs</h1>
<img name="addEventListener" src="data:," onerror="parent.hasRun = true">
<form action="/" target="_top"><input name="URL"><button id="send">Send</button></form>
<p><a id="own" href="/">Home</a> <a id="top" href="/" target="_top">Top</a> <a id="new" href="/" target="_blank">New</a>
<a id="script" href="javascript:parent.hasRun=true">Run</a> <a id="file" href="file:///etc/passwd">File</a></p>
<svg width="60" height="20"><a id="drawn"><set attributeName="href" to="/"/><text y="15">Drawn</text></a></svg>
<div id="shade" style="height: 20px"><template shadowrootmode="closed"><a href="/" style="display: block">Shaded</a></template></div>
<iframe srcdoc="<a href='/'>Inner</a>"></iframe><iframe src="/"></iframe>
<p><a id="jump" href="#end">To the end</a> <a id="web" href="https://example.com/costs">Sources</a></p>
<p id="end">The end</p></body></html>`

const openFiles = async () => {
  const screen = await startMailScreen()
  const { store } = screen.app.backend
  const { id } = store
    .of(scriptedAgent)
    .projects.create({ type: 'vedovud_agent', name: '', sessionState: {} })
  const page = screen.app.page()
  return {
    ...screen,
    page,
    dialog: page.getByRole('dialog'),
    deliver: (path: string, content: string) => store.of(projectFiles).put(id, { path, content }),
    // The receiver is source text of a function that runs in the page, so it can leave its result
    // in a global variable there.
    open: (name: string, receiver?: string) => openAgentFile(page, id, name, receiver),
  }
}

/**
 * Reaches the dialog's store through the mounted Vue app and opens the file object that it still
 * holds. Delivering and opening the file by name would not show whether the hidden draft was kept.
 */
const showAgain = (page: Page): Promise<unknown> =>
  page.evaluate(`{
    const dialog = document.querySelector('#app').__vue_app__.config.globalProperties.$pinia._s.get('agentFileModal')
    dialog.open(dialog.file)
  }`)

let files: Awaited<ReturnType<typeof openFiles>>

beforeAll(async () => {
  files = await openFiles()
})

test('a page by the agent shows, but runs no scripts and cannot navigate', async () => {
  const { page, dialog, browser, deliver, open } = files
  deliver('Costs.html', HOSTILE_PAGE)
  await open('Costs.html')
  const frame = dialog.locator('iframe').contentFrame()
  await frame.getByRole('heading', { name: 'What the bridge costs' }).waitFor()
  // Noted before the clicks, to show at the end that none of them moved the window itself.
  const addressBefore = page.url()
  // The links are clicked in one unchanged frame. If one of them navigated it, the next element
  // would be missing and its click would fail.
  for (const id of ['send', 'own', 'top', 'new', 'script', 'file', 'drawn', 'shade', 'jump'])
    await frame.locator(`#${id}`).click()
  // A middle click fires auxclick instead of click, and browsers open a new tab for it, so it
  // needs a check of its own.
  await frame.locator('#own').click({ button: 'middle' })
  await frame.locator('#web').click()
  // The web link does leave the app, but to the browser outside, while the frame keeps showing the
  // page.
  expect(await browser.nextPage()).toBe('https://example.com/costs')
  await frame.getByRole('heading', { name: 'What the bridge costs' }).waitFor()
  // Any script of the page would have set hasRun on this window. The address about:srcdoc shows
  // that the frame still has its first document.
  expect(await page.evaluate('[typeof hasRun, frames[0].location.href]')).toEqual([
    'undefined',
    'about:srcdoc',
  ])
  // One page in the context means that no link has opened another window.
  expect([page.url(), page.context().pages().length]).toEqual([addressBefore, 1])
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
})

test('an event that the agent proposes is confirmed in the mail, and stays on screen until it is saved', async () => {
  const { app, page, dialog, gmail, deliver, open } = files
  const { faults, requests } = app.backend
  deliver(
    'Larch samples.qorcal',
    taggedFile('qorcal', {
      action: 'create',
      provider: 'google',
      account: gmail.owner.address,
      summary: 'Larch samples',
      'start-time': '2031-03-04T15:00:00',
      'end-time': '2031-03-04T16:00:00',
      'time-zone-name': 'Europe/Lisbon',
    }),
  )
  await open('Larch samples.qorcal')
  // The test decides when the server answers, which keeps the saving under way for as long as the
  // next steps need.
  const saving = Promise.withResolvers<void>()
  faults.plan(CREATE_EVENT, { heldUntil: saving.promise })
  await dialog.getByRole('textbox', { name: 'Title' }).waitFor()
  await dialog.getByRole('button', { name: 'Create event' }).click()
  // Escape must come after the request has reached the backend; before that, it would close a
  // dialog that is not saving yet.
  await requests.waitFor(CREATE_EVENT)
  await page.keyboard.press('Escape')
  // Clicks near the left edge of the window, beside the dialog, as the second usual way to dismiss
  // it.
  await page.mouse.click(4, 300)
  expect(await dialog.isVisible()).toBe(true)
  saving.resolve()
  await dialog.waitFor({ state: 'detached' })
})

test('a draft is hidden while a question about it goes on in the agent, and comes back unchanged', async () => {
  const { page, dialog, gmail, deliver, open } = files
  const editor = dialog.getByRole('textbox', { name: 'Message', exact: true })
  const panel = dialog.getByRole('region', { name: 'Write with the assistant' })
  const continueInAgent = panel.getByRole('button', { name: 'Continue in the agent' })
  // Types into the draft, opens the panel and enters a question without sending it, so the
  // question is still waiting when the caller goes on.
  const askAssistant = async (typed: string) => {
    await editor.waitFor()
    await editor.focus()
    await page.keyboard.type(typed)
    await dialog.getByRole('button', { name: 'Write', exact: true }).click()
    await panel.getByRole('textbox').fill('Is that polite?')
  }
  const { address: account } = gmail.owner
  deliver('Samples.vedovud', taggedFile('vedovud', { to: 'bo@mail.example', account, html: 'Ready.' }))

  await open('Samples.vedovud')
  await askAssistant('Wait. ')
  // The file was opened without a receiver, so there is nobody to hand the question to and the
  // button is missing. The panel is already filled in here, so the count is not taken too early.
  expect(await continueInAgent.count()).toBe(0)
  await page.keyboard.press('Escape')
  // Escape closes the panel alone; the draft below it stays open.
  await panel.waitFor({ state: 'detached' })
  expect(await editor.isVisible()).toBe(true)

  await open('Samples.vedovud', 'request => (globalThis.handedOver = request)')
  await askAssistant('Better not. ')
  await continueInAgent.click()
  await dialog.waitFor({ state: 'hidden' })
  expect(await page.evaluate('handedOver.question')).toBe('Is that polite?')
  await showAgain(page)
  // The file as delivered says only "Ready.", so these words must come from the editor as the user
  // left it.
  expect(await editor.textContent()).toContain('Better not. ')
})
