// Connects, checks and removes IMAP mailboxes. For the sample user, the agent helps when this fails.

import { z } from 'zod'
import { imapAccountIdOf } from '#shared/mail/account-ids.ts'
import { emailDomain, GMAIL_DOMAINS, isConsumerMsaAddress } from '#shared/mail/addresses.ts'
import { imapAwarenessProfileOf } from '#shared/mail/imap-awareness.ts'
import { IMAP_PROFILES, type ImapProfile, imapProfileLabel } from '#shared/mail/imap-profiles.ts'
import { scriptedAgent } from '../../agent/scripted-agent.ts'
import { type Answer, json, ok } from '../../answers.ts'
import { accountRecord } from '../../mail/account-record.ts'
import { accountTroubles, findAccount, removeAccount } from '../../mail/accounts.ts'
import { type ImapLogin, imapAccounts, type MailServer } from '../../mail/imap/imap-accounts.ts'
import { imapLogins } from '../../mail/imap/imap-logins.ts'
import { imapPasswords } from '../../mail/imap/imap-passwords.ts'
import { findPreset, IMAP_PRESETS, type ImapPreset } from '../../mail/imap/imap-presets.ts'
import type { LoginFailure } from '../../mail/imap/server-logins.ts'
import { noSuchImapAccount, setupFailure } from '../../mail/imap/setup-failures.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { userRoute } from '../../router.ts'
import { MAILBOX_CALENDAR_SERVER } from '../../sample/calendars/sources.ts'
import { SAMPLE_IMAP_LOGIN } from '../../sample/identities.ts'
import type { UserStore } from '../../store/user-store.ts'

const IMAP_SMTP = '/api/vu-zodar/mailbox/imap-smtp'

/**
 * Refuses line breaks, because the protocols of mail servers end a command at one. Without the m
 * flag, ^ and $ stand for the ends of the whole text, so a break in the middle is found as well.
 */
const oneLine = (longest: number) =>
  z
    .string()
    .min(1)
    .max(longest)
    .regex(/^[^\r\n]*$/)

/**
 * The steps run in this order: length and line breaks are checked on the text as typed, then it is
 * trimmed and put in lower case, and the last pattern sees the result. Spaces around an address
 * are therefore accepted, while a line break after it is not.
 */
const Address = oneLine(320)
  .trim()
  .toLowerCase()
  .regex(/^[^\s@]+@[^\s@]+$/)
const Server = z.object({
  host: oneLine(253),
  port: z.int().min(1).max(65_535),
  tls: z.enum(['implicit', 'starttls']),
})

const Discover = z.object({ email: Address })
/**
 * The password is not trimmed, since spaces can belong to it. The schema lets custom be absent
 * even when the profile is "custom"; the route answers that case itself.
 */
const Connect = z.object({
  profile: z.enum(IMAP_PROFILES),
  email: z.string(),
  username: oneLine(320),
  password: oneLine(1024),
  custom: z.object({ imap: Server, smtp: Server }).optional(),
})
const HandOff = z.object({ agent: z.literal('vedovud'), email: Address, prompt: z.string().min(1) })

const LOGIN_FAILURES = {
  refused: { httpStatus: 401, code: 'auth_failed', message: 'The mail server has refused the login' },
  throttled: { httpStatus: 503, code: 'provider_unavailable', message: 'The mail server takes no login now' },
  unreachable: { httpStatus: 502, code: 'provider_unavailable', message: 'The mail server was not reached' },
} as const

/**
 * The two flags are derived from the kind of failure. A refused login is not worth repeating
 * unchanged, and an unreachable server has not seen the login at all. A throttled one gives 503
 * with both retryable and login_attempted true.
 */
const loginFailure = ({ kind, server, reason, providerMessage }: LoginFailure): Answer => {
  const { httpStatus, code, message } = LOGIN_FAILURES[kind]
  return setupFailure(httpStatus, code, message, {
    server,
    reason,
    provider_message: providerMessage,
    retryable: kind !== 'refused',
    login_attempted: kind !== 'unreachable',
  })
}

/**
 * The calendar is added just for the sample user's own profile. In the other cases the spread
 * value is false or undefined, which adds no field.
 */
const presetRecord = (store: UserStore, { profile, imap, smtp, helpUrl }: ImapPreset) => ({
  profile,
  revision: 1,
  display_name: imapProfileLabel(profile),
  help_url: helpUrl,
  credential_kind: 'app_password',
  username_hint: 'email',
  imap,
  smtp,
  ...(store.sample &&
    profile === SAMPLE_IMAP_LOGIN.profile && {
      calendar: { protocol: 'caldav', host: MAILBOX_CALENDAR_SERVER.host, port: 443 },
    }),
})

/** Finds the servers for an address. A known mailbox keeps its own. */
const findServers = (store: UserStore, address: string, profile: ImapProfile) => {
  // A stored account comes before the sample login, and either counts only if its profile is the
  // one asked for. Someone who switches to another profile thus gets the servers of that preset,
  // not the old ones. The result is undefined if there is no such preset.
  const isSample = store.sample !== undefined && address === SAMPLE_IMAP_LOGIN.address
  const known =
    store.of(imapAccounts).find(imapAccountIdOf(address)) ?? (isSample ? SAMPLE_IMAP_LOGIN : undefined)
  return known?.profile === profile ? known : findPreset(profile)
}

const findOauthProvider = (email: string): 'google' | 'microsoft' | undefined => {
  if (GMAIL_DOMAINS.some(known => known === emailDomain(email))) return 'google'
  return isConsumerMsaAddress({ email }) ? 'microsoft' : undefined
}

const foundServer = (server: MailServer) => ({ ...server, source: 'autoconfig', verified: true })

const GMAIL_SERVERS = {
  kind: 'custom',
  imap: foundServer({ host: 'imap.gmail.com', port: 993, tls: 'implicit' }),
  smtp: foundServer({ host: 'smtp.gmail.com', port: 465, tls: 'implicit' }),
  username: 'email',
} as const

/**
 * Tries the sources from the most to the least specific: the provider's own sign-in, a preset for
 * the address, then servers known from a login at the same domain. The first match wins, and kind
 * "none" means that the user has to enter the servers.
 */
const discover = (store: UserStore, email: string) => {
  const domain = emailDomain(email)
  const oauthProvider = findOauthProvider(email)
  // The sign-in of these providers leads only to sample mailboxes. Gmail also accepts an app password,
  // Microsoft does not.
  if (oauthProvider && store.sample) return { kind: 'oauth', oauth_provider: oauthProvider }
  if (oauthProvider) return oauthProvider === 'google' ? GMAIL_SERVERS : { kind: 'none' }
  const preset = findPreset(imapAwarenessProfileOf(email))
  if (preset) return { kind: 'preset', profile: preset.profile }
  const known = store.of(imapLogins).findByDomain(domain)
  if (!known) return { kind: 'none' }
  // Derives the form of the user name from the known login: one with an @ suggests the full
  // address, one such as "ada" the part before it.
  const username = known.username.includes('@') ? 'email' : 'local_part'
  return { kind: 'custom', imap: foundServer(known.imap), smtp: foundServer(known.smtp), username }
}

/**
 * The server decides this, not the address, so a login at the sample host counts as the sample
 * mailbox whichever profile was chosen.
 */
const isSampleMailbox = (store: UserStore, { imap }: ImapLogin): boolean =>
  store.sample !== undefined && imap.host === SAMPLE_IMAP_LOGIN.imap.host

/** Returns the stored login. Undefined when the password was lost in a restart. */
const storedLogin = (store: UserStore, accountId: string): ImapLogin | undefined => {
  const accounts = store.of(imapAccounts)
  const account = accounts.find(accountId)
  // The caller must have made sure that the id belongs to an IMAP account. One that is not stored
  // here is then taken for the sample mailbox, whose login is fixed.
  if (!account) return SAMPLE_IMAP_LOGIN
  const password = accounts.passwordOf(accountId)
  return password ? { ...account, password } : undefined
}

export default [
  userRoute(`GET ${IMAP_SMTP}/presets`, (_request, store) =>
    ok({
      presets: IMAP_PRESETS.map(preset => presetRecord(store, preset)),
      agent_handoff: store.sample !== undefined,
      agent_handoff_free: store.sample !== undefined,
    }),
  ),

  /**
   * Creates a conversation in which the agent helps with a failed setup. The agent starts when it is opened.
   */
  userRoute(`POST ${IMAP_SMTP}/agent-handoff`, (request, store) => {
    // The presets route announces the handoff under the same condition, so the two have to change
    // together.
    if (!store.sample) return json({ detail: 'Not Found' }, 404)
    const { email, prompt } = request.readBody(HandOff)
    const project = { type: 'vedovud_agent', name: email, sessionState: {}, firstQuestion: prompt }
    return ok({ project_id: store.of(scriptedAgent).projects.create(project).id })
  }),

  userRoute(`POST ${IMAP_SMTP}/discover`, (request, store) => {
    const { email } = request.readBody(Discover)
    return ok({ discovery: { domain: emailDomain(email), ...discover(store, email) } })
  }),

  userRoute(`POST ${IMAP_SMTP}/accounts`, async (request, store) => {
    const { profile, email, username, password, custom } = request.readBody(Connect)
    // The address is checked separately, because the user has typed it. The general refusal of a body would
    // look like a temporary server problem.
    const { data: address } = Address.safeParse(email)
    // From here on the normalised address is used, so the account id does not depend on capitals
    // or outer spaces in what was typed.
    if (!address) return setupFailure(422, 'invalid_request', 'This is no address')
    const servers = profile === 'custom' ? custom : findServers(store, address, profile)
    if (!servers) return setupFailure(422, 'invalid_request', 'No servers are known for this profile')
    const login = { profile, address, username, password, imap: servers.imap, smtp: servers.smtp }
    // Preparing the password store starts before the login and is awaited after it, so the two
    // waits overlap. A failed login is answered without waiting for the store, but put must not
    // run before it is ready.
    const keyIsOpen = store.of(imapPasswords).prepare()
    const failure = await store.of(imapLogins).tryLogin(login)
    if (failure) return loginFailure(failure)
    await keyIsOpen

    const accountId = imapAccountIdOf(address)
    // The sample mailbox is only connected again, and its login is not put among the stored
    // accounts. That is why storedLogin has a case for an account it cannot find.
    if (isSampleMailbox(store, login)) store.of(mailboxes).reconnect(accountId)
    else store.of(imapAccounts).put(login)
    // Reached only after a successful login, which shows that an earlier trouble with this account
    // is over.
    store.of(accountTroubles).delete(accountId)
    return ok({ account: accountRecord(store, { accountId, provider: 'imap', address }) })
  }),

  userRoute(`POST ${IMAP_SMTP}/accounts/{accountId}/verify`, async ({ parameters: { accountId } }, store) => {
    // Also turns away ids of Gmail and Outlook accounts, which have no login to test here.
    if (findAccount(store, accountId)?.provider !== 'imap') return noSuchImapAccount()
    const login = storedLogin(store, accountId)
    if (!login) return setupFailure(503, 'credential_unavailable', 'The password is no longer known')
    // Tests the login as it is stored. A failure is reported but changes neither the account nor
    // its password.
    const failure = await store.of(imapLogins).tryLogin(login)
    if (failure) return loginFailure(failure)
    store.of(accountTroubles).delete(accountId)
    return ok({ verified: true })
  }),

  userRoute(`DELETE ${IMAP_SMTP}/accounts/{accountId}`, ({ parameters: { accountId } }, store) => {
    // Without this check, the route would also remove accounts of other providers, because
    // removeAccount is given nothing but the id.
    if (findAccount(store, accountId)?.provider !== 'imap') return noSuchImapAccount()
    return ok({ removed: removeAccount(store, accountId) })
  }),
]
