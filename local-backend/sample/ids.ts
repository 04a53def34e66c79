import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { imapRfcThreadId } from '#shared/mail/imap-thread-ids.ts'
import { IMAP_MESSAGE_REF_PREFIX } from '#shared/mail/message-ids.ts'
import type { Random } from './random.ts'
import type { SampleMessage } from './records.ts'

type MessageIds = Pick<SampleMessage, 'id' | 'messageId'>

export type IdMaker = Readonly<{
  ofMessage(senderAddress: string): MessageIds
  /** Returns the id of a conversation, which some providers derive from its first message. */
  ofThread(first: MessageIds): string
}>

/** Creates ids in the form of the mailbox's provider. */
export const idMaker = (accountId: string, random: Random): IdMaker => {
  const provider = providerKindFromAccountId(accountId)
  // All ids of an Outlook mailbox have a long common beginning. This shows faults in code that compares only
  // the first letters.
  const root = random.hex(provider === 'outlook' ? 56 : 8)
  let uid = 0
  const newId = () => {
    if (provider === 'gmail') return random.hex(16)
    return provider === 'outlook'
      ? `${root}${random.hex(16)}=`
      : `${IMAP_MESSAGE_REF_PREFIX}v2:${root}:1:${++uid}`
  }
  return {
    ofMessage: senderAddress => ({
      id: newId(),
      messageId: `<${random.hex(24)}@${senderAddress.split('@')[1]}>`,
    }),
    ofThread: ({ id, messageId }) => {
      if (provider === 'gmail') return id
      return provider === 'outlook' ? newId() : `${imapRfcThreadId(accountId, [], null, messageId)}`
    },
  }
}
