// Checks the logins of IMAP mailboxes at their servers. The two servers of the sample mailbox do not exist:
// for them, the login is compared with one that is known here.

import { SAMPLE_IMAP_LOGIN } from '../../sample/identities.ts'
import type { UserStore } from '../../store/user-store.ts'
import type { ImapLogin } from './imap-accounts.ts'
import { type LoginFailure, type Protocol, tryServerLogin } from './server-logins.ts'

const LOOPBACK_HOST = /^((.+\.)?localhost|127(\.\d+){3}|::1)$/

export const imapLogins = ({ sample }: UserStore) => {
  const named = new Map<string, ImapLogin>(sample ? [[SAMPLE_IMAP_LOGIN.address, SAMPLE_IMAP_LOGIN]] : [])
  const validatedAt = new Map<string, string>()
  let isLoopbackOnly = false

  const tryAt = async (server: Protocol, login: ImapLogin): Promise<LoginFailure | undefined> => {
    const { host } = login[server]
    if (!sample || host !== SAMPLE_IMAP_LOGIN[server].host) {
      if (isLoopbackOnly && !LOOPBACK_HOST.test(host))
        return {
          kind: 'unreachable',
          server,
          reason: 'host_not_found',
          providerMessage: 'Only servers on this machine are tried',
        }
      return tryServerLogin(server, login)
    }
    const right = named.get(login.address)
    const isRight = right?.username === login.username && right.password === login.password
    return isRight ? undefined : { kind: 'refused', server }
  }

  return {
    /**
     * Makes a login known that needs no real server. Discovery then finds its servers too. Tests also use
     * this to change the sample password.
     */
    name: (login: ImapLogin): void => void named.set(login.address, login),
    keepToLoopback(): void {
      isLoopbackOnly = true
    },
    findByDomain: (domain: string): ImapLogin | undefined =>
      [...named.values()].find(({ address }) => address.endsWith(`@${domain}`)),

    tryServer: tryAt,

    /**
     * Tries a login at both servers. Undefined when both accept it. SMTP is tried second, so that a wrong
     * password causes only one failed login.
     */
    async tryLogin(login: ImapLogin): Promise<LoginFailure | undefined> {
      const failure = (await tryAt('imap', login)) ?? (await tryAt('smtp', login))
      if (!failure) validatedAt.set(login.address, new Date().toISOString())
      return failure
    },

    lastValidatedAt: (address: string): string | null => validatedAt.get(address) ?? null,
  }
}
