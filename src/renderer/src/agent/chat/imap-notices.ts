// Tells the agent how connecting a mailbox has ended after its question was answered. Each time it is a message of its
// own, so it waits until the agent has finished its turn.

import { watch } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { persistConnectAgainTold } from '../cards/card-records.ts'
import type { ChatContext, ImapNotices } from './chat-context.ts'

type Notice = Readonly<{ kind: 'connected' | 'handed-back'; callId: string; prompt: string; display: string }>

export const useImapNotices = ({
  conversation,
  scrollToEnd,
}: Pick<ChatContext, 'conversation' | 'scrollToEnd'>): ImapNotices => {
  const { busy, executionBlocked } = conversation
  let waiting: readonly Notice[] = []

  const flush = (): void => {
    const [notice, ...later] = waiting
    if (!notice || busy.value || executionBlocked.value) return
    waiting = later
    scrollToEnd()
    conversation.send(notice.prompt, [], [], { displayText: notice.display })
    if (notice.kind === 'connected') persistConnectAgainTold(notice.callId)
  }
  watch([busy, executionBlocked], flush)

  const tell = (notice: Notice): void => {
    // A card that is drawn again reports the same mailbox once more.
    if (waiting.some(({ kind, callId }) => kind === notice.kind && callId === notice.callId)) return
    waiting = [...waiting, notice]
    flush()
  }

  return {
    tellConnected(callId, address) {
      const display = i18n.global.t('agent.imapCard.nowConnected')
      tell({ kind: 'connected', callId, display, prompt: `${display}${addressLine(address)}` })
    },
    /** The facts name the address too. */
    tellHandedBack(callId, address, facts) {
      const display = i18n.global.t('agent.imapCard.needHelp')
      const prompt = `${display}${facts ? `\n\n${facts}` : addressLine(address)}`
      tell({ kind: 'handed-back', callId, display, prompt })
    },
  }
}

const addressLine = (address: string): string => (address ? `\n\naddress: ${address}` : '')
