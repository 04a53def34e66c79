/*
 * Checks both ways of asking a question: as a box drawn in a real headless browser page, and
 * through a desktop program when there is no page. The tests that need a page share one, opened
 * once before them, and drive it with protocol key events and evaluated expressions. The desktop
 * programs are small shell scripts in a temporary folder that stands in for the whole `PATH`.
 */
import { chmodSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { startBrowser } from '../browser/start-browser.ts'
import { createMessageBox } from './message-box.ts'
import type { MessageBoxOptions } from './message-box-types.ts'
import { openPages, type Page } from './pages.ts'

const QUESTION: MessageBoxOptions = {
  kind: 'question',
  title: 'Sign in as <b>Mara</b>?',
  detail: 'Nobody asked for this.',
  buttons: ['Sign in', 'Later', 'Never'],
  defaultButton: 1,
  checkBox: 'Do not ask again',
}

let page: Page

beforeAll(async () => {
  process.env.VEDOVUD_HEADLESS = '1'
  const browser = await startBrowser(temporaryFolder())
  afterUse(browser.close)
  page = await (await openPages(browser)).open()
  await page.session.send('Page.enable')
  await page.session.send('Runtime.runIfWaitingForDebugger')
})

const press = async (key: string, text?: string): Promise<void> => {
  // The key codes cover only the keys listed here; another key gets undefined.
  const code = { Enter: 13, Escape: 27, Tab: 9, ' ': 32 }[key]
  const event = { key, code: key === ' ' ? 'Space' : key, windowsVirtualKeyCode: code }
  await page.session.send('Input.dispatchKeyEvent', { type: 'keyDown', ...event, ...(text && { text }) })
  await page.session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event })
}

const read = async (expression: string): Promise<unknown> =>
  (await page.session.send('Runtime.evaluate', { expression, returnByValue: true })).result.value

/**
 * Without a shadow root the first comparison is `undefined !== null`, which is true, so it is the
 * count of one `div` that rejects a page with no box yet.
 */
const boxIsThere = () =>
  waitFor('the box', () =>
    read(`document.documentElement.lastElementChild.shadowRoot?.activeElement !== null
    && document.querySelectorAll('html > div').length === 1`),
  )

test('asks over the page, again after the page was replaced, and has the keys and the focus like a dialog', async () => {
  const ask = createMessageBox(() => page)
  const first = ask(QUESTION)
  await boxIsThere()
  // Navigating discards the document and the box in it while `first` is still pending, so the
  // question has to be drawn anew.
  await page.session.send('Page.navigate', { url: 'data:text/html,<title>Next</title>' })
  await waitFor('the next page', async () => (await read('document.title')) === 'Next')
  await boxIsThere()
  expect(await read(`document.querySelector('html > div').shadowRoot.querySelector('h2').textContent`)).toBe(
    QUESTION.title,
  )
  // The text `\r` makes the key press act on the focused button, which is number 1 by
  // `defaultButton`.
  await press('Enter', '\r')
  expect(await first).toEqual({ button: 1, checked: false })

  // Gives the page a focused field, to see below that the focus returns to it.
  await read(`document.body.appendChild(document.createElement('input')).focus()`)
  const second = ask(QUESTION)
  await boxIsThere()
  await read(`document.querySelector('html > div').shadowRoot.querySelector('input').click()`)
  await press('Escape')
  // `QUESTION` names no cancel button, so Escape stands for the last of three, number 2.
  expect(await second).toEqual({ button: 2, checked: true })
  expect(await read(`document.querySelectorAll('html > div').length`)).toBe(0)
  expect(await read('document.activeElement.localName')).toBe('input')
})

test('without a window a program of the desktop asks, and without such a program the answer is no', async () => {
  const folder = temporaryFolder()
  vi.stubEnv('PATH', folder)
  const ask = createMessageBox(() => undefined)
  // The folder is still empty, so neither program can be started and the cancel answer is
  // returned.
  expect(await ask(QUESTION)).toEqual({ button: 2, checked: false })

  const install = (name: string, script: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`)
    chmodSync(join(folder, name), 0o700)
  }
  install('kdialog', 'exit 0')
  expect(await ask(QUESTION)).toEqual({ button: 0, checked: false })
  // The first label is the OK button and the last the cancel button, which leaves `Later` as the
  // extra one. The script prints it with exit code 1, and its place in the list gives 1. Without
  // that argument it would exit with 0 and the answer would be 0.
  install('zenity', `case "$*" in *"--extra-button=Later"*) echo Later; exit 1;; esac`)
  expect(await ask(QUESTION)).toEqual({ button: 1, checked: false })
  vi.unstubAllEnvs()
})
