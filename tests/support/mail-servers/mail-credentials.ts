import { readFileSync } from 'node:fs'
import { setDefaultCACertificates } from 'node:tls'
import { inject } from 'vitest'
import type { MailCredentials, MailEndpoint } from '#main/mail-api/direct/runtime/mail-credentials.ts'

/** A Dovecot account, or one of the scripted servers. */
type Server = Readonly<{ host: string; port: number; tlsPort: number; address?: string; password?: string }>

/** Makes the TLS connections of this test file trust the test servers. */
export const trustTestAuthority = (): void =>
  setDefaultCACertificates([readFileSync(inject('certificates').authority, 'utf8')])

export const endpointOf = ({ host, port, tlsPort }: Server, tls: MailEndpoint['tls']): MailEndpoint => ({
  host,
  port: tls === 'implicit' ? tlsPort : port,
  tls,
})

/** Creates credentials for servers that do not exist. */
export const exampleCredentials = (changes: Partial<MailCredentials> = {}): MailCredentials => ({
  account_id: 'imap-ada@mail.test',
  email: 'ada@mail.test',
  profile: 'custom',
  username: 'ada@mail.test',
  password: 'correct horse',
  credential_generation: 1,
  preset_revision: 0,
  imap: { host: 'imap.mail.test', port: 993, tls: 'implicit' },
  smtp: { host: 'smtp.mail.test', port: 587, tls: 'starttls' },
  search_scope: 'full',
  sync_window: 'full',
  charset_hints: [],
  ...changes,
})

/** Creates credentials for a server, as the backend would return them. */
export const credentialsFor = (server: Server, tls: MailEndpoint['tls'] = 'implicit'): MailCredentials => {
  const example = exampleCredentials()
  const { address = example.email, password = example.password } = server
  const imap = endpointOf(server, tls)
  return { ...example, account_id: `imap-${address}`, email: address, username: address, password, imap }
}
