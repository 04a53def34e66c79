/*
 * Mounts the prompt composer in a browser page and drives it with real keys and clicks, to check
 * how a recipient is chosen, looked up, sent and dropped. Before each test a new bridge and empty
 * records are set up, and `open` then mounts the composer and gives its text box the focus. The
 * fake bridge reads `agents` and `channels` at the time of a request, so a test that needs other
 * lists must assign them before it calls `open`. A look-up stays pending until the test answers it
 * through `lookUps`, which lets a test act while a prompt is on its way. Sent prompts end up in
 * `submitted`.
 */
import { beforeEach, expect, test } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { h, shallowReactive, shallowRef } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { DezarudAgent, DezarudChannelRow, DezarudSelection } from '#shared/types/dezarud.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { AgentPromptComposer, AgentPromptComposerProps, AgentSubmitPayload } from './composer-state.ts'
import PromptComposer from './prompt-composer.vue'

const WORKSPACE = { id: 'srv', slug: 'studio', name: 'Studio' }
const DESK: DezarudAgent = {
  id: 'agent_desk',
  serverId: 'srv',
  serverSlug: 'studio',
  serverName: 'Studio',
  displayName: 'Desk',
  description: '',
  avatar: '',
  pixel: [],
  channels: [],
}
const DESIGN: DezarudChannelRow = { workspace: WORKSPACE, channel: { id: 'design', name: 'Design' } }

/**
 * A locator searches the page anew at each use, so these can be created once, before any composer
 * is mounted.
 */
const box = page.getByRole('textbox', { name: 'Message to the agent' })
const option = (name: RegExp) => page.getByRole('option', { name })
const promo = page.getByRole('dialog', { name: 'Bring your team in' })
const chip = (name: string) => page.getByRole('button', { name: `Remove ${name}`, exact: true })
const press = (keys: string) => userEvent.keyboard(keys)
/**
 * The caret position is not part of the text, so it has to be read from the element itself.
 */
const caret = () => (box.element() as HTMLTextAreaElement).selectionStart

let agents: readonly DezarudAgent[]
let channels: readonly DezarudChannelRow[]
let submitted: AgentSubmitPayload[]
/** Each function answers one request for a channel. */
let lookUps: ((answer: 'found' | 'gone') => void)[]
let opened: string[]
/**
 * The uploads of a test share one promise, so a single call completes them together.
 */
let finishUpload: () => void
let signOut: () => void

/**
 * The inputs are copied into a reactive object that the render function spreads. Changing a field
 * of `given`, or adding one such as `running`, therefore renders the composer again with the new
 * props.
 */
const open = async (inputs: AgentPromptComposerProps = { offerDezarud: true }) => {
  const composer = shallowRef<AgentPromptComposer>()
  const given = shallowReactive({ ...inputs })
  const onSubmit = (payload: AgentSubmitPayload) => void submitted.push(payload)
  showComponent({ setup: () => () => h(PromptComposer, { ref: composer, ...given, onSubmit }) })
  // The menu opens for a typed token only while the text box is the active element, and `press`
  // types into whatever has the focus.
  await box.click()
  return { composer: composer.value as AgentPromptComposer, given }
}

beforeEach(async () => {
  await page.viewport(700, 600)
  agents = [DESK]
  channels = [DESIGN]
  submitted = []
  lookUps = []
  opened = []
  // Builds its answer on each call, so the lists that a test has assigned after this hook are the
  // ones returned.
  const directory = () => ({
    success: true as const,
    data: { agents, fetchedAt: 1, ownerId: 'ada', serverIds: ['srv'], channels },
  })
  // Leaves the request pending and adds a function that settles it. On 'found' a selection that
  // has a channel keeps it, and one without, such as a chosen agent, gets 'dm_desk'.
  const resolve = (selection: DezarudSelection) =>
    new Promise<IpcResult<DezarudSelection>>(answer => {
      lookUps.push(outcome =>
        answer(
          outcome === 'found'
            ? { success: true, data: { ...selection, channelId: selection.channelId ?? 'dm_desk' } }
            : { success: false, error: { message: 'The channel is gone' } },
        ),
      )
    })
  const uploaded = Promise.withResolvers<void>()
  finishUpload = () => uploaded.resolve()
  const { push } = openPageBridge({
    mail: {
      async uploadInlineImage() {
        await uploaded.promise
        return { success: true, data: { fileWrapperUrl: 'https://files.example/plan.png' } }
      },
    },
    nativeAgent: {
      dezarudAgentsCached: directory,
      dezarudAgents: directory,
      dezarudResolve: resolve,
      connectorsWebOrigin: () => ({ success: true, data: 'https://vedovud.example' }),
    },
    shell: {
      openExternal: address => {
        opened.push(address)
        return { success: true, data: true }
      },
    },
    tracking: { event: () => ({ success: true, data: true }) },
    log: { forward: () => ({ success: true, data: true }) },
  })
  signOut = () => push('auth', 'onLoggedOut', { reason: 'user_initiated' })
})

test('an agent is found while the user types, and the prompt is sent once its channel is known', async () => {
  const { composer } = await open()
  await press('a@b hi @de there')
  await expect.element(option(/^Desk/)).not.toBeInTheDocument()
  await press('{ArrowLeft>6/}')
  await expect.element(option(/^Desk/)).toBeVisible()
  // The user holds Enter slightly too long.
  await press('{ArrowDown}{Enter>4/}')
  await expect.element(chip('Desk')).toBeVisible()
  // The first Enter chooses the agent and closes the menu. The repeats of the held key then reach
  // the text box, where they must not send the prompt.
  expect(lookUps).toEqual([])
  await expect.element(box).toHaveValue('a@b hi  there')
  await expect.element(box).toHaveFocus()
  expect(caret()).toBe('a@b hi '.length)
  // A prompt has at most one recipient.
  await press('#')
  await expect.element(option(/Design/)).not.toBeInTheDocument()

  // Backspace removes the "#". The first Enter starts the look-up, and the second must not start
  // another while the composer is blocked.
  await press('{Backspace}{Enter}{Enter}')
  expect([composer.getPrefillState(), lookUps.length, submitted.length]).toEqual(['blocked', 1, 0])
  // The text is read when the channel is known, not when Enter was pressed, so words typed during
  // the look-up are sent too.
  await press('you')
  lookUps[0]?.('found')
  await expect
    .poll(() => submitted)
    .toMatchObject([{ text: 'a@b hi you there', dezarudDestination: { agent: DESK, channelId: 'dm_desk' } }])
  await expect.element(chip('Desk')).not.toBeInTheDocument()
  expect(composer.getPrefillState()).toBe('empty')
})

test('an agent is also found in a text that begins with a slash, but names no skill', async () => {
  await open()
  // While the menu for skills is open, no menu for recipients may open beside it. The path typed
  // next matches no skill, which closes the first menu and makes room for the second.
  await press('/')
  await expect.element(option(/^New/)).toBeVisible()
  await press('reports/june is wrong @')
  await expect.element(option(/^Desk/)).toBeVisible()
})

test('a prompt for a missing recipient keeps its text, and a removed recipient receives nothing', async () => {
  const { composer, given } = await open()
  await press('news #des')
  await option(/Design/).click()
  await press('{Enter}')
  lookUps[0]?.('gone')
  await expect.poll(() => useAppToast().toasts.value[0]?.text).toContain('#Design cannot be reached')
  // The blank that preceded the token is still there, because a failed look-up leaves the text as
  // it was.
  await expect.element(box).toHaveValue('news ')

  // Sending again hides the old error at once, before the second look-up has an answer.
  await press('{Enter}')
  expect(useAppToast().toasts.value).toEqual([])
  // Removes the recipient while the second look-up is still pending. The next Enter then sends the
  // prompt without a recipient instead of waiting.
  await chip('Design').click()
  await press('{Enter}')
  expect(submitted.splice(0)).toMatchObject([{ text: 'news', dezarudDestination: null }])
  await press('more #')
  await option(/Design/).click()
  // This answer belongs to the look-up whose recipient was removed. It arrives after Design was
  // chosen again, and must neither send the new text nor take away the new recipient.
  lookUps[1]?.('found')
  await expect.element(chip('Design')).toBeVisible()
  await expect.poll(() => composer.getPrefillState()).toBe('occupied')

  // A message that joins a running turn would not be posted.
  given.running = true
  await expect.element(page.getByText('The agent can post this once it is done.')).toBeVisible()
  await press('{Enter}')
  given.running = false
  // A team's agent cannot post either.
  given.offerDezarud = false
  await expect.element(chip('Design')).not.toBeInTheDocument()
  // Both look-ups date from before the turn began, so Enter has neither sent the prompt nor asked
  // for the channel.
  expect([lookUps.length, submitted.length]).toEqual([2, 0])
  await press('{Enter}')
  expect(submitted).toMatchObject([{ text: 'more', dezarudDestination: null }])
})

test('a picture that is added while the channel is looked up is sent too', async () => {
  const { composer } = await open()
  await press('news #des')
  await option(/Design/).click()
  await press('{Enter}')
  const clipboardData = new DataTransfer()
  clipboardData.items.add(new File(['no picture'], 'plan.png', { type: 'image/png' }))
  // The look-up is pending at this point, and the upload that the paste starts waits for
  // `finishUpload`.
  box.element().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  lookUps[0]?.('found')
  // The channel is known but the picture is not uploaded, so the prompt stays in the composer.
  // Once the upload is done, the channel is looked up a second time before the prompt goes out.
  await expect.poll(() => composer.getPrefillState()).toBe('occupied')
  finishUpload()
  await expect.poll(() => lookUps).toHaveLength(2)
  lookUps[1]?.('found')
  await expect
    .poll(() => submitted)
    .toMatchObject([{ text: 'news', images: ['https://files.example/plan.png'] }])
})

test('the next user does not see the name of a channel that the previous one could not reach', async () => {
  const { composer } = await open()
  await press('news #des')
  await option(/Design/).click()
  await press('{Enter}')
  expect(composer.getPrefillState()).toBe('blocked')
  // Empties the list, so that the check at the end can only fail because of a toast that came
  // later.
  useAppToast().dismissAll()
  signOut()
  lookUps[0]?.('gone')
  // The composer leaves the blocked state when the look-up has ended, so an error message would
  // have been shown by then.
  await expect.poll(() => composer.getPrefillState()).toBe('occupied')
  expect(useAppToast().toasts.value).toEqual([])
})

test('text for the agent is not posted with a prompt that is on its way to a channel', async () => {
  const { composer } = await open()
  await press('news #des')
  await option(/Design/).click()
  // Taking back nothing must not remove the recipient. The look-up that the next Enter starts
  // shows that it is still chosen.
  composer.takeBack({ text: '', images: [], files: [] })
  // Holds the recipient along with the text, which is why taking it back further below shows the
  // chip again.
  const unsent = composer.readUnsent()
  await press('{Enter}')
  // Text returns to the composer during the look-up. It was meant for the agent, so the recipient
  // is dropped and the answer that follows sends nothing.
  composer.takeBack({ text: 'What do I earn?', images: [], files: [] })
  lookUps[0]?.('found')
  await expect.element(chip('Design')).not.toBeInTheDocument()
  await expect.poll(() => composer.getPrefillState()).toBe('occupied')
  await expect.element(box).toHaveValue('What do I earn?\n\nnews ')
  expect([lookUps.length, submitted]).toEqual([1, []])

  // Does the same as closing and reopening the view.
  composer.prepareHandoff()
  composer.takeBack(unsent)
  await expect.element(chip('Design')).toBeVisible()
  // Replacing the whole text starts another prompt, which must not inherit the recipient.
  composer.setText('Sum up this e-mail')
  await expect.element(chip('Design')).not.toBeInTheDocument()
})

test('a user without channels is told so once for each place in the text', async () => {
  channels = []
  await open()
  await press('#')
  await expect.element(promo).toBeVisible()
  // "#1" still begins at 0, the place for which the explanation was closed, so it stays closed.
  // The next "#" begins at 3 and opens it again.
  await press('{Escape}1')
  await expect.element(promo).not.toBeInTheDocument()
  await expect.element(box).toHaveValue('#1')
  await press(' #')
  await expect.element(promo).toBeVisible()
  await promo.getByRole('button', { name: 'Open Dezarud' }).click()
  await expect.poll(() => opened).toEqual(['https://vedovud.example/dezarud'])
  await expect.element(promo).not.toBeInTheDocument()
  await expect.element(box).toHaveFocus()
  // Only channels are missing. An "@" in the same place offers the agents, although the
  // explanation was closed there.
  await press('{Backspace}@')
  await expect.element(option(/^Desk/)).toBeVisible()
})

test('the button opens the list too, and the next choice replaces the first', async () => {
  await open()
  await press('hi')
  const button = page.getByRole('button', { name: 'Send to Dezarud' })
  // The second round starts with a recipient already chosen. The button must still open the list
  // then, unlike a typed "@" or "#".
  for (const _ of [1, 2]) {
    await button.click()
    await expect.element(page.getByRole('combobox', { name: 'Search by name' })).toHaveFocus()
    await press('{ArrowDown}{Enter}')
    await expect.element(chip('Desk')).toBeVisible()
    await expect.element(box).toHaveFocus()
  }
  // A menu that was opened by the button has no token, so choosing from it deletes nothing from
  // the text.
  await expect.element(box).toHaveValue('hi')
})

test('a user without agents who presses the button sees an explanation that the keyboard can reach', async () => {
  agents = []
  await open()
  const button = page.getByRole('button', { name: 'Send to Dezarud' })
  await button.click()
  await expect.element(promo.getByRole('button', { name: 'Close' })).toHaveFocus()
  await press('{Escape}')
  await expect.element(button).toHaveFocus()
})

test('an input method keeps its keys while the menu is open', async () => {
  await open()
  await press('@')
  await expect.element(option(/^Desk/)).toBeVisible()
  await press('{ArrowDown}')
  // Starts a composition through the DevTools protocol, as an input method does. The character is
  // provisional until text is inserted.
  await cdp().send('Input.imeSetComposition', { text: 'で', selectionStart: 1, selectionEnd: 1 })
  for (const key of ['Enter', 'Escape']) {
    const composed = { key, code: key, windowsVirtualKeyCode: 229 }
    await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...composed })
    await cdp().send('Input.dispatchKeyEvent', { type: 'keyUp', ...composed })
  }
  await cdp().send('Input.insertText', { text: 'De' })
  // The inserted text replaces the provisional character. Had Enter chosen the agent, the token
  // would be gone, and had Escape reached the menu, the list would be closed.
  await expect.element(box).toHaveValue('@De')
  await expect.element(option(/^Desk/)).toBeVisible()
  expect([submitted, lookUps]).toEqual([[], []])
})
