/*
 * Mounts the real composer in a browser page and replaces one chat view with the next, to check
 * which unsent text returns and where. `openChats` supplies a small view around `useUnsentPrompt`,
 * and its `open` closes the current chat, shows another and returns the text in the new box. What
 * a test leaves in the box is therefore kept at the next `open`.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { defineComponent, h, nextTick, shallowReactive, shallowRef } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import { buildEmailRuleCreatorSeed } from '../rules/rule-seeds.ts'
import type { ChatViewProps } from './chat-context.ts'
import type { AgentPromptComposer } from './prompt/composer-state.ts'
import PromptComposer from './prompt/prompt-composer.vue'
import { useUnsentPrompt } from './unsent-prompt.ts'

const box = page.getByRole('textbox', { name: 'Message to the agent' })

/** `sent` is a message that no one has received when the view closes. */
type Chat = ChatViewProps & Readonly<{ sent?: string }>

const NOTHING = { text: '', images: [], files: [] }

const written = (): string => (box.element() as HTMLTextAreaElement).value

const openChats = async () => {
  const { push } = openPageBridge({
    nativeAgent: {
      prewarm: () => ({ success: true, data: true }),
      // The server never answers.
      recentsDelete: () => new Promise<never>(() => {}),
    },
  })
  const shown = shallowReactive({ chat: {} as Chat, number: 0 })
  const ChatView = defineComponent(() => {
    const { sent = '', ...inputs } = shown.chat
    const composer = shallowRef<AgentPromptComposer | null>(null)
    const waiting = shallowRef({ ...NOTHING, text: sent })
    // Stands in for ending a conversation: the message that no one received goes back to the
    // composer. Clearing `waiting` prevents a second return.
    const dispose = () => {
      composer.value?.takeBack(waiting.value)
      waiting.value = NOTHING
    }
    const projectId = shallowRef(inputs.projectId ?? null)
    useUnsentPrompt({ inputs, composer, conversation: { dispose }, projectId })
    return () => h(PromptComposer, { ref: composer })
  })
  // A new key makes Vue unmount the old view and set up a new one, instead of updating it in
  // place.
  showComponent({ setup: () => () => h(ChatView, { key: shown.number }) })
  /** Replaces the current chat. Returns the text in the new composer. */
  const open = async (chat: Chat = {}): Promise<string> => {
    Object.assign(shown, { chat, number: shown.number + 1 })
    // Restoring takes several ticks: the views are swapped, the mounted hook waits for one more,
    // and the composer then renders the text.
    for (let render = 0; render < 4; render++) await nextTick()
    return written()
  }
  return {
    open,
    signOut: () => push('auth', 'onLoggedOut', { reason: 'user_initiated' }),
  }
}

test('unsent text appears once in the next view of the same conversation', async () => {
  const { open } = await openChats()
  await open({ sent: 'Hello' })
  await box.fill('Are you there?')
  expect(await open({ projectId: 'past' })).toBe('')
  await box.fill('And then?')
  // The seed has another wording than its bubble, so it counts as a text of the application and is
  // not kept on closing. A view with a seed does not take waiting text either.
  expect(await open({ seed: 'Sum it up', seedDisplay: 'Summary', sent: 'Sum it up' })).toBe('')
  expect(await open({ seedImages: ['https://pictures.example/plan'] })).toBe('')
  expect(await open()).toBe('Hello\n\nAre you there?')
  // Emptied because closing the view would otherwise keep the restored text again.
  await box.fill('')
  expect(await open({ projectId: 'past' })).toBe('And then?')
  await box.fill('')
  expect([await open(), await open({ projectId: 'past' })]).toEqual(['', ''])
})

// Covers both ways in which the shell learns of a deletion. The bridge never confirms the second,
// so the text may not depend on the server's reply.
test.each<[string, (shell: ReturnType<typeof useNativeAgentShellStore>) => void]>([
  [
    'another device has deleted',
    shell => {
      shell.lastDeletedRecentId = 'gone'
    },
  ],
  ['the user deletes', shell => void shell.deleteRecent('gone')],
])('unsent text from a conversation that %s waits for a new one', async (_, deleteIt) => {
  const { open } = await openChats()
  await open({ projectId: 'gone' })
  await box.fill('Half a thought')
  deleteIt(useNativeAgentShellStore())
  expect(await open()).toBe('Half a thought')
})

test('text that is still waiting is not replaced by text from a view that has not shown it', async () => {
  const { open } = await openChats()
  await open()
  await box.fill('Plan my trip')
  await open({ seed: 'Sum it up', seedDisplay: 'Summary' })
  await box.fill('Only last week')
  // Both prompts belong to the next new conversation and appear in the order in which their views
  // were closed.
  expect(await open()).toBe('Plan my trip\n\nOnly last week')
})

test.each([
  ['about an e-mail', 'Thank her', 'Thank her\n\nAbout this email thread:\nSubject: Lamps'],
  ['for a new rule', 'File bills', buildEmailRuleCreatorSeed('File bills')],
])(
  "text %s counts as the user's own, although its bubble shows only what they have typed",
  async (_, typed, seed) => {
    const { open } = await openChats()
    // Nothing is typed into the box, so the text can only come from the message that is returned
    // on closing.
    await open({ seed, seedDisplay: typed, sent: typed })
    expect(await open()).toBe(typed)
  },
)

test('the next user does not see it', async () => {
  const { open, signOut } = await openChats()
  await open()
  await box.fill('My salary')
  await open({ projectId: 'past' })
  await box.fill('My address')
  // One text is already stored, and the other is still in the open composer, whose view closes
  // only after the sign-out. Neither may appear.
  signOut()
  expect([await open(), await open({ projectId: 'past' })]).toEqual(['', ''])
})
