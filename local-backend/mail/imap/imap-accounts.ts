import { imapAccountIdOf } from '#shared/mail/account-ids.ts'
import type { ImapProfile } from '#shared/mail/imap-profiles.ts'
import { keptRecords } from '../../store/kept.ts'
import type { UserStore } from '../../store/user-store.ts'

export type MailServer = Readonly<{ host: string; port: number; tls: 'implicit' | 'starttls' }>

/** A mailbox on a real mail server. The backend knows how to get in; the mail stays there. */
export type ImapAccount = Readonly<{
  accountId: string
  address: string
  profile: ImapProfile
  imap: MailServer
  smtp: MailServer
  username: string
  /** Begins at 1 and rises with each new login, by which devices notice that theirs is old. */
  credentialGeneration: number
}>

export type ImapLogin = Pick<ImapAccount, 'address' | 'imap' | 'smtp' | 'username'> &
  Readonly<{ password: string; profile?: ImapProfile }>

const keptAccounts = keptRecords<ImapAccount>('imap-account')

export const imapAccounts = (store: UserStore) => {
  const kept = store.of(keptAccounts)
  const passwords = new Map<string, string>()
  return {
    all: kept.all,
    find: kept.get,

    /** Adds the account, or gives the one of that address a new login. */
    put({ address, profile = 'custom', imap, smtp, username, password }: ImapLogin): ImapAccount {
      const accountId = imapAccountIdOf(address)
      const credentialGeneration = (kept.get(accountId)?.credentialGeneration ?? 0) + 1
      const account = { accountId, address, profile, imap, smtp, username, credentialGeneration }
      kept.set(accountId, account)
      passwords.set(accountId, password)
      return account
    },

    /** Passwords are in memory only: after a restart an account has none. */
    passwordOf: (accountId: string): string | undefined => passwords.get(accountId),

    remove(accountId: string): boolean {
      passwords.delete(accountId)
      return kept.delete(accountId)
    },
  }
}
