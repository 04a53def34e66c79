import { expect, onTestFinished, test } from 'vitest'
import { effectScope, nextTick, shallowReactive, shallowRef } from 'vue'
import type { AgentComposerHandoff, AgentSeedRequest } from '#renderer/core/ports/agent-dock.ts'
import type { ChatViewHandle } from '../chat/chat-context.ts'
import { useSeedDelivery } from './seed-delivery.ts'

const openPanel = (waiting: AgentSeedRequest | null = null) => {
  // A waiting request needs a count of 1, because a count of 0 is treated as no request at all.
  const slot = shallowReactive({ request: waiting, count: waiting ? 1 : 0 })
  const taken: string[] = []
  const chat = shallowRef<ChatViewHandle | null>(null)
  const showView = (name: string): void => {
    chat.value = { receiveComposerHandoff: ({ question }) => taken.push(`${name}: ${question}`) }
  }
  /** The workspace clears the request with the next render. */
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
    // The watcher, the wait before a question is handed over and the clearing of the request
    // follow one another over several ticks, so a single one would be too few.
    for (let render = 0; render < 4; render++) await nextTick()
  }
  return { slot, seed, showView, settle, taken }
}

const ask = (question: string): AgentSeedRequest => {
  const continuation: AgentComposerHandoff = { kind: 'send-check', question, title: 'Draft', context: '' }
  return { text: question, continuation }
}

test('of two requests in one render, only the later one begins a conversation', async () => {
  const { seed, settle, taken, slot, showView } = openPanel()
  seed({ text: 'Summary of the first' })
  seed({ text: 'Summary of the second' })
  await settle()
  showView('another')
  await settle()
  expect([taken, slot.request]).toEqual([['begin: Summary of the second'], null])
})

test('a question about a draft is delivered once, as soon as there is a view, and a newer question replaces it', async () => {
  const { seed, settle, taken, slot, showView } = openPanel(ask('Is it polite?'))
  await settle()
  expect(taken).toEqual([])
  // The new count and the new view each trigger a delivery in the same flush. The second one finds
  // its count already delivered and stops, so the question arrives once.
  seed(ask('Is it short?'))
  showView('first')
  await settle()
  showView('second')
  await settle()
  expect([taken, slot.request]).toEqual([['first: Is it short?'], null])

  seed(ask('Is it true?'))
  // The first question is on its way, but has not arrived.
  await Promise.resolve()
  // The earlier delivery is still waiting for its tick. When it resumes, the request and the count
  // have both changed, so it gives up.
  seed(ask('Is it kind?'))
  await settle()
  expect(taken.slice(1)).toEqual(['second: Is it kind?'])
})
