/*
 * Dictates a request to the assistant in a reply, and checks the messages that reach the backend
 * as well as the release of the microphone. openComposer prepares both kinds of evidence before a
 * dictation starts: received collects the messages, and streams in the page collects the audio
 * streams. The tests start a dictation from the keyboard and end it with the shortcut, by closing
 * the panel or by signing out.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { type DictationMessage, dictation } from '#local-backend/ai/dictation.ts'
import { writeBeepingBrowser } from './support/app/beeping-browser.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

const openComposer = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 3 }, { VEDOVUD_BROWSER: writeBeepingBrowser() })
  const received: DictationMessage[] = []
  const state = screen.app.backend.store.of(dictation)
  const { script } = state
  // Wraps the original script, which was taken out beforehand so that the wrapper does not call
  // itself. Each message is noted and then answered as usual.
  state.script = say => {
    const answer = script(say)
    return message => {
      received.push(message)
      answer(message)
    }
  }
  await screen.signIn()
  const controls = composeControls(screen)
  const page = controls.page()
  // Keeps each stream that the page obtains. The bind is needed because the browser's function
  // fails when it is called without its mediaDevices object.
  await page.evaluate(`{
    globalThis.streams = []
    const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    navigator.mediaDevices.getUserMedia = async constraints => {
      const stream = await ask(constraints)
      streams.push(stream)
      return stream
    }
  }`)
  await screen.lines().first().click()
  await screen.readingPane().getByRole('button', { name: 'Reply', exact: true }).click()
  await controls.editor().focus()
  const panel = page.getByRole('region', { name: 'Write with the assistant' })
  return {
    ...screen,
    page,
    panel,
    received,
    prompt: panel.getByRole('textbox'),
    microphone: panel.getByRole('button', { name: 'Dictate' }),
    count: (type: DictationMessage['type']) => received.filter(message => message.type === type).length,
  }
}

/**
 * Also true when no stream was ever opened, so the tests wait for text or sound first.
 */
const areMicrophonesFree = (page: Page) => page.evaluate('streams.every(stream => !stream.active)')

test('a request is dictated with the keyboard alone, gets into the field once and is sent from there', async () => {
  const { page, panel, prompt, microphone, received, count, app } = await openComposer()
  await page.keyboard.press('Control+Shift+M')
  await panel.getByText('Scripted sample, no model: Thank them').first().waitFor()
  await page.keyboard.press('Control+Shift+M')
  // The exact comparison would fail if the text were inserted twice.
  await expect.poll(() => prompt.inputValue()).toBe('Scripted sample, no model: Thank them and say yes')
  expect(await microphone.getAttribute('aria-pressed')).toBe('false')
  expect(await areMicrophonesFree(page)).toBe(true)
  await waitFor('the end of the dictation', () => count('stop') === 1)
  // Once "stop" has arrived as the last message, the one before it must be "commit", which follows
  // the sound.
  expect([received[0]?.type, received.at(-2)?.type]).toEqual(['start', 'commit'])
  // At 48 kHz, 4,096 samples become 2,048 at 24 kHz, which makes 4,096 bytes. At 44.1 kHz they
  // become about 2,229, or 4,458 bytes.
  const sizes = received.flatMap(message =>
    message.type === 'audio' ? [Buffer.from(message.audio, 'base64').length] : [],
  )
  // The device's 4,096 samples at 48 or 44.1 kHz, as 16-bit numbers at 24 kHz.
  expect([4096, 4458]).toContain(sizes[0])
  expect(new Set(sizes).size).toBe(1)

  // Enter works without a click, so the focus must have stayed in the field after the dictation.
  await page.keyboard.press('Enter')
  await app.backend.requests.waitFor('POST /api/gmail/draft/proposal')
})

test('closing the panel and signing out each end the dictation and release the microphone', async () => {
  const { page, panel, microphone, count } = await openComposer()
  await page.keyboard.press('Control+Shift+M')
  await waitFor('the first sound', () => count('audio') > 0)
  expect(await microphone.getAttribute('aria-pressed')).toBe('true')
  await page.keyboard.press('Escape')
  await panel.waitFor({ state: 'detached' })
  await waitFor('the end', () => count('stop') === 1)
  expect(await areMicrophonesFree(page)).toBe(true)

  // The counts run on through both dictations, so new sound is recognized by a number above this
  // one, and the second end by two stops.
  const heard = count('audio')
  await page.keyboard.press('Control+Shift+M')
  await waitFor('the next sound', () => count('audio') > heard)
  await page.evaluate('vedovudBridge.auth.logout()')
  await waitFor('the end', () => count('stop') === 2)
  await waitFor('the microphone to be free', () => areMicrophonesFree(page))
})
