// Measures the page's work for a key press in the composer above a quote of 500 KB, compared with a bare
// editable element with the same HTML.

import { closeAll } from '#tests/support/after-use.ts'
import { buildComposerHost, openComposerWindow } from '#tests/support/app/composer-window.ts'
import { createMailScreen } from '#tests/support/app/mail-screen.ts'
import { compare } from './compare.ts'
import { openTaskClock } from './page-work.ts'

const PRESSES = 40
const QUOTE_BYTES = 500_000
const ROW = `<tr><td style="color:#333;background:#fff;font-size:11pt"><p>The meeting moves to Thursday, see
  <a href="https://x.example/notes">the notes</a>.</p></td></tr>`
const BODY = `<div>Hello</div><blockquote><table>${ROW.repeat(Math.ceil(QUOTE_BYTES / ROW.length))}</table></blockquote>`

/** Runs in the page. Adds the bare element, which is shown in place of the composer. */
const ADD_BARE_ELEMENT = `{
  const editor = document.querySelector('.composer .editor')
  const pane = document.body.appendChild(document.createElement('div'))
  pane.id = 'bare'
  pane.style.cssText = 'position: fixed; inset: 48px 16px 16px; overflow: auto; background: white; z-index: 2'
  pane.append(document.createElement('div'))
  pane.firstChild.contentEditable = true
  pane.firstChild.innerHTML = editor.innerHTML
}`

/** Runs in the page. Shows one of the two editors, with the caret at the end of its first line. */
const showOnly = (shown: string, hidden: string) => `new Promise(resolve => {
  document.querySelector('${hidden}').style.display = 'none'
  const pane = document.querySelector('${shown}')
  pane.style.display = ''
  const editor = pane.querySelector('[contenteditable]')
  editor.focus()
  getSelection().collapse(editor.firstChild, editor.firstChild.childNodes.length)
  setTimeout(resolve, 500)
})`

const NEXT_FRAME = 'new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)))'

try {
  const [hostFolder, screen] = await Promise.all([
    buildComposerHost(),
    createMailScreen({ messagesPerMailbox: 5 }),
  ])
  await screen.signIn()
  const page = screen.app.page()
  const composer = await openComposerWindow(page, hostFolder)
  await composer.open({ mode: 'new', prefillBody: BODY })
  await page.evaluate(ADD_BARE_ELEMENT)
  const readTaskMs = await openTaskClock(page)
  const pressKeys = (shown: string, hidden: string) => async (): Promise<number> => {
    await page.evaluate(showOnly(shown, hidden))
    const start = await readTaskMs()
    for (let press = 0; press < PRESSES; press++) {
      await page.keyboard.press('x')
      await page.evaluate(NEXT_FRAME)
    }
    return ((await readTaskMs()) - start) / PRESSES
  }
  const [inComposer, inBareElement] = [pressKeys('.composer', '#bare'), pressKeys('#bare', '.composer')]
  await compare('A key press above a quote of 500 KB', inComposer, 'a bare editable element', inBareElement)
} finally {
  await closeAll()
}
