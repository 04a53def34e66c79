import type { MailCredentials } from '#main/mail-api/direct/runtime/mail-credentials.ts'
import { imapAccountIdOf } from '#shared/mail/account-ids.ts'
import type { ImapProfile } from '#shared/mail/imap-profiles.ts'
import { keptRecords } from '../../store/kept.ts'
import type { UserStore } from '../../store/user-store.ts'
import { imapPasswords } from './imap-passwords.ts'

export type MailServer = Readonly<{ host: string; port: number; tls: 'implicit' | 'starttls' }>

/** A mailbox on a real mail server. The backend only stores its login, not its mail. */
export type ImapAccount = Readonly<{
  accountId: string
  address: string
  profile: ImapProfile
  imap: MailServer
  smtp: MailServer
  username: string
  /** Increases with each new login, from 1 on, so that devices notice when theirs is outdated. */
  credentialGeneration: number
}>

export type ImapLogin = Pick<ImapAccount, 'address' | 'imap' | 'smtp' | 'username'> &
  Readonly<{ password: string; profile?: ImapProfile }>

const keptAccounts = keptRecords<ImapAccount>('imap-account')

export const imapAccounts = (store: UserStore) => {
  const kept = store.of(keptAccounts)
  const passwords = store.of(imapPasswords)
  return {
    all: kept.all,
    find: kept.get,

    /** Adds an account, or stores a new login for the one with the same address. */
    put({ address, profile = 'custom', imap, smtp, username, password }: ImapLogin): ImapAccount {
      const accountId = imapAccountIdOf(address)
      const credentialGeneration = (kept.get(accountId)?.credentialGeneration ?? 0) + 1
      const account = { accountId, address, profile, imap, smtp, username, credentialGeneration }
      kept.set(accountId, account)
      passwords.set(accountId, password)
      return account
    },

    passwordOf: passwords.find,

    remove(accountId: string): boolean {
      passwords.delete(accountId)
      return kept.delete(accountId)
    },
  }
}

/** Returns the credentials in the form that devices and the connection code expect. */
export const credentialsOf = (account: ImapAccount, password: string): MailCredentials => ({
  account_id: account.accountId,
  email: account.address,
  profile: account.profile,
  username: account.username,
  password,
  credential_generation: account.credentialGeneration,
  preset_revision: 1,
  imap: account.imap,
  smtp: account.smtp,
  search_scope: 'full',
  sync_window: 'full',
  charset_hints: [],
})
