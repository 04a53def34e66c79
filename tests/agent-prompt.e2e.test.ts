// Prompts to the agent, from the first key until the agent gets them.

import { beforeAll, expect, test } from 'vitest'
import { type AskPayload, textOf } from '#local-backend/agent/client-frames.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { writeBeepingBrowser } from './support/app/beeping-browser.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

/**
 * Opens the window that the five tests below share. Each of them calls begin first, which starts a
 * new chat and drops the prompts recorded so far.
 */
const openWindow = async () => {
  const screen = await createMailScreen(
    { messagesPerMailbox: 1 },
    { VEDOVUD_BROWSER: writeBeepingBrowser() },
    { dogfoodPrefs: { 'vedovud-agent-model-selector-enabled': true } },
  )
  await screen.signIn()
  const { backend } = screen.app
  const agent = backend.store.of(scriptedAgent)
  const { open, ...shown } = agentScreen(screen)
  await open()
  // This turn is over before the recording starts, so its prompt never appears among those that
  // the tests take.
  await shown.ask('goodbye')
  await shown.untilAnswered()
  const asked: AskPayload[] = []
  agent.conduct.onFrame = ({ type, payload }) => {
    if (type === 'qev.ask') asked.push(payload)
  }
  return {
    ...shown,
    backend,
    agent,
    page: shown.page(),
    button: (name: string) => shown.composer().getByRole('button', { name, exact: true }),
    async begin(): Promise<void> {
      await shown.newChat()
      // Emptied in place, because the handler above goes on adding to this same array.
      asked.length = 0
    },
    /** Returns the prompts that have reached the agent since the last call. Waits for the first. */
    async takeAsked(): Promise<readonly AskPayload[]> {
      await waitFor('the prompt', () => asked.length > 0)
      // Takes the prompts out, so the next call waits for a new one. Tests that compare the whole
      // list would also notice a prompt sent twice.
      return asked.splice(0)
    },
  }
}

/**
 * Parts that are not files give an empty list and vanish in the flattening; the order of the files
 * stays.
 */
const filesOf = ({ parts }: AskPayload) =>
  parts.flatMap(part => (part.type === 'private_file' ? [part.private_file.name] : []))

let world: Awaited<ReturnType<typeof openWindow>>

beforeAll(async () => {
  world = await openWindow()
})

test('Enter sends, but not while an input method composes a word; Shift+Enter does not scroll a long text', async () => {
  const { page, box, begin, takeAsked } = world
  await begin()
  const lines = Array.from({ length: 300 }, (_, line) => `Line ${line}`)
  await box().fill(lines.join('\n'))
  const caret = lines.slice(0, 150).join('\n').length
  await page.evaluate(`{
    const box = document.activeElement
    box.setSelectionRange(${caret}, ${caret})
    box.scrollTop = box.scrollHeight / 2 - 100
  }`)
  const readPlace = () =>
    page.evaluate<Readonly<Record<string, number>>>(`(
      ({ selectionStart, scrollTop, clientHeight }) => ({ selectionStart, scrollTop, clientHeight })
    )(document.activeElement)`)
  const before = await readPlace()
  // The box is 220 pixels high and so shows only a small part of the 300 lines; a wrong scroll
  // position would be visible.
  expect(before).toMatchObject({ selectionStart: caret, clientHeight: 220 })
  await page.keyboard.press('Shift+Enter')
  await page.keyboard.press('Control+Enter')
  // Both key combinations insert one line break each, so the caret moves by two, and the scroll
  // position must stay exactly as it was.
  expect(await readPlace()).toEqual({ ...before, selectionStart: caret + 2 })

  // Composing with an input method needs the browser's own protocol, since ordinary key presses do
  // not start a composition.
  const browser = await page.context().newCDPSession(page)
  await box().fill('')
  await browser.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 })
  // The code 229 marks a key that the input method handles itself. This Enter belongs to the
  // composition and must send nothing.
  await browser.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'Enter', windowsVirtualKeyCode: 229 })
  await browser.send('Input.insertText', { text: '你' })
  expect(await box().inputValue()).toBe('你')
  await page.keyboard.press('Enter')
  // One prompt in the list: had the first Enter sent something, there would be a second.
  expect((await takeAsked()).map(({ parts }) => textOf(parts))).toEqual(['你'])
})

test('of twelve files ten are accepted, and those are sent that have uploaded and were not removed', async () => {
  const { backend, page, box, composer, transcript, begin, takeAsked } = world
  await begin()
  const held = Promise.withResolvers<void>()
  const UPLOAD = 'GET /api/files/get_upload_url'
  // Each plan catches one request: one upload is refused, one is held, and the other eight go
  // through.
  backend.faults.plan(UPLOAD, { answer: { status: 400, body: '{}' } })
  backend.faults.plan(UPLOAD, { heldUntil: held.promise })
  const names = Array.from({ length: 12 }, (_, index) => `${index + 1}.txt`)
  await box().focus()
  // The files are made in the page and dropped on the focused box. The event bubbles, so a
  // listener on a surrounding element gets it as well.
  await page.evaluate(`{
    const dataTransfer = new DataTransfer()
    for (const name of ${JSON.stringify(names)}) dataTransfer.items.add(new File([name], name, { type: 'text/plain' }))
    document.activeElement.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
  }`)
  const chips = composer().getByRole('listitem')
  expect(await chips.count()).toBe(10)
  const failed = chips.filter({ hasText: 'Could not be uploaded' })
  const uploading = chips.filter({ hasText: 'Uploading' })
  await expect.poll(() => uploading.count()).toBe(1)
  const nameOf = async (chip: typeof failed) => /\d+\.txt/.exec(await chip.innerText())?.[0]
  // Which files meet the two plans depends on the order of the requests, so their names are read
  // from the page, and before one of them is removed.
  const lost = [await nameOf(failed), await nameOf(uploading)]
  // Removed while its upload is still held. When the request is released afterwards, the file must
  // not come back into the prompt.
  await uploading.getByRole('button').click()
  held.resolve()
  await page.keyboard.type('echo')
  await page.keyboard.press('Enter')
  // If "1.txt" and "2.txt" were lost, "3.txt" to "10.txt" would be sent, in that order. The last
  // two of the twelve were never accepted.
  const sent = names.slice(0, 10).filter(name => !lost.includes(name))
  expect((await takeAsked()).map(filesOf)).toEqual([sent])
  await transcript()
    .getByRole('link', { name: sent.at(-1), exact: true })
    .waitFor()
  expect(await transcript().getByText('which I cannot read').count()).toBe(0)
})

test('words that are still being spoken when the prompt is sent are in it, and the microphone is off', async () => {
  const { page, box, button, composer, begin, takeAsked } = world
  await begin()
  // Wraps the request for the microphone to collect the streams that the application opens. The
  // original is bound, because it has to be called on its own object.
  await page.evaluate(`{
    globalThis.streams = []
    const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    navigator.mediaDevices.getUserMedia = async constraints => {
      const stream = await ask(constraints)
      streams.push(stream)
      return stream
    }
  }`)
  await box().fill('hello,')
  await button('Dictate').click()
  await composer().getByText('Scripted sample').waitFor()
  // Dictation is still on here; nothing has stopped it before the prompt is sent.
  await box().press('Enter')
  expect((await takeAsked()).map(({ parts }) => textOf(parts))).toEqual([
    expect.stringMatching(/^hello, Scripted sample/),
  ])
  expect(await button('Dictate').getAttribute('aria-pressed')).toBe('false')
  // The button could be off while the device is still in use, so the streams themselves are asked.
  await waitFor('the microphone to be free', () => page.evaluate('streams.every(stream => !stream.active)'))
})

test('of three prompts for a running turn, one is taken back and sent again, one is removed, and one arrives', async () => {
  const { agent, page, box, transcript, begin, ask } = world
  await begin()
  await ask('slow')
  await transcript().getByText('Add something while I write').waitFor()
  // Set before the prompts are written, so that all three stay in the waiting list instead of
  // joining the running turn.
  agent.conduct.refusesInjections = true
  for (const text of ['Name the date', 'Be brief', 'Sign it']) {
    // The box is not focused again, so this also relies on the focus staying there after each
    // Enter.
    await page.keyboard.type(text)
    await page.keyboard.press('Enter')
  }
  const waiting = page.getByRole('region', { name: /waiting$/ }).getByRole('listitem')
  await expect.poll(() => waiting.count()).toBe(3)
  expect(await waiting.allInnerTexts()).toEqual(
    [/Name the date/, /Be brief/, /Sign it/].map(text => expect.stringMatching(text)),
  )
  // Entries are found by their text, because their positions change when one goes.
  await waiting.filter({ hasText: 'Be brief' }).getByRole('button', { name: 'Remove' }).click()
  await waiting.filter({ hasText: 'Name the date' }).getByRole('button', { name: 'Edit' }).click()
  await expect.poll(() => waiting.count()).toBe(1)
  // By now only "Sign it" is waiting, so it is the only one that can join the turn when the agent
  // accepts prompts again.
  agent.conduct.refusesInjections = false
  await expect.poll(() => box().inputValue()).toBe('Name the date')
  // Typing goes on at the end of the text that came back, which makes "Name the date and the
  // place".
  await page.keyboard.type(' and the place')
  await page.keyboard.press('Enter')
  await transcript().getByText('You added: Sign it').waitFor()
  await transcript().getByText('Name the date and the place', { exact: true }).waitFor()
  await expect.poll(() => waiting.count()).toBe(0)
  // Checked after the waiting list is empty, when the removed prompt can no longer be on its way.
  expect(await transcript().getByText('Be brief').count()).toBe(0)
})

test('a skill, a file and a model are chosen, and the prompt is sent, with the keyboard alone', async () => {
  const { page, box, button, transcript, begin, takeAsked } = world
  const { keyboard } = page
  await begin()
  await box().focus()
  await keyboard.type('/update')
  await page.getByRole('option', { name: 'Update for a client' }).waitFor()
  expect(await findAccessibilityFaults(page)).toEqual([])
  // With the list of skills open, Enter picks the skill; it does not send the prompt.
  await keyboard.press('Enter')
  await button('Remove Update for a client').waitFor()
  await keyboard.type('For the bridge')

  for (const name of ['wrong.txt', 'plan.txt']) {
    // The wait for the file dialog starts before the keys that open it, or the event could be
    // missed. It is awaited only after the last key.
    const chooser = page.waitForEvent('filechooser')
    await keyboard.press('Tab')
    await keyboard.press('Enter')
    await page.getByRole('menuitem', { name: 'Add a file' }).waitFor()
    await keyboard.press('ArrowDown')
    await keyboard.press('Enter')
    await (await chooser).setFiles({ name, mimeType: 'text/plain', buffer: Buffer.from(name) })
    await button(`Remove ${name}`).waitFor()
    // The focus has to return to the box, since the next round and the steps after the loop count
    // their tabs from there.
    await expect.poll(() => box().evaluate(element => element.matches(':focus'))).toBe(true)
  }
  // The added files come before the box in the tab order. Two steps back lead to the button that
  // removes "wrong.txt", the first of the two.
  await keyboard.press('Shift+Tab')
  await keyboard.press('Shift+Tab')
  await keyboard.press('Enter')
  await button('Remove wrong.txt').waitFor({ state: 'detached' })

  // Skips the buttons for adding files and for addressing somebody else.
  for (let count = 0; count < 3; count++) await keyboard.press('Tab')
  // Opens the list of models. The next Enter takes the option that is already marked, and two more
  // tabs lead to the button that sends.
  await keyboard.press('Enter')
  await page.getByRole('listbox', { name: 'Model' }).waitFor()
  await keyboard.press('Enter')
  await keyboard.press('Tab')
  await keyboard.press('Tab')
  await keyboard.press('Enter')
  // One prompt with one file: none of the many Enters before has sent anything, and the removed
  // file is not in it.
  expect((await takeAsked()).map(filesOf)).toEqual([['plan.txt']])
  await transcript().getByText('Then write an update of at most five sentences').waitFor()
  await transcript().getByRole('link', { name: 'plan.txt' }).waitFor()
})
