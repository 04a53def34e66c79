/*
 * Checks the file dialog in a real browser page: which viewer a file gets, how the focus moves,
 * and what survives while the dialog is hidden. Each test first mounts the dialog beside a focused
 * button, then drives it through its store. The button shows where the focus returns to. Tests
 * that press keys inside a framed page must first wait until that page handles them.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import { snapshotContext } from '#renderer/core/keymap/contexts.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useAgentFileModalStore } from '../agent-file-modal-store.ts'
import type { AgentPaneFile } from '../session/types.ts'
import FileModal from './file-modal.vue'

/**
 * The address holds the picture itself, so no request is needed.
 */
const PICTURE = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'

/** Opens a screen below the dialog, with a focused button. */
const openScreen = async () => {
  // Only tracking gets an answer here.
  openPageBridge({ tracking: { event: () => ({ success: true, data: true }) } })
  showComponent(() => [h('button', 'Below'), h(FileModal)])
  const below = page.getByRole('button', { name: 'Below' })
  await below.click()
  return { below, modal: useAgentFileModalStore() }
}

/**
 * A locator searches anew at each use, so it can be created before any dialog exists.
 */
const dialog = page.getByRole('dialog')
const button = (name: string) => dialog.getByRole('button', { name, exact: true })
const frame = () => document.querySelector('iframe')
const inFrame = (selector: string) => frame()?.contentDocument?.querySelector<HTMLElement>(selector)
/** Waits until the frame handles keys, which it does after the next animation frame. */
const waitForPage = async (selector: string) => {
  await expect.poll(() => inFrame(selector)).toBeTruthy()
  // One frame could end just before the page has set up its keys; the second one is certain to
  // come later.
  for (let frames = 0; frames < 2; frames++) await new Promise(requestAnimationFrame)
}

test('each kind of file has its viewer, and a file without one can be downloaded', async () => {
  const { modal } = await openScreen()
  const downloadUrl = 'https://storage.example/file'
  // The cases cover more than the extension. Capital letters must not matter, and the mark before
  // "# Plan" must not hide the heading. A PDF that comes with text but no address shows that text.
  // The ".ods" file has no type of its own, so it counts as text until its content turns out to be
  // binary. Empty text gives a notice, but an empty page still gets its frame.
  const cases: readonly (readonly [AgentPaneFile, string])[] = [
    [{ name: 'out/Logo.PNG', content: PICTURE }, 'img[alt="Logo.PNG"]'],
    [{ name: 'notes.md', content: '\uFEFF# Plan' }, '.markdown h1'],
    [{ name: 'clip.mp4', downloadUrl }, '[role=alert]'],
    [{ name: 'song.mp3' }, '.empty'],
    [{ name: 'plan.pdf', content: 'text of a PDF' }, 'pre'],
    [{ name: 'PLAN.PDF', downloadUrl }, '[role=alert] .button'],
    [{ name: 'plan.docx', downloadUrl }, '[role=alert] .button'],
    [{ name: 'plan.docx' }, '.empty'],
    [{ name: 'out/data.tsv', content: 'a\tb' }, 'th + th'],
    [{ name: 'data.json', content: '{"a": 1}' }, '.hljs-attr'],
    [{ name: 'empty.txt', content: '' }, '.empty'],
    [{ name: 'budget.ods', content: 'PK\u0003\u0004\0', downloadUrl }, '.empty .button'],
    [{ name: 'page.html', content: '' }, 'iframe'],
  ]
  for (const [file, selector] of cases) {
    modal.open(file)
    // The dialog stays open between the cases, so each check waits until the viewer has changed.
    await expect
      .poll(() => document.querySelector(`.dialog ${selector}`), { message: `${file.name}: ${selector}` })
      .toBeTruthy()
  }
})

test('the focus stays in the dialog even with a page in it, and Escape returns it to its old place', async () => {
  const { below, modal } = await openScreen()
  modal.open({ name: 'out/page.html', content: '<a id="link" href="https://example.com/">Link</a>' })
  await expect.element(dialog).toHaveAccessibleName('page.html')
  await waitForPage('#link')
  expect(document.querySelector('.dialog')?.contains(document.activeElement)).toBe(true)
  // Backwards, the focus goes through "Close" and "Show source" and then wraps round to the frame.
  for (const name of ['Close', 'Show source']) {
    await userEvent.tab({ shift: true })
    await expect.element(button(name)).toHaveFocus()
  }
  await userEvent.tab({ shift: true })
  expect(document.activeElement).toBe(frame())
  // The link is the last stop inside the frame. Tab from there must come back to the first button
  // of the dialog and not leave for the screen below.
  inFrame('#link')?.focus()
  await userEvent.tab()
  await expect.element(button('Show source')).toHaveFocus()

  await button('Show source').click()
  await expect.poll(() => document.querySelector('.dialog pre')?.textContent).toContain('<a id="link"')
  await button('Show page').click()
  // The page has to handle keys again before Escape is pressed inside it.
  await waitForPage('#link')
  inFrame('#link')?.focus()
  await userEvent.keyboard('{Escape}')
  await expect.element(dialog).not.toBeInTheDocument()
  await expect.element(below).toHaveFocus()
  // The keyboard context must end with the dialog, or its shortcuts would stay active on the
  // screen below.
  expect(snapshotContext().has('agent.file.open')).toBe(false)
})

test('while the user works with the agent, the dialog is hidden and keeps its content', async () => {
  const { below, modal } = await openScreen()
  modal.open({ name: 'page.html', content: '<p id="text">Text' })
  await waitForPage('#text')
  // Kept to compare by identity later. A frame that is removed and inserted again gets a new
  // document, so the same object proves that the page was never reloaded.
  const shown = frame()?.contentDocument
  modal.hideForAgentHandoff()
  await expect.element(dialog).not.toBeInTheDocument()
  await expect.element(below).toHaveFocus()
  // While the dialog is hidden, Escape must not close it; the document compared below would be
  // lost.
  await userEvent.keyboard('{Escape}')
  modal.open({ name: 'page.html', content: '<p id="text">Text' })
  await expect.element(button('Close')).toBeVisible()
  expect(frame()?.contentDocument).toBe(shown)
  await userEvent.keyboard('{Escape}')
  await expect.element(below).toHaveFocus()
})
