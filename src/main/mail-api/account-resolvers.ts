type ImapProfileResolver = (accountId: string) => string | null
type SenderNameResolver = (accountId: string) => string
type MovedMessageResolver = (messageId: string) => string

/** What only the owner of the user's mailboxes knows of them. It installs these when the mailbox opens. */
export const createAccountResolvers = () => {
  let imapProfileOf: ImapProfileResolver = () => null
  let senderNameOf: SenderNameResolver = () => ''
  let movedMessageIdOf: MovedMessageResolver = messageId => messageId
  return {
    imapProfileOf: (accountId: string) => imapProfileOf(accountId),
    /** The name in From of mail that this device sends itself. */
    senderNameOf: (accountId: string) => senderNameOf(accountId),
    /** The present id of an IMAP message, which has another one after each move. */
    movedMessageIdOf: (messageId: string) => movedMessageIdOf(messageId),
    installers: {
      setImapProfileResolver(resolver: ImapProfileResolver): void {
        imapProfileOf = resolver
      },
      setSenderNameResolver(resolver: SenderNameResolver): void {
        senderNameOf = resolver
      },
      setMovedMessageResolver(resolver: MovedMessageResolver): void {
        movedMessageIdOf = resolver
      },
    },
  }
}

export type AccountResolvers = ReturnType<typeof createAccountResolvers>
