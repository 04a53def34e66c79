/*
 * Runs `useUnsubscribe` against a stubbed bridge and checks what the user gets: a toast, a page in
 * the browser or a letter to write. `askWith` plays one answer of the main process through the
 * composable and returns the opened pages and begun letters. The other test holds its answer back,
 * to look at requests while they run.
 */
import { expect, test, vi } from 'vitest'
import { useAppToast } from '#renderer/core/toasts.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openTestShell } from '#tests/support/desktop/test-shell.ts'
import { useUnsubscribe } from './unsubscribe.ts'

const LEFT = 'You are unsubscribed from this sender.'
const IN_BROWSER = 'Finish unsubscribing in your browser.'
const FAILED = 'You could not be unsubscribed. Try the link in the message.'
const PAGE = 'https://news.example/leave'

/**
 * `null` stands for a refusal by the main process; an object is the data of a successful answer.
 */
const askWith = async (data: object | null) => {
  const { openExternal, opened } = openTestShell()
  const asked: unknown[] = []
  const unsubscribe = async (message: unknown) => {
    asked.push(message)
    return data ? { success: true, data } : { success: false, error: { message: 'No link found' } }
  }
  vi.stubGlobal(BRIDGE_GLOBAL, { mail: { unsubscribe }, shell: { openExternal } })
  afterUse(() => vi.unstubAllGlobals())

  const letters: unknown[] = []
  const { unsubscribeFromEmail } = useUnsubscribe()
  const message = { accountId: 'a', emailId: 'e' }
  const leave = () => unsubscribeFromEmail(message, (...letter) => letters.push(letter))
  // The second call starts while the first still waits, so it must return without a request. That
  // is why exactly one message is expected below.
  await Promise.all([leave(), leave()])
  expect(asked).toEqual([message])
  return { opened, letters }
}

// A page counts as opened only if the test shell records it. The file address is no mailto link,
// so it goes to `openExternal`, whose refusal gives the text for a failure.
test.each([
  ['the server has done it', { methodUsed: 'one_click', url: null }, LEFT, []],
  ['a page is left to the user', { methodUsed: 'open_in_browser', url: PAGE }, IN_BROWSER, [PAGE]],
  ['no page is named', { methodUsed: 'open_in_browser', url: null }, FAILED, []],
  ['the address is a file', { methodUsed: 'open_in_browser', url: 'file:///etc/passwd' }, FAILED, []],
  ['there is no way', null, FAILED, []],
])('unsubscribing when %s', async (_name, data, text, pages) => {
  expect(await askWith(data)).toEqual({ opened: pages, letters: [] })
  // No letter was begun in these cases, so the outcome has to appear as a toast.
  expect(useAppToast().toasts.value[0]?.text).toBe(text)
})

test('the user can unsubscribe from the next list before the previous one has answered', async () => {
  // Both requests share this promise, so they stay open until the test resolves it.
  const answer = Promise.withResolvers<object>()
  const unsubscribe = vi.fn((_message: unknown) => answer.promise)
  vi.stubGlobal(BRIDGE_GLOBAL, { mail: { unsubscribe } })
  afterUse(() => vi.unstubAllGlobals())

  const { isUnsubscribing, unsubscribeFromEmail } = useUnsubscribe()
  const messages = ['first', 'second'].map(emailId => ({ accountId: 'a', emailId }))
  const leaving = messages.map(message => unsubscribeFromEmail(message, () => {}))
  // Read without an await in between: the ids are marked before the request is sent, and a message
  // that nobody asked about stays unmarked.
  expect(['first', 'second', 'third'].map(isUnsubscribing)).toEqual([true, true, false])
  answer.resolve({ success: true, data: { methodUsed: 'one_click', url: null } })
  await Promise.all(leaving)
  expect(unsubscribe.mock.calls).toEqual(messages.map(message => [message]))
  // The marks must go once the answers are in, or a message could not be tried again.
  expect(messages.some(({ emailId }) => isUnsubscribing(emailId))).toBe(false)
})

// Subject and body fall back separately: with only "Leave%20now" as subject, the body becomes
// "unsubscribe". A field that is present but empty counts as missing.
test.each([
  ['?subject=Leave%20now&body=Please', 'Leave now', 'Please'],
  ['?subject=Leave%20now', 'Leave now', 'unsubscribe'],
  ['?subject=&body=', 'unsubscribe', 'unsubscribe'],
  ['', 'unsubscribe', 'unsubscribe'],
])(
  'a list that wants a message gets one from the subscribed address, with a text: "%s"',
  async (query, subject, body) => {
    const url = `mailto:leave@news.example${query}`
    // The letter is sent from account "a", which received the message, because that address is the
    // one on the list.
    const fill = { subject, body, accountId: 'a' }
    // A mailto link must not reach the shell, so no page is opened.
    expect(await askWith({ methodUsed: 'open_in_browser', url })).toEqual({
      opened: [],
      letters: [['leave@news.example', fill]],
    })
  },
)
