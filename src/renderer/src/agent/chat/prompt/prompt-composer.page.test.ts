/*
 * Mounts the composer in a browser page with a fake bridge and checks what it sends, when it waits
 * or refuses, and where the focus goes. Uploads and the instructions of the user's own skills stay
 * pending until a test answers them through `uploads` and `bodies`, so the tests decide the order
 * in which answers arrive. Sent prompts are collected in `submitted`. A hook before each test
 * resets these records and also counts object URLs, so a test fails at its end if a preview was
 * not released.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowReactive, shallowRef } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { NativeAgentSkill } from '#shared/types/agent-home.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleTodo } from '#tests/support/example-todo.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useHomePrompt } from '../../home/home-prompt.ts'
import type {
  AgentPromptComposer,
  AgentPromptComposerProps,
  AgentSubmitPayload,
  AttachContext,
} from './composer-state.ts'
import PromptComposer from './prompt-composer.vue'

type Upload = Readonly<{ filename: string }>
type Uploaded = IpcResult<Readonly<{ fileWrapperUrl: string }>>

/**
 * By default an enabled skill of the user's own, whose instructions must be requested. A library
 * skill sets `preset` and brings its `prompt` along.
 */
const skill = (slug: string, given: Partial<NativeAgentSkill>): NativeAgentSkill => ({
  slug,
  label: slug,
  labelI18n: null,
  sub: null,
  subI18n: null,
  prompt: null,
  icon: null,
  order: null,
  enabled: true,
  preset: false,
  ownerDorovId: 'me',
  autoExecute: null,
  schedule: null,
  emailSurface: true,
  ...given,
})

const box = page.getByRole('textbox', { name: 'Message to the agent' })
const sendButton = page.getByRole('button', { name: 'Send' })
let submitted: AgentSubmitPayload[]
/** Answers uploads, by file name. */
let uploads: Map<string, (answer: Uploaded) => void>
/** Answer the requests for skills. The last function belongs to the skill that was chosen last. */
let bodies: ((body: string) => void)[]
/**
 * Object URLs that were created and not yet revoked.
 */
let previews: Set<string>
let bridge: ReturnType<typeof openPageBridge>

/**
 * Keeps the request pending under the file's name. A second upload of the same name replaces the
 * function of the first, so files that are pending together need different names.
 */
const hold = ({ filename }: Upload): Promise<Uploaded> =>
  new Promise(answer => void uploads.set(filename, answer))
const finish = (name: string): void =>
  uploads.get(name)?.({ success: true, data: { fileWrapperUrl: `https://files.example/${name}` } })

/**
 * Returns when an upload has been requested for each file, so that `finish` finds its function. A
 * name that is still in `uploads` from before satisfies the wait at once.
 */
const paste = async (...names: readonly string[]): Promise<void> => {
  const clipboardData = new DataTransfer()
  for (const name of names) clipboardData.items.add(new File(['no picture'], name, { type: 'image/png' }))
  box.element().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(() => names.every(name => uploads.has(name))).toBe(true)
}

/** Returns the composer, and its inputs so that a test can change them. */
const open = async (inputs: AgentPromptComposerProps = {}) => {
  // Unlike a click, mounting does not promise that the text box has the focus, so tests click or
  // fill it before they type.
  const composer = shallowRef<AgentPromptComposer>()
  const given = shallowReactive({ ...inputs })
  const onSubmit = (payload: AgentSubmitPayload) => void submitted.push(payload)
  showComponent({ setup: () => () => h(PromptComposer, { ref: composer, ...given, onSubmit }) })
  await expect.element(box).toBeVisible()
  return { composer: composer.value as AgentPromptComposer, given }
}

beforeEach(() => {
  submitted = []
  uploads = new Map()
  bodies = []
  previews = new Set()
  // The spies replace both functions on `URL`, so the originals are kept here. The spies call them
  // and would otherwise call themselves.
  const [create, revoke] = [URL.createObjectURL, URL.revokeObjectURL]
  vi.spyOn(URL, 'createObjectURL').mockImplementation(file => {
    const url = create(file)
    previews.add(url)
    return url
  })
  vi.spyOn(URL, 'revokeObjectURL').mockImplementation(url => {
    previews.delete(url)
    revoke(url)
  })
  // By then, the composer was removed.
  onTestFinished(() => {
    vi.restoreAllMocks()
    // Applies to each test here: whether a picture was sent, removed or left behind, its preview
    // must be released by the time the composer is gone.
    expect(previews.size).toBe(0)
  })
  bridge = openPageBridge({
    mail: { uploadInlineImage: hold, uploadAgentFile: hold },
    nativeAgent: {
      homeLibrarySkills: () => ({
        success: true,
        data: [skill('catch-up', { preset: true, prompt: ' Say what is new. ' })],
      }),
      homeSkills: () => ({ success: true, data: [skill('tides', {}), skill('weather', {})] }),
      // Adds a function for each request, in the order of the requests, so a test can let an
      // earlier request answer last.
      homeSkillBody: () =>
        new Promise(answer => void bodies.push(body => answer({ success: true, data: body }))),
    },
    tracking: { event: () => ({ success: true, data: true }) },
    log: { forward: () => ({ success: true, data: true }) },
  })
})

test('a picture that was pasted offline is uploaded once the servers answer, even if a request about a to-do was sent meanwhile', async () => {
  const { composer } = await open()
  await paste('plan.png')
  uploads.get('plan.png')?.({ success: false, error: { message: 'offline' } })
  await expect.element(page.getByRole('img', { name: 'Could not be uploaded' })).toBeVisible()
  // Forgets the failed attempt, so that the wait further below can only be satisfied by a new
  // upload.
  uploads.clear()
  const home = useHomePrompt({ composer: shallowRef(composer), submit() {}, isForTeam: () => false })
  // Sends "Decline" through the same composer. The failed picture belongs to the user's own
  // prompt, so it must not go along and must still be there afterwards.
  await home.seedFromTodo(exampleTodo(), { boxText: 'Decline', autoSubmit: true })
  expect(submitted.splice(0)).toMatchObject([{ text: 'Decline', images: [] }])
  // The composer tries the failed upload again when it hears that the connection is back, without
  // any action by the user.
  bridge.push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => uploads.has('plan.png')).toBe(true)
  finish('plan.png')
  await userEvent.click(box)
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => submitted).toMatchObject([{ images: ['https://files.example/plan.png'] }])
})

test('a prompt is sent once its files are uploaded, with the files in order, and the composer is then empty', async () => {
  const { composer } = await open()
  const file = { privateStorageUrl: 'https://files.example/draft', name: 'draft.eml', ext: 'eml', size: 3 }
  const attachContext = { kind: 'send-check', title: 'Offer', content: 'The draft', files: [file] } as const
  composer.setAttachContext(attachContext, { automatic: true })
  // Context that was attached automatically can be disregarded, because the user has not put it
  // there. Without the option it counts as content.
  expect(composer.getPrefillState({ ignoreAutomaticContext: true })).toBe('empty')
  expect(composer.getPrefillState()).toBe('occupied')

  await userEvent.fill(box, ' Look at these\n')
  await paste('late.png', 'second.png', 'third.png')
  // The uploads finish in another order than the pictures were pasted. The sent prompt must list
  // them as pasted: late, second, third.
  finish('third.png')
  finish('second.png')
  await expect.poll(() => document.querySelectorAll('li[aria-busy="true"]').length).toBe(1)
  await userEvent.click(box)
  // Both presses come while a picture is uploading. The first makes the prompt wait, and the
  // second must not cause it to be sent twice.
  await userEvent.keyboard('{Enter}{Enter}')
  expect(submitted).toEqual([])
  finish('late.png')
  await expect
    .poll(() => submitted)
    .toEqual([
      {
        text: 'Look at these',
        images: ['late', 'second', 'third'].map(name => `https://files.example/${name}.png`),
        files: [file],
        skill: null,
        attachContext,
        dezarudDestination: null,
      },
    ])
  await expect.element(box).toHaveFocus()
  expect(composer.getPrefillState()).toBe('empty')
  expect(previews.size).toBe(0)
})

test('a prompt that waits for its files is not sent if one fails or the user continues to write', async () => {
  await open()
  const isUploading = () => document.querySelector('li[aria-busy="true"]') !== null
  await userEvent.fill(box, 'Look')
  await paste('a.png')
  await userEvent.click(box)
  // Enter makes the prompt wait for the picture, and the words typed after it cancel that. The
  // finished upload then sends nothing, because the user may not be done.
  await userEvent.keyboard('{Enter} at this')
  finish('a.png')
  await expect.poll(isUploading).toBe(false)
  await paste('b.png')
  await userEvent.keyboard('{Enter}')
  // A failed upload ends the wait as well, so that a prompt does not go out without a picture the
  // user expects in it.
  uploads.get('b.png')?.({ success: false, error: { message: 'offline' } })
  await expect.poll(isUploading).toBe(false)
  await expect.element(box).toHaveValue('Look at this')
  expect(submitted).toEqual([])
  // Pressing Enter once more accepts the failure: the prompt is sent with "a.png" and without
  // "b.png".
  await userEvent.keyboard('{Enter}')
  expect(submitted).toMatchObject([{ text: 'Look at this', images: ['https://files.example/a.png'] }])
})

test('a user who continues to write during an upload, and sends again, sends everything', async () => {
  await open()
  await userEvent.fill(box, 'Look')
  await paste('a.png')
  await userEvent.click(box)
  // The added words cancel the first wait, and the second Enter begins a new one that covers the
  // whole text.
  await userEvent.keyboard('{Enter} at this{Enter}')
  finish('a.png')
  await expect
    .poll(() => submitted)
    .toMatchObject([{ text: 'Look at this', images: ['https://files.example/a.png'] }])
})

test('a picture without text is sent once it is uploaded, and stays if that fails', async () => {
  await open()
  const isUploading = () => document.querySelector('li[aria-busy="true"]') !== null
  await paste('a.png')
  await userEvent.click(box)
  await userEvent.keyboard('{Enter}')
  uploads.get('a.png')?.({ success: false, error: { message: 'offline' } })
  await expect.poll(isUploading).toBe(false)
  await paste('b.png')
  await userEvent.keyboard('{Enter}')
  // The picture "b.png" is still uploading, so the prompt waits although "a.png" has already
  // failed.
  expect(submitted).toEqual([])
  finish('b.png')
  await expect.poll(() => submitted).toMatchObject([{ text: '', images: ['https://files.example/b.png'] }])
})

test('a file that is still uploading stays on the home while a request about a to-do is sent', async () => {
  const { composer } = await open()
  await box.fill('Look at this')
  await paste('late.png')
  const home = useHomePrompt({ composer: shallowRef(composer), submit() {}, isForTeam: () => false })
  await home.seedFromTodo(exampleTodo(), { boxText: 'Decline', autoSubmit: true })
  expect(submitted).toMatchObject([{ text: 'Decline', images: [] }])
  // The upload finishes after the other request was sent. Its result must reach the prompt that
  // was set aside and restored, with its text unchanged.
  finish('late.png')
  await expect.poll(() => composer.readUnsent().images).toEqual(['https://files.example/late.png'])
  await expect.element(box).toHaveValue('Look at this')
})

test('a user who drops too many files is told, and the focus moves to the composer', async () => {
  await open()
  const dataTransfer = new DataTransfer()
  // The keys run from 0 to 10, which makes eleven files, one more than a message takes. Ten are
  // added and the last is left out.
  for (const name of Array(11).keys()) dataTransfer.items.add(new File(['-'], `${name}.pdf`))
  box.element().dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
  await expect.element(box).toHaveFocus()
  expect(page.getByRole('listitem').all()).toHaveLength(10)
  expect(useAppToast().toasts.value).toMatchObject([
    { text: 'A message takes up to 10 files. The others were not added.' },
  ])
})

test('a picture that the browser cannot draw shows its type, and its object URL is released when it is removed', async () => {
  await open()
  await paste('one.png', 'two.png')
  // The files hold plain text despite their type, so the browser fails to decode them and the
  // composer shows the type instead.
  await expect.poll(() => page.getByText('PNG', { exact: true }).all()).toHaveLength(2)
  expect(previews.size).toBe(2)
  await userEvent.click(page.getByRole('button', { name: 'Remove one.png' }))
  // Removing a picture releases its own URL at once, while the other one stays in use.
  expect(previews.size).toBe(1)
})

test("a skill of the library is sent at once, and one of the user's own waits for text", async () => {
  const { composer, given } = await open()
  await paste('plan.png')
  finish('plan.png')
  await userEvent.click(box)
  await userEvent.keyboard('/tid')
  await expect.element(page.getByRole('option', { name: /^tides/ })).toBeVisible()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => bodies.length).toBe(1)
  // Another skill replaces the first one, whose instructions arrive last.
  await userEvent.keyboard('/weather{Enter}')
  await expect.poll(() => bodies.length).toBe(2)
  // The instructions of the chosen skill have not arrived yet. Enter must not send the text
  // without them.
  await userEvent.keyboard('for Sunday{Enter}')
  expect(submitted).toEqual([])
  // The answers arrive in reverse order. The late one belongs to the skill that was replaced and
  // must not overwrite the instructions of "weather".
  bodies[1]?.('Read the forecast.')
  bodies[0]?.('Read the tables.')
  await expect.element(sendButton).toHaveAttribute('aria-disabled', 'false')
  await userEvent.keyboard('{Enter}')
  const chosen = { slug: 'weather', displayName: 'weather', bodyMd: 'Read the forecast.' }
  expect(submitted.splice(0)).toMatchObject([{ text: 'for Sunday', skill: chosen, images: [/plan/] }])

  // A library skill is normally sent as soon as it is chosen. While the host takes no prompts or a
  // turn is running, it has to stay in the composer instead, and Enter must not send it either.
  for (const reason of ['submitBlocked', 'running'] as const) {
    given[reason] = true
    await userEvent.keyboard('/catch{Enter}')
    await expect.element(page.getByRole('button', { name: 'Remove catch-up' })).toBeVisible()
    await userEvent.keyboard('{Enter}')
    expect(submitted).toEqual([])
    // Removes the skill while sending is still impossible, so that it does not go out when the
    // reason ends.
    composer.setSkill(null)
    given[reason] = false
  }
  // Nothing stands in the way now, so choosing the skill sends it with an empty text. Its
  // instructions come from the library entry, without the blanks around them.
  await userEvent.keyboard('/catch{Enter}')
  await expect
    .poll(() => submitted)
    .toMatchObject([{ text: '', skill: { slug: 'catch-up', bodyMd: 'Say what is new.' } }])
})

test('Enter does not send the name of a skill while the skills are loading', async () => {
  const skills = Promise.withResolvers<IpcResult<NativeAgentSkill[]>>()
  // Replaces the bridge of the hook before the composer is mounted, so that the list of library
  // skills stays pending.
  openPageBridge({
    nativeAgent: {
      homeLibrarySkills: () => skills.promise,
      homeSkills: () => ({ success: true, data: [] }),
    },
  })
  await open()
  await userEvent.click(box)
  // With no list to choose from yet, Enter could be taken for sending "/catch" as a message. It
  // must do nothing until the skills are known.
  await userEvent.keyboard('/catch{Enter}')
  expect(submitted).toEqual([])
  skills.resolve({ success: true, data: [skill('catch-up', { preset: true, prompt: 'Say what is new.' })] })
  await expect.element(page.getByRole('option', { name: 'catch-up' })).toBeVisible()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => submitted).toMatchObject([{ text: '', skill: { slug: 'catch-up' } }])
})

test('a skill that was added on another device is offered once the user is back', async () => {
  const own = [skill('tides', {})]
  openPageBridge({
    nativeAgent: {
      homeLibrarySkills: () => ({ success: true, data: [] }),
      // Copies the list for each answer, so a skill added later becomes visible only through a new
      // request.
      homeSkills: () => ({ success: true, data: [...own] }),
    },
  })
  await open()
  await userEvent.click(box)
  await userEvent.keyboard('/')
  await expect.element(page.getByRole('option', { name: /^tides/ })).toBeVisible()
  own.push(skill('harbour', {}))
  // Stands for the user's return to the window, which makes the composer ask for the skills again
  // while the menu is open.
  window.dispatchEvent(new Event('focus'))
  await expect.element(page.getByRole('option', { name: /^harbour/ })).toBeVisible()
})

test('a conversation that accepts only text refuses a picture with a message', async () => {
  await open({ textOnly: true })
  const clipboardData = new DataTransfer()
  clipboardData.items.add(new File(['a'], 'a.png', { type: 'image/png' }))
  box.element().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  expect(useAppToast().toasts.value[0]?.text).toBe('This agent takes only text, no files.')
  // The picture is refused before a preview or an upload is created, so there is nothing to
  // release or cancel.
  expect([previews.size, uploads.size]).toEqual([0, 0])
})

test('Escape closes only the menu, which opens again for a new text', async () => {
  await open()
  await userEvent.click(box)
  await userEvent.keyboard('/')
  const command = page.getByRole('option', { name: /^New conversation/ })
  await expect.element(command).toBeVisible()
  // The menu stays closed while the user continues the same text, even though "/new" would match
  // the command. Emptying the box makes the next "/" a new text.
  await userEvent.keyboard('{Escape}new')
  await expect.element(command).not.toBeInTheDocument()
  await expect.element(box).toHaveValue('/new')
  await userEvent.fill(box, '')
  await userEvent.keyboard('/')
  await expect.element(command).toBeVisible()
  // With Shift, Enter starts a new line and does not choose the command that the menu offers.
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}')
  await expect.element(command).not.toBeInTheDocument()

  await userEvent.click(page.getByRole('button', { name: 'Add', exact: true }))
  const item = page.getByRole('menuitem', { name: 'Add a picture' })
  await expect.element(item).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(item).not.toBeInTheDocument()
  // Escape closed the "Add" menu and left the text alone, including the line break typed before.
  await expect.element(box).toHaveValue('/\n')
})

test('nothing else is inserted while the user dictates, and Enter sends the dictated text', async () => {
  const begun = Promise.withResolvers<string>()
  const { push } = openPageBridge({
    voice: {
      start({ sessionId }) {
        begun.resolve(sessionId)
        // Never settles, as the recording is still going on. The test supplies the speech through
        // pushed events, which must carry the session's id.
        return new Promise(() => {})
      },
    },
  })
  // Keeps the test independent of a real microphone and of the browser's permission prompt.
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockReturnValue(new Promise(() => {}))
  const { composer } = await open()
  await box.fill('Today:\n')
  await page.getByRole('button', { name: 'Dictate' }).click()
  expect(composer.getPrefillState()).toBe('blocked')
  const sessionId = await begun.promise
  const height = () => document.querySelector('.agent-prompt')?.clientHeight ?? 0
  const before = height()
  // Repeats ten characters 999 times, far more text than fits, to see whether the preview of the
  // speech stays small.
  const speech = 'and so on '.repeat(999)
  push('voice', 'onEvent', { type: 'transcription_delta', text: speech, sessionId })
  const heard = page.getByText(/^and so on/)
  await expect.element(heard).toBeInTheDocument()
  // A screen reader would otherwise speak into the microphone.
  expect(heard.element().closest('[role="status"], [aria-live]')).toBeNull()
  // The microphone button must stay in the window.
  expect(height()).toBeLessThan(before + 100)
  // The final text replaces what was heard so far. It is inserted behind the text that was in the
  // box before, so the long preview must not be part of the prompt.
  push('voice', 'onEvent', { type: 'transcription_complete', text: 'Call Ada', sessionId })
  push('voice', 'onEvent', { type: 'finish', sessionId })
  await expect.element(box).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  expect(submitted).toMatchObject([{ text: 'Today:\nCall Ada' }])
})

test('after answering a question or stopping the agent, the focus is in the composer', async () => {
  const questions = [{ header: 'Day', question: 'Which day?', options: [{ label: 'Friday' }] }]
  const call = { name: 'question', arguments: JSON.stringify({ request_id: 'r1', questions }) }
  const { given } = await open({ question: { id: 'c1', function: call } })
  await page.getByRole('radio', { name: 'Friday' }).click()
  // Makes a second call with another request id and another question, as when the agent asks again
  // right after an answer.
  const next = call.arguments.replace('r1', 'r2').replace('Which day?', 'Which evening?')
  given.question = { id: 'c2', function: { ...call, arguments: next } }
  await expect.element(page.getByText('Which evening?')).toBeVisible()
  // Another question follows, so the focus stays in the card. It moves to the text box only when
  // no question is left.
  expect(document.activeElement?.closest('.agent-card')).not.toBeNull()
  await page.getByRole('radio', { name: 'Friday' }).click()
  given.question = null
  await expect.element(box).toHaveFocus()

  given.running = true
  await userEvent.fill(box, 'Wait')
  await page.getByRole('button', { name: 'Stop' }).click()
  given.running = false
  await expect.element(box).toHaveFocus()

  given.running = true
  // Repeats the check with an empty box, and without ending the turn, because the focus must not
  // depend on either.
  await userEvent.fill(box, '')
  await page.getByRole('button', { name: 'Stop' }).click()
  await expect.element(box).toHaveFocus()
})

test('a double click on "Stop" does not send the prompt that it has returned', async () => {
  const { composer, given } = await open({ running: true })
  await page.getByRole('button', { name: 'Stop' }).click()
  // Does what the host does after a stop: the unsent text returns, and the end of the turn brings
  // the "Send" button into view under the pointer.
  composer.takeBack({ text: 'Call Ada', images: [], files: [] })
  given.running = false
  await expect.element(sendButton).toBeVisible()
  // A `detail` of 2 marks the second click of a double click. It was aimed at "Stop", so it must
  // not send the returned text.
  sendButton.element().dispatchEvent(new MouseEvent('click', { detail: 2, bubbles: true }))
  expect(submitted).toEqual([])
})

const EVENT: AttachContext = { kind: 'calendar', title: 'Regatta' }

// Each row gives a name, the inputs, a function that fills the composer, and whether the result
// can be sent. The last two rows test the limit for teams from both sides: 24,000 characters are
// accepted and 24,001 are not.
test.each<[string, AgentPromptComposerProps, (composer: AgentPromptComposer) => unknown, boolean]>([
  ['nothing', {}, () => {}, false],
  ['blanks', {}, composer => composer.setText(' \n'), false],
  ['a word', {}, composer => composer.setText('a'), true],
  ['a word while the host can take none', { submitBlocked: true }, composer => composer.setText('a'), false],
  ['a picture', {}, () => paste('a.png').then(() => finish('a.png')), true],
  ['an event', {}, composer => composer.setAttachContext(EVENT), false],
  ['an event where that is enough', { allowContextOnly: true }, c => c.setAttachContext(EVENT), true],
  ['as much as a team takes', { textOnly: true }, composer => composer.setText('a'.repeat(24_000)), true],
  ['more than a team takes', { textOnly: true }, composer => composer.setText('a'.repeat(24_001)), false],
])('whether %s can be sent', async (_, inputs, fill, canBeSent) => {
  const { composer } = await open(inputs)
  await fill(composer)
  await expect.element(sendButton).toHaveAttribute('aria-disabled', String(!canBeSent))
  // Calls the composer directly, past the button, so that the rule must hold there too and not
  // only in how the button looks.
  composer.submit()
  await expect.poll(() => submitted.length).toBe(canBeSent ? 1 : 0)
})
