// Tells the agent how connecting an account has ended after its question was answered. Each result is a separate message,
// sent when the agent has finished its turn.

import { watch } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { persistConnectAgainTold } from '../cards/card-records.ts'
import type { ChatContext, ImapNotices } from './chat-context.ts'

type Notice = Readonly<{ callId: string; prompt: string; displayText: string }>

export const useImapNotices = ({
  conversation,
  scrollToEnd,
}: Pick<ChatContext, 'conversation' | 'scrollToEnd'>): ImapNotices => {
  const { busy, executionBlocked } = conversation
  /**
   * Messages about connected accounts. If the view closes before they are sent, the cards report them again to the next view.
   */
  let waiting: readonly Notice[] = []

  const flush = (): void => {
    const [notice, ...later] = waiting
    if (!notice || busy.value || executionBlocked.value) return
    waiting = later
    const { callId, prompt, displayText } = notice
    scrollToEnd()
    conversation.send(prompt, [], [], { displayText })
    persistConnectAgainTold(callId)
  }
  watch([busy, executionBlocked], flush)

  return {
    reportConnected(callId, address) {
      // A card reports its account again when it is redrawn.
      if (waiting.some(notice => notice.callId === callId)) return
      const displayText = i18n.global.t('agent.imapCard.nowConnected')
      waiting = [...waiting, { callId, displayText, prompt: `${displayText}${addressLine(address)}` }]
      flush()
    },
    /** Sent at once, so that the user sees the request while it waits for the agent. `facts` already contains the address. */
    reportHandedBack(address, facts) {
      const displayText = i18n.global.t('agent.imapCard.needHelp')
      const prompt = `${displayText}${facts ? `\n\n${facts}` : addressLine(address)}`
      scrollToEnd()
      conversation.send(prompt, [], [], { displayText, returnsWhole: true })
    },
  }
}

const addressLine = (address: string): string => (address ? `\n\naddress: ${address}` : '')
