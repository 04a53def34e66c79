// What the user writes to the agent, from the first key to the agent that reads it.

import { beforeAll, expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { writeBeepingBrowser } from './support/app/beeping-browser.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { buildPromptHost, openPromptWindow } from './support/app/prompt-window.ts'
import { waitFor } from './support/wait-for.ts'

const openWindow = async () => {
  const [screen, host] = await Promise.all([
    createMailScreen({ messagesPerMailbox: 1 }, { VEDOVUD_BROWSER: writeBeepingBrowser() }),
    buildPromptHost(),
  ])
  await screen.signIn()
  const { app } = screen
  const page = app.page()
  const agent = app.backend.store.of(scriptedAgent)
  agent.conduct.isLifelike = false
  return { backend: app.backend, agent, page, prompt: await openPromptWindow(page, host) }
}

let world: Awaited<ReturnType<typeof openWindow>>

beforeAll(async () => {
  world = await openWindow()
})

test('Enter sends, but not while a word is composed, and with Shift a long text stays where it is', async () => {
  const { page, prompt } = world
  await prompt.open()
  const lines = Array.from({ length: 300 }, (_, line) => `Line ${line}`)
  await prompt.box.fill(lines.join('\n'))
  const caret = lines.slice(0, 150).join('\n').length
  await prompt.placeCaret(caret)
  const before = await prompt.readPlace()
  expect(before).toMatchObject({ selectionStart: caret, clientHeight: 220 })
  await page.keyboard.press('Shift+Enter')
  await page.keyboard.press('Control+Enter')
  expect(await prompt.readPlace()).toEqual({ ...before, selectionStart: caret + 2 })

  const browser = await page.context().newCDPSession(page)
  const compose = async (text: string) => {
    await browser.send('Input.imeSetComposition', { text, selectionStart: 2, selectionEnd: 2 })
    await browser.send('Input.dispatchKeyEvent', {
      type: 'keyDown',
      key: 'Enter',
      windowsVirtualKeyCode: 229,
    })
  }
  await prompt.box.fill('')
  await compose('ni')
  await browser.send('Input.insertText', { text: '你' })
  await prompt.set({ submitBlocked: true })
  await page.keyboard.press('Enter')
  expect(await prompt.box.inputValue()).toBe('你')
  await prompt.set({ submitBlocked: false })
  expect(await prompt.takeSubmitted()).toEqual([])
  await page.keyboard.press('Enter')
  expect(await prompt.takeSubmitted()).toMatchObject([{ text: '你' }])
})

test('of twelve files ten are taken, and those go along that have arrived and were not removed', async () => {
  const { backend, page, prompt } = world
  await prompt.open()
  const held = Promise.withResolvers<void>()
  const UPLOAD = 'GET /api/files/get_upload_url'
  backend.faults.plan(UPLOAD, { answer: { status: 400, body: '{}' } })
  backend.faults.plan(UPLOAD, { heldUntil: held.promise })
  const names = Array.from({ length: 12 }, (_, index) => `${index + 1}.txt`)
  await prompt.drop(names)
  const chips = prompt.main.getByRole('listitem')
  expect(await chips.count()).toBe(10)
  const failed = chips.filter({ hasText: 'Could not be uploaded' })
  const uploading = chips.filter({ hasText: 'Uploading' })
  await expect.poll(() => uploading.count()).toBe(1)
  const nameOf = async (chip: typeof failed) => /\d+\.txt/.exec(await chip.innerText())?.[0]
  const lost = [await nameOf(failed), await nameOf(uploading)]
  await uploading.getByRole('button').click()
  held.resolve()
  await page.keyboard.type('echo')
  await page.keyboard.press('Enter')
  const [payload] = await prompt.takeSubmitted()
  const sent = names.slice(0, 10).filter(name => !lost.includes(name))
  expect(payload?.files.map(({ name }) => name)).toEqual(sent)
  await prompt.main.getByRole('link', { name: sent.at(-1), exact: true }).waitFor()
  expect(await prompt.main.getByText('which I cannot read').count()).toBe(0)
})

test('words that are still spoken when the prompt is sent are in it, and the microphone is off', async () => {
  const { page, prompt } = world
  await prompt.open()
  await page.evaluate(`{
    globalThis.streams = []
    const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    navigator.mediaDevices.getUserMedia = async wish => {
      const stream = await ask(wish)
      streams.push(stream)
      return stream
    }
  }`)
  await prompt.box.fill('hello,')
  await prompt.button('Dictate').click()
  await prompt.main.getByText('Scripted sample').waitFor()
  expect(await prompt.ask('getPrefillState()')).toBe('blocked')
  await prompt.box.press('Enter')
  expect(await prompt.takeSubmitted()).toMatchObject([{ text: /^hello, Scripted sample/ }])
  expect(await prompt.button('Dictate').getAttribute('aria-pressed')).toBe('false')
  await waitFor('the microphone to be free', () => page.evaluate('streams.every(stream => !stream.active)'))
})

test('of three prompts for a running turn one is taken back and sent anew, one is removed, and one arrives', async () => {
  const { agent, page, prompt } = world
  await prompt.open()
  await prompt.box.fill('slow')
  await page.keyboard.press('Enter')
  await prompt.main.getByText('Add something while I write').waitFor()
  agent.conduct.refusesInjections = true
  for (const text of ['Name the date', 'Be brief', 'Sign it']) {
    await page.keyboard.type(text)
    await page.keyboard.press('Enter')
  }
  const waiting = prompt.main.getByRole('region', { name: /waiting$/ }).getByRole('listitem')
  await expect.poll(() => waiting.count()).toBe(3)
  expect(await waiting.allInnerTexts()).toEqual(
    [/Name the date/, /Be brief/, /Sign it/].map(text => expect.stringMatching(text)),
  )
  await waiting.filter({ hasText: 'Be brief' }).getByRole('button', { name: 'Remove' }).click()
  await waiting.filter({ hasText: 'Name the date' }).getByRole('button', { name: 'Edit' }).click()
  await expect.poll(() => waiting.count()).toBe(1)
  agent.conduct.refusesInjections = false
  await expect.poll(() => prompt.box.inputValue()).toBe('Name the date')
  await page.keyboard.type(' and the place')
  await page.keyboard.press('Enter')
  await prompt.main.getByText('You added: Sign it').waitFor()
  await prompt.main.getByText('Name the date and the place', { exact: true }).waitFor()
  await expect.poll(() => waiting.count()).toBe(0)
  expect(await prompt.main.getByText('Be brief').count()).toBe(0)
})

test('a skill, a file and a model are chosen and the prompt is sent by keyboard alone', async () => {
  const { page, prompt } = world
  const { keyboard } = page
  await page.evaluate("vedovudBridge.config.setDogfoodPref('vedovud-agent-model-selector-enabled', true)")
  await prompt.open()
  await prompt.box.focus()
  await keyboard.type('/update')
  await page.getByRole('option', { name: 'Update for a client' }).waitFor()
  expect(await findAccessibilityFaults(page)).toEqual([])
  await keyboard.press('Enter')
  await prompt.button('Remove Update for a client').waitFor()
  await keyboard.type('For the bridge')

  for (const name of ['wrong.txt', 'plan.txt']) {
    const chooser = page.waitForEvent('filechooser')
    await keyboard.press('Tab')
    await keyboard.press('Enter')
    await page.getByRole('menuitem', { name: 'Add a file' }).waitFor()
    await keyboard.press('ArrowDown')
    await keyboard.press('Enter')
    await (await chooser).setFiles({ name, mimeType: 'text/plain', buffer: Buffer.from(name) })
    await prompt.button(`Remove ${name}`).waitFor()
    await expect.poll(prompt.readPlace).toMatchObject({ hasFocus: true })
  }
  await keyboard.press('Shift+Tab')
  await keyboard.press('Shift+Tab')
  await keyboard.press('Enter')
  await prompt.button('Remove wrong.txt').waitFor({ state: 'detached' })

  await keyboard.press('Tab')
  await keyboard.press('Tab')
  await keyboard.press('Enter')
  await page.getByRole('listbox', { name: 'Model' }).waitFor()
  await keyboard.press('Enter')
  await keyboard.press('Tab')
  await keyboard.press('Tab')
  await keyboard.press('Enter')
  expect(await prompt.takeSubmitted()).toMatchObject([
    { text: 'For the bridge', skill: { slug: 'client-update' }, files: [{ name: 'plan.txt' }] },
  ])
  await prompt.main.getByText('Then write an update of at most five sentences').waitFor()
  await prompt.main.getByRole('link', { name: 'plan.txt' }).waitFor()
})
