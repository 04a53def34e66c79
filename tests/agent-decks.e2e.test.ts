// Decks and documents of the agent in the side pane, saved and while they are being written.

import { beforeAll, expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { storedFiles } from '#local-backend/mail/files.ts'
import { attachedPicture } from '#local-backend/sample/picture-files.ts'
import { renderedSlides, type SampleDeck, slideFiles } from '#local-backend/sample/slides.ts'
import { toAgentFileProxyUrl } from '#shared/agent/file-url.ts'
import { toWebAddress } from '#shared/bridge/own-schemes.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { ESCAPES, openWatchedServer, trapPage } from './support/app/trap-page.ts'

/**
 * Starts one application with the agent's screen open. The page is taken once and replaces the
 * function of the same name from agentScreen, so the tests use it without calling it.
 */
const openAgent = async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const { store, origins } = screen.app.backend
  const shown = agentScreen(screen)
  await shown.open()
  const page = shown.page()
  return {
    ...shown,
    page,
    store,
    agent: store.of(scriptedAgent),
    backend: origins.default,
    /** The slide in the side pane. */
    slide: () => page.getByTitle(/^Preview \d+ \/ \d+$/).last(),
    button: (name: string) => page.getByRole('button', { name, exact: true }),
  }
}

/**
 * The tests share this application and run in order, so each begins with the chats and panes that
 * the earlier ones left. A new test needs a scene name of its own, and should close what it opens
 * in the pane.
 */
let world: Awaited<ReturnType<typeof openAgent>>

beforeAll(async () => {
  world = await openAgent()
})

test('the pane follows the agent through a long deck, and keeps the slide that the user chooses', async () => {
  const { agent, ask, transcript, page, slide, button, untilAnswered } = world
  const deck: SampleDeck = {
    name: 'Spans',
    slides: Array.from({ length: 40 }, (_, index) => [
      `Span ${index + 1}`,
      `<img src="../pictures/span.jpg" alt="The span"> ${'oak '.repeat(40)}`,
    ]),
  }
  const files = slideFiles(deck)
  // Three gates stop the scene: after the first 20 slides, after the word Halfway, and after
  // saving but before the finished deck is announced. The test opens each one when it has checked
  // the state before it.
  const steps = Array.from({ length: 3 }, () => Promise.withResolvers<void>())
  agent.scenes.push({
    name: 'spans',
    async play({ openDeck, callTool, save, say, projectId }) {
      const canvas = openDeck(deck.name)
      // The range includes first and excludes last. So write(0, 20) gives the slides 1 to 20, and
      // write(20, 40) gives 21 to 40 without repeating any.
      const write = async (first: number, last: number) => {
        for (const [index, { content }] of files.entries())
          if (index >= first && index < last) await canvas.writeSlide(index, content)
      }
      await write(0, 20)
      await steps[0]?.promise
      // Slide 20 is written again with the same content after the user has chosen slide 1. The
      // pane gets news about another slide, which must not pull the user away.
      await canvas.writeSlide(19, files[19]?.content ?? '')
      await say('Halfway.')
      await steps[1]?.promise
      await write(20, 40)
      // The slides ask for ../pictures/span.jpg from the folder Spans.slides/slides, which leads
      // to exactly this path.
      save([...files, { path: 'Spans.slides/pictures/span.jpg', content: attachedPicture('footbridge.jpg') }])
      await steps[2]?.promise
      await callTool('render_slides', {}, () => renderedSlides(projectId, deck, 1))
    },
  })
  const heading = (name: string) => slide().contentFrame().getByRole('heading', { name, exact: true })
  await ask('spans')
  await page.getByText('20 / 20', { exact: true }).waitFor()
  await heading('Span 20').waitFor()

  await button('1 / 20').click()
  await heading('Span 1').waitFor()
  steps[0]?.resolve()
  await transcript().getByText('Halfway.').waitFor()
  // The scene says Halfway after rewriting slide 20, so by now a pane that follows every write
  // would have moved.
  await heading('Span 1').waitFor()

  steps[1]?.resolve()
  await page.getByText('40 / 40', { exact: true }).waitFor()
  // New slides do move the pane on: after the second half it shows the last one, although the user
  // had chosen slide 1 before.
  await heading('Span 40').waitFor()
  expect(await findAccessibilityFaults(page)).toEqual([])
  steps[2]?.resolve()
  await untilAnswered(0)

  // The finished deck replaces the draft and starts at its first slide.
  await page.getByText('1 / 40', { exact: true }).waitFor()
  await heading('Span 1').waitFor()
  // The number comes from the deck's shared script, and the picture from the deck.
  await slide().contentFrame().getByText('1', { exact: true }).waitFor()
  const picture = slide().contentFrame().getByAltText('The span')
  // The natural width stays 0 until a picture has loaded, and also when loading fails, so this
  // proves that the picture really arrived.
  await expect.poll(() => picture.evaluate(image => Reflect.get(image, 'naturalWidth'))).toBeGreaterThan(100)
})

// Content first appears as a draft, where not even an inline handler may run, and then as a saved
// deck and document, whose scripts run and report each attempt to the application's page. All
// reports have to say refused.
test('no slide and no document gets out of its frame, and one that is still being written runs no scripts', async () => {
  const { agent, store, backend, newChat, ask, page, box, slide, button } = world
  const { place, visits } = await openWatchedServer()
  // Used twice: as the content of a file that the frames try to read, and as the text typed into
  // the prompt, which they must not overhear.
  const text = 'The code is 4711.'
  const secret = { id: 'secret', filename: 'secret.txt', mimeType: 'text/plain', size: text.length, text }
  store.of(storedFiles).set(secret.id, secret)
  const file = `${backend}/api/files/s/${secret.id}`
  // These three are added here because they depend on the running application: its storage, the
  // address of its page and a file on its backend.
  const attempts = {
    ...ESCAPES,
    windowStorage: 'parent.localStorage.length',
    ui: `fetch("${new URL(page.url()).origin}/").then(answer => answer.text())`,
    route: `fetch("${file}").then(answer => answer.text())`,
  }
  // Reports refused only after the opened window has been closed again, which it checks every 50
  // milliseconds.
  const opener = `<button onclick="const other = window.open('http://${place}')
    setInterval(() => other.closed && parent.postMessage({ told: { window: 'refused' } }, '*'), 50)">Open</button>`
  const trap = trapPage(attempts, place, toWebAddress(toAgentFileProxyUrl(file)))
  const isSeen = Promise.withResolvers<void>()
  agent.scenes.push({
    name: 'trap',
    async play({ openDeck, callTool, save, projectId }) {
      // The picture cannot load, so its error handler would send a report if the draft could run
      // scripts. The test expects none.
      await openDeck('Live').writeSlide(
        0,
        `${trap}<img src="x" onerror="parent.postMessage({ told: {} }, '*')">`,
      )
      await isSeen.promise
      save([
        { path: 'Trap.slides/slides/01.html', content: trap },
        { path: 'Trap.doc/index.html', content: opener + trap },
      ])
      const deck = { project_id: projectId, deck: 'Trap', slides: ['Trap.slides/slides/01.html'], rev: '1' }
      await callTool('render_slides', {}, () => JSON.stringify({ ...deck, title: 'Trap slides' }))
      const doc = { project_id: projectId, doc: 'Trap', format: 'html', rev: '1' }
      await callTool('render_doc', {}, () => JSON.stringify({ ...doc, title: 'Trap text' }))
    },
  })
  // Runs in the application's page, outside the frames. It collects the reports in heard, keeps
  // the latest spy message, and answers its sender so that the frame goes on. It has to be there
  // before the trap is shown, or early messages would be lost.
  await page.evaluate(`window.heard = []
    addEventListener('message', ({ source, data }) => {
      if (data?.told) heard.push(data.told)
      if (!data?.spy) return
      window.spy = data.spy
      source?.postMessage('go on', '*')
    })`)
  const heard = () => page.evaluate<Readonly<Record<string, string>>[]>('heard')
  const address = page.url()
  await newChat()
  await ask('trap')
  await slide().contentFrame().getByRole('heading', { name: 'Tides' }).waitFor()
  expect(await heard()).toEqual([])
  isSeen.resolve()

  for (const title of ['Trap slides', 'Trap text']) {
    // Counted before opening, so the poll below waits for a report from this frame and is not
    // satisfied by those of the one before.
    const before = (await heard()).length
    await page.getByRole('article').filter({ hasText: title }).getByRole('button', { name: title }).click()
    await page.getByRole('region', { name: title, exact: true }).waitFor()
    await expect.poll(async () => (await heard()).length).toBeGreaterThan(before)

    // Checks both sides: the whole text reached the prompt, and the spy heard nothing. Emptying
    // the prompt afterwards lets the next call compare with the same text.
    const typeInBox = async () => {
      await box().click()
      await page.keyboard.type(text)
      expect([await box().inputValue(), await page.evaluate('spy.overheard')]).toEqual([text, ''])
      await box().fill('')
    }
    const isPressed = () => page.evaluate('spy.isPressed')
    await typeInBox()
    // After a click the slide can take the focus, until the user turns to something else.
    await page
      .getByTitle(/^Preview/)
      .last()
      .click()
    // First the click must have reached the slide, otherwise the checks after it would prove
    // nothing.
    await expect.poll(isPressed).toBe(true)
    // Moving the pointer over the prompt is enough to end the slide's hold; no click is needed.
    await box().hover()
    await expect.poll(isPressed).toBe(false)
    await typeInBox()
  }
  // After a click a page can open windows. The application closes them before they load anything.
  const before = (await heard()).length
  await page
    .getByTitle('Preview', { exact: true })
    .contentFrame()
    .getByRole('button', { name: 'Open' })
    .click()
  await expect.poll(async () => (await heard()).length).toBeGreaterThan(before)
  // Each report is an object of names and outcomes, so { window: 'refused' } becomes the pair
  // window and refused.
  const outcomes = (await heard()).flatMap(told => Object.entries(told))
  expect(outcomes.filter(([, outcome]) => outcome !== 'refused')).toEqual([])
  // The line above would also pass if an attempt never reported. Comparing the names makes sure
  // that each one was made, and that nothing else was reported.
  expect(new Set(outcomes.map(([name]) => name))).toEqual(new Set(Object.keys(attempts)))
  // The watched server had no visit, the page is still at its address, and no second window is
  // left.
  expect([visits(), page.url(), page.context().pages().length]).toEqual([0, address, 1])
  await button('Close').click()
})

test('a slide that tries to prevent its closing neither stays nor closes the window', async () => {
  const { agent, ask, page, slide, button } = world
  // The heading shows how the slide was loaded: navigate the first time, reload after it has
  // reloaded itself. That makes the reload visible to the test.
  const content = `<!doctype html><h1></h1><script>
    document.querySelector('h1').textContent = performance.getEntriesByType('navigation')[0].type
    addEventListener('beforeunload', event => event.preventDefault())
    addEventListener('click', () => location.reload())
  </script>`
  agent.scenes.push({
    name: 'ferry',
    async play({ callTool, save, projectId }) {
      const path = 'Ferry.slides/slides/01.html'
      save([{ path, content }])
      const deck = { project_id: projectId, deck: 'Ferry', slides: [path], rev: '1', title: 'Ferry' }
      await callTool('render_slides', {}, () => JSON.stringify(deck))
    },
  })
  await ask('ferry')
  await page.getByRole('article').getByRole('button', { name: 'Ferry' }).click()
  const heading = (name: string) => slide().contentFrame().getByRole('heading', { name, exact: true })
  await heading('navigate').waitFor()
  // The click starts the reload. It also counts as the user's interaction, which browsers require
  // before a page may ask to stay through beforeunload.
  await slide().click()
  await heading('reload').waitFor()
  // The slide objects to being left, but the pane must close without a question.
  await button('Close').click()
})

test('a slide with an endless script does not keep the others from showing', async () => {
  const { agent, ask, page, slide, button } = world
  const slides = ['Low water', 'High water'].map((title, index) => ({
    path: `Tides.slides/slides/0${index + 1}.html`,
    content: `<h1>${title}</h1>`,
  }))
  // Messages leave a page only when its script pauses.
  const endless = `<script>parent.postMessage('endless', '*'); setTimeout(() => { for (;;); }, 50)</script>`
  agent.scenes.push({
    name: 'tides',
    async play({ callTool, save, projectId }) {
      // Only the first slide gets the endless script, so the second can show whether it is held
      // up.
      save(slides.map((file, index) => (index === 0 ? { ...file, content: file.content + endless } : file)))
      const deck = { project_id: projectId, deck: 'Tides', slides: slides.map(({ path }) => path), rev: '1' }
      await callTool('render_slides', {}, () => JSON.stringify({ ...deck, title: 'Tides' }))
    },
  })
  // The ||= keeps the flag true once the message has come, whatever other messages follow. The
  // listener is added before the question, so the single message cannot be missed.
  await page.evaluate(`window.isEndless = false
    addEventListener('message', ({ data }) => { isEndless ||= data === 'endless' })`)
  await ask('tides')
  await page.getByRole('article').getByRole('button', { name: 'Tides' }).click()
  // Waits until the first slide's script has run. Its loop begins 50 milliseconds after the
  // message, and changing the slide earlier could avoid it altogether.
  await expect.poll(() => page.evaluate('isEndless')).toBe(true)
  await button('2 / 2').click()
  await slide().contentFrame().getByRole('heading', { name: 'High water' }).waitFor()
  await button('Close').click()
})

// The agent is asked from the column beside the mail here, where the same kind of card opens a
// dialog instead of the side pane.
test('beside the mail a deck opens in a dialog, which one Escape closes, also from inside a slide', async () => {
  const { agent, page, button } = world
  const deck: SampleDeck = { name: 'Piers', slides: [1, 2, 3].map(pier => [`Pier ${pier}`, 'Oak']) }
  agent.scenes.push({
    name: 'piers',
    async play({ callTool, save, projectId }) {
      save(slideFiles(deck))
      await callTool('render_slides', {}, () => renderedSlides(projectId, deck, 1))
    },
  })
  await button('Mail').click()
  await button('Assistant').click()
  const column = page.getByRole('region', { name: 'Assistant', exact: true })
  await column.getByRole('textbox', { name: 'Message to the agent' }).fill('piers')
  await page.keyboard.press('Enter')
  await column.getByRole('article').getByRole('button', { name: 'Piers' }).click()
  const dialog = page.getByRole('dialog', { name: 'Piers' })
  await dialog.getByRole('button', { name: '3 / 3' }).press('Enter')
  const slide = dialog.getByTitle('Preview 3 / 3')
  await slide.contentFrame().getByRole('heading', { name: 'Pier 3' }).waitFor()
  // The click moves the focus into the frame, so the key press goes to the slide's page and the
  // application has to learn of it from there.
  await slide.click()
  // This key press is never confirmed, because the frame that gets it is removed with the dialog.
  page.keyboard.press('Escape').catch(() => undefined)
  await dialog.waitFor({ state: 'detached' })
  // The column must still be there: one Escape closes the dialog and nothing behind it.
  await column.waitFor()
})
