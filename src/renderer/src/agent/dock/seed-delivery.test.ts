import { expect, onTestFinished, test } from 'vitest'
import { effectScope, nextTick, shallowReactive, shallowRef } from 'vue'
import type { AgentComposerHandoff, AgentSeedRequest } from '#renderer/core/ports/agent-dock.ts'
import type { ChatViewHandle } from '../chat/chat-context.ts'
import { useSeedDelivery } from './seed-delivery.ts'

const openPanel = (waiting: AgentSeedRequest | null = null) => {
  const slot = shallowReactive({ request: waiting, count: waiting ? 1 : 0 })
  const taken: string[] = []
  const chat = shallowRef<ChatViewHandle | null>(null)
  const showView = (name: string): void => {
    chat.value = { receiveComposerHandoff: ({ question }) => taken.push(`${name}: ${question}`) }
  }
  /** The workspace hears of it with the next render. */
  const forgetRequest = async (): Promise<void> => {
    await nextTick()
    slot.request = null
  }
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  scope.run(() =>
    useSeedDelivery({
      request: () => slot.request,
      requestCount: () => slot.count,
      chat,
      showChat() {},
      begin({ text }) {
        taken.push(`begin: ${text}`)
        showView('new')
      },
      onTaken: () => void forgetRequest(),
    }),
  )
  const seed = (request: AgentSeedRequest): void => {
    slot.request = request
    slot.count++
  }
  const settle = async (): Promise<void> => {
    for (let render = 0; render < 4; render++) await nextTick()
  }
  return { slot, seed, showView, settle, taken }
}

const ask = (question: string): AgentSeedRequest => {
  const continuation: AgentComposerHandoff = { kind: 'send-check', question, title: 'Draft', context: '' }
  return { text: question, continuation }
}

test('of two requests in one render the later begins a conversation, once', async () => {
  const { seed, settle, taken, slot, showView } = openPanel()
  seed({ text: 'Summary of the first' })
  seed({ text: 'Summary of the second' })
  await settle()
  showView('another')
  await settle()
  expect([taken, slot.request]).toEqual([['begin: Summary of the second'], null])
})

test('a question about a draft reaches one view, as soon as there is one, and gives way to a newer question', async () => {
  const { seed, settle, taken, slot, showView } = openPanel(ask('Is it polite?'))
  await settle()
  expect(taken).toEqual([])
  seed(ask('Is it short?'))
  showView('first')
  await settle()
  showView('second')
  await settle()
  expect([taken, slot.request]).toEqual([['first: Is it short?'], null])

  seed(ask('Is it true?'))
  // It is on its way, and has not arrived.
  await Promise.resolve()
  seed(ask('Is it kind?'))
  await settle()
  expect(taken.slice(1)).toEqual(['second: Is it kind?'])
})
