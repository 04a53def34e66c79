type ImapProfileResolver = (accountId: string) => string | null
type SenderNameResolver = (accountId: string) => string

/** What only the owner of the user's accounts knows of them. It installs these when the mailbox opens. */
export const createAccountResolvers = () => {
  let imapProfileOf: ImapProfileResolver = () => null
  let senderNameOf: SenderNameResolver = () => ''
  return {
    imapProfileOf: (accountId: string) => imapProfileOf(accountId),
    /** The name in From of mail that this device sends itself. */
    senderNameOf: (accountId: string) => senderNameOf(accountId),
    installers: {
      setImapProfileResolver(resolver: ImapProfileResolver): void {
        imapProfileOf = resolver
      },
      setSenderNameResolver(resolver: SenderNameResolver): void {
        senderNameOf = resolver
      },
    },
  }
}

export type AccountResolvers = ReturnType<typeof createAccountResolvers>
