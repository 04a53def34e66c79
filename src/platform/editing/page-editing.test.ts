/*
 * Tries the editing features in a real browser: the window runtime opens a page with text fields,
 * a draft and an embedded mail, and Playwright joins the same browser to click and type. Menu
 * requests land in one shared list, which a helper empties before it acts and then watches. The
 * tests share the page, so text and undo steps left by one are still there in the next.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright'
import { beforeAll, expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { freePort } from '#tests/support/free-port.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { launchBrowser } from '../browser/launch-browser.ts'
import { openWindowRuntime } from '../window-runtime.ts'
import type { MenuRequest, PlatformWindow } from '../window-types.ts'

const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"><rect width="40" height="30" fill="red"/></svg>`

/** A mail that shadows the members of its document and its form. */
const MAIL = `<img name="getSelection"><form><input name="matches"><input name="closest">
<a href="mailto:anna@example.com"><img id="picture" src="vedovud-attachment://inline/red"></a></form><p>Dear Ben</p>`

/**
 * The mail's quotes are escaped because it sits inside the srcdoc attribute. Its sandbox leaves
 * scripts off but keeps the page's origin: across origins, `frameElement` would be null and a
 * click's place could not be converted to the window's. The paste listener records the type of the
 * first file, or else of the first item.
 */
const PAGE = `<!doctype html><style>* { font: 20px monospace; margin: 0 }</style>
<input id="field" value="hello wrld there"><input id="secret" type="password" value="hello wrld"><input id="address" type="email" value="hello.wrld@example.com">
<div id="letter" contenteditable>My txet is here</div><button id="own">Menu</button><p id="plain">Plain</p>
<iframe sandbox="allow-same-origin" srcdoc="${MAIL.replaceAll('"', '&quot;')}" style="border: 5px solid; height: 200px"></iframe>
<script>
  const pasted = []
  own.oncontextmenu = event => event.preventDefault()
  addEventListener('paste', ({ clipboardData: { files, items } }) => pasted.push(files[0]?.type ?? items[0].type))
  globalThis.add = (...numbers) => numbers.reduce((sum, number) => sum + number)
</script>`

let window: PlatformWindow
let page: Page
const requests: MenuRequest[] = []

beforeAll(async () => {
  const [userDataFolder, uiFolder, port] = [temporaryFolder(), temporaryFolder(), await freePort()]
  writeFileSync(join(uiFolder, 'index.html'), PAGE)
  vi.stubEnv('VEDOVUD_HEADLESS', '1')
  // Set before the browser is launched; Playwright connects to the same port further down.
  vi.stubEnv('VEDOVUD_DEBUG_PORT', String(port))
  afterUse(() => vi.unstubAllEnvs())
  const serveFile = async () => ({
    status: 200,
    headers: { 'Content-Type': 'image/svg+xml' },
    body: Buffer.from(PICTURE),
  })
  const runtime = await openWindowRuntime(
    {
      userDataFolder,
      uiFolder,
      contentSecurityPolicy:
        "default-src 'self' 'unsafe-inline'; img-src blob: vedovud-attachment:; connect-src http://127.0.0.1:*",
      schemes: { 'vedovud-attachment': serveFile },
      calls: { call: () => undefined, send: () => undefined },
      log: console,
    },
    launchBrowser(userDataFolder, { spellCheckerLanguages: ['en-US'] }),
  )
  afterUse(runtime.close)
  await runtime.webSession.setPermissions({ everyPage: ['clipboardWrite'], uiOnly: [] })
  window = await runtime.openWindow({
    page: '/index.html',
    title: 'Mail',
    size: { width: 900, height: 700 },
    pageScript: '() => undefined',
    startValues: () => ({}),
  })
  window.on('menuRequested', request => requests.push(request))
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { noDefaults: true })
  page = await waitFor('the page', () =>
    browser
      .contexts()[0]
      ?.pages()
      .find(shown => shown.url().includes('/index.html')),
  )
})

const nextRequest = async (ask: () => Promise<void>): Promise<MenuRequest> => {
  // Otherwise a request from an earlier step would still be first in the list and be returned at
  // once.
  requests.length = 0
  await ask()
  return waitFor('the request for a menu', () => requests[0])
}
const rightClick = (selector: string, x = 5) =>
  nextRequest(() => page.click(selector, { button: 'right', position: { x, y: 10 } }))

test('a misspelled word is replaced in one step, in a text field and in a draft', async () => {
  // A busy machine can take longer to find suggestions than a menu waits for them.
  const untilSuggested = (word: string, ask: () => Promise<MenuRequest>) =>
    waitFor(`a menu that suggests "${word}"`, async () => {
      // Each try asks for a new menu. The result is false until the word is among the suggestions,
      // so that waitFor goes on.
      const request = await ask()
      return request.suggestions.includes(word) && request
    })
  // At 20px monospace a character is about 12 pixels wide, so x = 90 falls inside `wrld`, which
  // starts at index 6.
  const field = await untilSuggested('world', () => rightClick('#field', 90))
  expect(field).toMatchObject({ isEditable: true, canUndo: false, canCopy: false, link: null })
  await field.replaceWord('world')
  await expect.poll(() => page.inputValue('#field')).toBe('hello world there')
  await window.edit('undo')
  await expect.poll(() => page.inputValue('#field')).toBe('hello wrld there')
  // One undo took back the whole replacement. Had the word been deleted and inserted in separate
  // steps, canUndo would still be true.
  expect(await rightClick('#field', 90)).toMatchObject({ canUndo: false, canRedo: true })

  await page.dblclick('#letter', { position: { x: 50, y: 10 } })
  const letter = await untilSuggested('text', () => nextRequest(() => page.keyboard.press('ContextMenu')))
  expect(letter).toMatchObject({ canCopy: true, hasSelectedText: true })
  expect(letter.suggestions[0]).toBe('text')
  await letter.replaceWord('text')
  await expect.poll(() => page.textContent('#letter')).toBe('My text is here')
  expect((await rightClick('#letter', 50)).suggestions).toEqual([])
  // Both fields hold a misspelled word too, but findWord passes over passwords and mail addresses.
  for (const field of ['#secret', '#address']) expect((await rightClick(field, 90)).suggestions).toEqual([])
})

test('an editor with its own undo gets the menu’s commands in the same way as the shortcuts', async () => {
  // Acts like an editor that handles keys itself, for a single key press because of `once`. Ctrl+Z
  // adds `true,false,z,` to the title; the empty last item gives the final comma.
  await page.evaluate(`addEventListener('keydown', event => {
    event.preventDefault()
    document.title += [event.ctrlKey, event.shiftKey, event.key, '']
  }, { once: true })`)
  await page.fill('#field', 'hello')
  await window.edit('undo')
  await expect.poll(() => page.title()).toContain('true,false,z,')
  expect(await page.inputValue('#field')).toBe('hello')
  // The listener went with its one key press, so this undo is left to the browser.
  await window.edit('undo')
  await expect.poll(() => page.inputValue('#field')).not.toBe('hello')
})

test('a menu is requested in a mail, at its place in the window, but not where the page has its own', async () => {
  const mail = page.frameLocator('iframe')
  const picture = mail.locator('#picture')
  // The box counts from the viewport of the main frame, so the expected place includes the
  // iframe's offset and its 5 pixel border, which findPlace has to add.
  const box = await picture.boundingBox()
  const clicked = await nextRequest(() => picture.click({ button: 'right', position: { x: 6, y: 7 } }))
  expect(clicked).toMatchObject({
    place: { x: Math.floor((box?.x ?? 0) + 6), y: (box?.y ?? 0) + 7 },
    isEditable: false,
    link: 'mailto:anna@example.com',
    pictureAddress: 'vedovud-attachment://inline/red',
  })
  await mail.locator('p').dblclick({ position: { x: 5, y: 10 } })
  const selection = await nextRequest(() => page.keyboard.press('ContextMenu'))
  expect(selection).toMatchObject({ hasSelectedText: true, canCopy: true, pictureAddress: null })

  const { place } = await rightClick('#plain')
  // If the click on the button were reported, it would come first in the list, and its place would
  // differ from that of the paragraph.
  const next = await nextRequest(async () => {
    await page.click('#own', { button: 'right' })
    await page.click('#plain', { button: 'right', position: { x: 5, y: 10 } })
  })
  expect(next.place).toEqual(place)
})

test('texts and pictures can be copied and pasted', async () => {
  // Each poll pastes anew and takes the latest recorded type, which is undefined while no paste
  // has arrived.
  const paste = async () => {
    await page.focus('#letter')
    await window.edit('paste')
    return page.evaluate('pasted.pop()')
  }
  await window.writeClipboard({ text: 'Hello' })
  await page.focus('#field')
  // Lets the paste replace whatever the earlier tests left in the field, instead of adding to it.
  await window.edit('selectAll')
  await window.edit('paste')
  await expect.poll(() => page.inputValue('#field')).toBe('Hello')
  const picture = page.frameLocator('iframe').locator('#picture')
  const { readPicture } = await nextRequest(() => picture.click({ button: 'right' }))
  await window.writeClipboard(await readPicture())
  await expect.poll(paste).toBe('image/png')
  await expect(window.writeClipboard({ picture: Buffer.from('no picture') })).rejects.toThrow()
})

test('a function of the page can be called with values, and a missing one returns nothing', async () => {
  expect(await window.callGlobal('add', 1, 2)).toBe(3)
  expect(await window.callGlobal('missing')).toBeUndefined()
  // Without values, `reduce` has nothing to start from and throws. The page's error message has to
  // reach the caller.
  await expect(window.callGlobal('add')).rejects.toThrow('Reduce')
})
