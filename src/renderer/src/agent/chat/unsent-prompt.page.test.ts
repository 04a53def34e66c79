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

/** `sent` has reached nobody when the view closes. */
type Chat = ChatViewProps & Readonly<{ sent?: string }>

const NOTHING = { text: '', images: [], files: [] }

const written = (): string => (box.element() as HTMLTextAreaElement).value

const openChats = async () => {
  const { push } = openPageBridge({
    nativeAgent: {
      prewarm: () => ({ success: true, data: true }),
      // The server takes its time.
      recentsDelete: () => new Promise<never>(() => {}),
    },
  })
  const shown = shallowReactive({ chat: {} as Chat, number: 0 })
  const ChatView = defineComponent(() => {
    const { sent = '', ...inputs } = shown.chat
    const composer = shallowRef<AgentPromptComposer | null>(null)
    const waiting = shallowRef({ ...NOTHING, text: sent })
    const dispose = () => {
      composer.value?.takeBack(waiting.value)
      waiting.value = NOTHING
    }
    const projectId = shallowRef(inputs.projectId ?? null)
    useUnsentPrompt({ inputs, composer, conversation: { dispose }, projectId })
    return () => h(PromptComposer, { ref: composer })
  })
  showComponent({ setup: () => () => h(ChatView, { key: shown.number }) })
  /** In the place of the chat before. Answers what stands in its composer. */
  const open = async (chat: Chat = {}): Promise<string> => {
    Object.assign(shown, { chat, number: shown.number + 1 })
    for (let render = 0; render < 4; render++) await nextTick()
    return written()
  }
  return {
    open,
    signOut: () => push('auth', 'onLoggedOut', { reason: 'user_initiated' }),
  }
}

test('what nobody has got is in the next view of the same conversation, once', async () => {
  const { open } = await openChats()
  await open({ sent: 'Hello' })
  await box.fill('Are you there?')
  expect(await open({ projectId: 'past' })).toBe('')
  await box.fill('And then?')
  expect(await open({ seed: 'Sum it up', seedDisplay: 'Summary', sent: 'Sum it up' })).toBe('')
  expect(await open({ seedImages: ['https://pictures.example/plan'] })).toBe('')
  expect(await open()).toBe('Hello\n\nAre you there?')
  await box.fill('')
  expect(await open({ projectId: 'past' })).toBe('And then?')
  await box.fill('')
  expect([await open(), await open({ projectId: 'past' })]).toEqual(['', ''])
})

test.each<[string, (shell: ReturnType<typeof useNativeAgentShellStore>) => void]>([
  [
    'another device has deleted',
    shell => {
      shell.lastDeletedRecentId = 'gone'
    },
  ],
  ['the user deletes', shell => void shell.deleteRecent('gone')],
])('what was being written in a conversation that %s waits in a new one', async (_, deleteIt) => {
  const { open } = await openChats()
  await open({ projectId: 'gone' })
  await box.fill('Half a thought')
  deleteIt(useNativeAgentShellStore())
  expect(await open()).toBe('Half a thought')
})

test('words that still wait are not lost to those of a view that has not shown them', async () => {
  const { open } = await openChats()
  await open()
  await box.fill('Plan my trip')
  await open({ seed: 'Sum it up', seedDisplay: 'Summary' })
  await box.fill('Only last week')
  expect(await open()).toBe('Plan my trip\n\nOnly last week')
})

test.each([
  ['about an e-mail', 'Thank her', 'Thank her\n\nAbout this email thread:\nSubject: Lamps'],
  ['for a new rule', 'File bills', buildEmailRuleCreatorSeed('File bills')],
])(
  'words %s are those of the user, though their bubble shows no more than they have typed',
  async (_, typed, seed) => {
    const { open } = await openChats()
    await open({ seed, seedDisplay: typed, sent: typed })
    expect(await open()).toBe(typed)
  },
)

test('the next user finds nothing of it', async () => {
  const { open, signOut } = await openChats()
  await open()
  await box.fill('My salary')
  await open({ projectId: 'past' })
  await box.fill('My address')
  signOut()
  expect([await open(), await open({ projectId: 'past' })]).toEqual(['', ''])
})
