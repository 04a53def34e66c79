// Brings what a workspace hands over into the conversation beside it: each request once, and of several that come together
// only the last.

import { nextTick, type Ref, watch } from 'vue'
import type { AgentSeedRequest } from '#renderer/core/ports/agent-dock.ts'
import type { ChatViewHandle } from '../chat/chat-context.ts'

type Host = Readonly<{
  request: () => AgentSeedRequest | null
  /** Rises with every request. */
  requestCount: () => number
  /** Null until the conversation has a view. */
  chat: Readonly<Ref<ChatViewHandle | null>>
  /** In place of the past conversations. */
  showChat: () => void
  /** Starts a conversation with the request. */
  begin: (request: AgentSeedRequest) => void
  onTaken: () => void
}>

export const useSeedDelivery = ({ request, requestCount, chat, showChat, begin, onTaken }: Host): void => {
  /** The workspace forgets a request only after the next render. Until then another view must not get it again. */
  let continuedCount = 0

  const continueChat = async (
    seed: AgentSeedRequest,
    question: NonNullable<AgentSeedRequest['continuation']>,
  ): Promise<void> => {
    const count = requestCount()
    showChat()
    await nextTick()
    if (request() !== seed || requestCount() !== count || count === continuedCount || !chat.value) return
    continuedCount = count
    chat.value.receiveComposerHandoff(question)
    onTaken()
  }

  const consumeSeed = (): void => {
    const seed = request()
    if (!seed || requestCount() === 0) return
    if (seed.continuation) return void continueChat(seed, seed.continuation)
    begin(seed)
    onTaken()
  }

  watch(requestCount, consumeSeed, { immediate: true })
  watch(chat, view => {
    if (view && request()?.continuation) consumeSeed()
  })
}
