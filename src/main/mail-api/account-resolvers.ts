type ImapProfileResolver = (accountId: string) => string | null
type SenderNameResolver = (accountId: string) => string
type PartIds = Readonly<{ messageId: string; attachmentId: string }>
type PartResolver = (part: PartIds) => PartIds

/** What only the owner of the user's mailboxes knows of them. It installs these when the mailbox opens. */
export const createAccountResolvers = () => {
  let imapProfileOf: ImapProfileResolver = () => null
  let senderNameOf: SenderNameResolver = () => ''
  let presentPartOf: PartResolver = part => part
  return {
    imapProfileOf: (accountId: string) => imapProfileOf(accountId),
    /** The name in From of mail that this device sends itself. */
    senderNameOf: (accountId: string) => senderNameOf(accountId),
    /** The present ids of a file: an IMAP message has a new one after each move, a Gmail draft after each save. */
    presentPartOf: (part: PartIds) => presentPartOf(part),
    installers: {
      setImapProfileResolver(resolver: ImapProfileResolver): void {
        imapProfileOf = resolver
      },
      setSenderNameResolver(resolver: SenderNameResolver): void {
        senderNameOf = resolver
      },
      setPartResolver(resolver: PartResolver): void {
        presentPartOf = resolver
      },
    },
  }
}

export type AccountResolvers = ReturnType<typeof createAccountResolvers>
