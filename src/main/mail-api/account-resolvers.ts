type ImapProfileResolver = (accountId: string) => string | null
type SenderNameResolver = (accountId: string) => string
type PartIds = Readonly<{ messageId: string; attachmentId: string }>
type PartResolver = (part: PartIds) => PartIds

/**
 * Facts about accounts that only the mail service knows. It installs these functions when the mailbox opens.
 */
export const createAccountResolvers = () => {
  let imapProfileOf: ImapProfileResolver = () => null
  let senderNameOf: SenderNameResolver = () => ''
  let presentPartOf: PartResolver = part => part
  return {
    imapProfileOf: (accountId: string) => imapProfileOf(accountId),
    /** Returns the sender's name for mail that this device sends directly. */
    senderNameOf: (accountId: string) => senderNameOf(accountId),
    /**
     * Returns the present ids of a file: an IMAP message gets a new one after each move, a Gmail draft after
     * each save.
     */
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
