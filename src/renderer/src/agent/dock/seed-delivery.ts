// Passes the requests of a workspace on to the conversation beside it. Each request is delivered once, and of several
// simultaneous ones only the last.

import { nextTick, type Ref, watch } from 'vue'
import type { AgentSeedRequest } from '#renderer/core/ports/agent-dock.ts'
import type { ChatViewHandle } from '../chat/chat-context.ts'

type Host = Readonly<{
  request: () => AgentSeedRequest | null
  /** Increases with every request. */
  requestCount: () => number
  /** Null until the view of the conversation exists. */
  chat: Readonly<Ref<ChatViewHandle | null>>
  /** Closes the list of past conversations. */
  showChat: () => void
  /** Starts a conversation with the request. */
  begin: (request: AgentSeedRequest) => void
  onTaken: () => void
}>

export const useSeedDelivery = ({ request, requestCount, chat, showChat, begin, onTaken }: Host): void => {
  /**
   * The request that was delivered last. The workspace clears it only after the next render, and until then a new view must
   * not receive it again.
   */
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
