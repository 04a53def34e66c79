/*
 * Checks the sentences that a user reads after a failed attempt or a lookup. The failures come
 * from the real flow, driven from the preparations to a reported result, so the tests cover how
 * steps and texts fit together. Lookup results are built by hand instead, since discoveryText
 * needs only the state of the lookup.
 */
import { expect, test } from 'vitest'
import type { ImapSmtpDiscovery } from '#shared/types/imap-setup.ts'
import { createImapConnectFlow } from './connect-flow.ts'
import type { ImapConnectFailureDetail } from './connect-flow-types.ts'
import { discoveryText } from './discovery-text.ts'
import { serverWords, shownFailureText } from './failure-texts.ts'

/**
 * Lets an attempt fail the given number of times and returns what the texts are made from. The
 * provider title is the same for "custom", whose texts name the host instead.
 */
const fail = (profile: 'custom' | 'icloud', detail: ImapConnectFailureDetail, times = 1) => {
  const flow = createImapConnectFlow({ initialProfile: profile })
  for (let attempt = 0; attempt < times; attempt++) {
    // After a refused password the flow is back at the preparations, so each round passes through
    // them again. In the form itself these calls change nothing.
    for (const id of Object.keys(flow.snapshot.prepChecked)) flow.setPrepChecked(id, true)
    flow.continueFromPrepare()
    // The password is typed in each round because the flow clears it after a failure. The ports
    // are left at their defaults.
    flow.updateFields({
      email: 'ann@firm.test',
      password: 'x',
      imapHost: 'in.firm.test',
      smtpHost: 'out.firm.test',
    })
    const begun = flow.beginConnect()
    // The detail comes last, so a case can replace the server's message.
    if (begun.ok) flow.finishConnectFailure(begun.generation, { providerMessage: 'No', ...detail })
  }
  return { snapshot: flow.snapshot, profile: flow.getProfile(), providerTitle: 'iCloud Mail' }
}

// An unknown reason falls back to the code, so "unheard_of" with provider_timeout still reads as a
// timeout. For iCloud the text names the provider and no host, because the user has not entered
// one.
test.each([
  [
    'custom',
    { code: 'provider_unreachable', reason: 'host_not_found' },
    'There is no server named in.firm.test. Check the spelling of the IMAP server.',
  ],
  [
    'custom',
    { code: 'provider_timeout', reason: 'unheard_of', server: 'smtp' },
    'out.firm.test does not answer on port 465. Most SMTP servers use port 465 with TLS.',
  ],
  [
    'custom',
    { reason: 'certificate_refused' },
    'This server could not prove that it is in.firm.test, so no password was sent.',
  ],
  [
    'icloud',
    { reason: 'tls_failed', server: 'smtp' },
    'The SMTP server of iCloud Mail cannot be reached. Try again in a moment.',
  ],
  ['custom', { code: 'odd', reason: 'odd' }, 'The mailbox could not be connected. Try again in a moment.'],
  [
    'custom',
    { code: 'provider_rejected' },
    'This login was refused. Check the address, the user name and the password.',
  ],
  ['custom', { code: 'http_429' }, ''],
] as const)('for %s, %j reads "%s"', (profile, detail, text) => {
  expect(shownFailureText(fail(profile, detail))).toBe(text)
})

test('the advice after a failed secure connection never repeats the current settings', () => {
  const adviceFor = (imapPort: string, imapTls: 'implicit' | 'starttls') => {
    const attempt = fail('custom', { reason: 'tls_failed' })
    // The advice is made from the fields in the snapshot, so changing them there is enough.
    const fields = { ...attempt.snapshot.fields, imapPort, imapTls }
    const text = shownFailureText({ ...attempt, snapshot: { ...attempt.snapshot, fields } })
    // Cuts off the first sentence, which names the port, and leaves only the advice.
    return text.replace(/^No secure connection to in.firm.test on port \d+. /, '')
  }
  // Port 993 with TLS is the usual choice already, so the advice is the other port, 143. With
  // STARTTLS it is always port 993. Only TLS on an unusual port such as 2143 gets both
  // suggestions.
  expect([
    adviceFor('993', 'implicit'),
    adviceFor('2143', 'implicit'),
    adviceFor('993', 'starttls'),
    adviceFor('143', 'starttls'),
  ]).toEqual([
    'Try port 143 with STARTTLS.',
    'Choose STARTTLS for this port, or try port 993 with TLS.',
    'Try port 993 with TLS.',
    'Try port 993 with TLS.',
  ])
})

test('a refused password is shown with its reason, also during a pause', () => {
  const detail = { code: 'auth_failed', reason: 'app_password_required' }
  const reason = 'Your provider wants an app password here, not the one you sign in with.'
  expect(shownFailureText(fail('icloud', detail))).toMatch(
    new RegExp(`^The password was not accepted\\. ${reason} Check these steps`),
  )
  // The second refusal for the same address starts the pause, where the reason comes last.
  expect(shownFailureText(fail('icloud', detail, 2))).toMatch(
    new RegExp(`^Two wrong .* start again later\\. ${reason}$`),
  )
})

test('the server’s own message is shown if our text does not explain the failure', () => {
  // An unknown code gets only a general text, so the server's "No" adds something. A refused
  // connection has a text of its own.
  expect(serverWords(fail('custom', { code: 'odd' }))).toBe('No')
  expect(serverWords(fail('custom', { reason: 'connection_refused' }))).toBe('')
})

test('the result of a lookup is summed up in one line', () => {
  const server = { host: 'in.firm.test', port: 993, tls: 'implicit', source: 'dns', verified: true } as const
  // Starts from a result in which nothing was found, so each case names only what matters to it.
  const textFor = (found: Partial<ImapSmtpDiscovery>, applied = false, presetName?: string) => {
    const nothing = {
      profile: null,
      oauthProvider: null,
      hostedBy: null,
      imap: null,
      smtp: null,
      username: null,
    }
    const result = { ...nothing, domain: 'firm.test', kind: 'none', ...found } as const
    return discoveryText({ status: 'done', domain: 'firm.test', result, applied }, presetName)
  }
  // The two empty texts are servers that were found but not filled in, and a preset whose name is
  // not known. With one server missing, the text asks for the other.
  expect([
    textFor({ kind: 'custom', imap: server }, true),
    textFor({ kind: 'custom', imap: server, smtp: server }, true),
    textFor({ kind: 'custom', imap: server, smtp: server }),
    textFor({ kind: 'oauth', oauthProvider: 'google' }),
    textFor({ kind: 'preset', profile: 'icloud' }, false, 'iCloud Mail'),
    textFor({ kind: 'preset', profile: 'icloud' }),
    textFor({ kind: 'unsupported', hostedBy: 'Hoster' }),
  ]).toEqual([
    'Found one server of firm.test. Enter the other one.',
    'Found the servers of firm.test',
    '',
    'firm.test is hosted by Google. Add this mailbox with Google, without a password.',
    'firm.test is a mailbox of iCloud Mail, which has a guided setup.',
    '',
    'Hoster does not offer IMAP for this address.',
  ])
})
