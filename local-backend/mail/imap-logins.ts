// The backend tries no new login at its mail server. A login is right when the sample or a test has named it here.

import { SAMPLE_IMAP_LOGIN } from '../sample/identities.ts'
import type { UserStore } from '../store/user-store.ts'
import type { ImapLogin } from './imap-accounts.ts'

export const imapLogins = ({ sample }: UserStore) => {
  const named = new Map<string, ImapLogin>(sample ? [[SAMPLE_IMAP_LOGIN.address, SAMPLE_IMAP_LOGIN]] : [])
  const validatedAt = new Map<string, string>()
  return {
    /** Also for a password that was changed at the provider. */
    name: (login: ImapLogin): void => void named.set(login.address, login),
    findByDomain: (domain: string): ImapLogin | undefined =>
      [...named.values()].find(({ address }) => address.endsWith(`@${domain}`)),

    /** "unreachable" for a server at which no login is named. */
    tryLogin({ address, username, password, imap }: ImapLogin): 'accepted' | 'refused' | 'unreachable' {
      const atServer = [...named.values()].filter(login => login.imap.host === imap.host)
      if (atServer.length === 0) return 'unreachable'
      const right = atServer.find(login => login.address === address)
      if (right?.username !== username || right.password !== password) return 'refused'
      validatedAt.set(address, new Date().toISOString())
      return 'accepted'
    },

    lastValidatedAt: (address: string): string | null => validatedAt.get(address) ?? null,
  }
}
