// A conversation over the running application's window, on its real bridge, drawn only as far as proposals of rules for the
// mailbox need it. `inbox-rules-window.ts` puts this into the page and drives it.

import { until } from '@vueuse/core'
import { createPinia, setActivePinia } from 'pinia'
import { type App, createApp, h } from 'vue'
import { aggregateBlocks } from '#renderer/agent/blocks/aggregate.ts'
import InboxRulesCard from '#renderer/agent/inbox-rules/inbox-rules-card.vue'
import InboxRulesReceipt from '#renderer/agent/inbox-rules/inbox-rules-receipt.vue'
import { hideInboxRulesBlocks, inboxRulesCardHostKey } from '#renderer/agent/inbox-rules/proposal.ts'
import { useInboxRules } from '#renderer/agent/inbox-rules/use-inbox-rules.ts'
import { useConversation } from '#renderer/agent/session/use-conversation.ts'
import AssistantAnswer from '#renderer/agent/transcript/assistant-answer.vue'
import { i18n, initI18n } from '#renderer/core/i18n/i18n.ts'

type Conversation = ReturnType<typeof useConversation>

const place = document.body.appendChild(document.createElement('main'))
place.className = 'pane'
place.style.cssText =
  'position: fixed; inset: 0 0 0 auto; inline-size: 540px; z-index: 9; overflow: auto; padding: 16px 24px'

let app: App | undefined
let shown: Conversation | undefined

/** In the place of the conversation before. */
const open = (): Conversation => {
  app?.unmount()
  shown?.dispose()
  const transcript = {
    setup() {
      const conversation = useConversation({ conversationContext: () => rules.agentContext() })
      const { projectId: scope, messages, busy: streaming } = conversation
      const rules = useInboxRules({ scope, messages, streaming })
      conversation.subscribe()
      shown = conversation
      return () => {
        const blocks = aggregateBlocks(messages.value)
        const hostKey = inboxRulesCardHostKey(blocks, rules.draft)
        return blocks.map(block =>
          block.type === 'prose'
            ? h('article', { key: block.key, style: 'display: grid; gap: 12px; margin-block: 12px' }, [
                h(AssistantAnswer, { content: hideInboxRulesBlocks(block.content) }),
                block.key === hostKey &&
                  h(InboxRulesCard, { inline: true, rules, updating: streaming.value }),
                rules.receiptsFor(block.msgId, block.content).map(batch => h(InboxRulesReceipt, { batch })),
              ])
            : null,
        )
      }
    },
  }
  app = createApp(transcript)
  app.use(createPinia()).use(i18n).mount(place)
  if (!shown) throw new Error('The conversation did not open')
  return shown
}

const host = {
  /** Begins a conversation. Settles at the end of its first turn with the id of its project. */
  async play(prompt: string): Promise<string | null> {
    const conversation = open()
    conversation.startNew(prompt)
    await until(conversation.busy).toBe(false)
    return conversation.projectId.value
  },

  /** In the open conversation. Settles at the end of the turn. */
  async say(prompt: string): Promise<void> {
    if (!shown) throw new Error('No conversation is open')
    shown.send(prompt)
    await until(shown.busy).toBe(false)
  },

  async reopen(projectId: string): Promise<void> {
    const conversation = open()
    await conversation.resumeProject(projectId)
    await until(conversation.status).toBe('ready')
  },
}

setActivePinia(createPinia())
void initI18n()
Object.assign(window, { inboxRulesHost: host })
