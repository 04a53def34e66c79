// The server of the sample user's IMAP mailbox: a local Dovecot that runs as long as the development task.

import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdirSync, mkdtempDisposableSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { ImapFlow } from 'imapflow'
import type { ImapLogin } from '#local-backend/mail/imap/imap-accounts.ts'
import { SAMPLE_IMAP_LOGIN } from '#local-backend/sample/identities.ts'
import type { SampleFolder, SampleMessage } from '#local-backend/sample/records.ts'
import { type Certificates, createCertificates } from '#tests/support/mail-servers/certificates.ts'
import { startDovecot } from '#tests/support/mail-servers/dovecot.ts'
import { composeRawMessage } from './raw-message.ts'

export type SampleImapServer = AsyncDisposable &
  Readonly<{
    login: ImapLogin
    certificates: Certificates
    /**
     * The value for `NODE_EXTRA_CA_CERTS`: a file with this server's certificate authority and those that the
     * variable named before.
     */
    authoritiesFile: string
    createFolders(folders: readonly SampleFolder[]): Promise<void>
    /** Adds the messages to their folders, in this order. */
    append(messages: readonly SampleMessage[]): Promise<void>
    appendToInbox(rawMessage: Buffer): Promise<void>
  }>

/**
 * Starts the server. This process then trusts its certificate, because the local backend reads the mailbox
 * too.
 */
export const startImapServer = async (): Promise<SampleImapServer> => {
  execFileSync('dovecot', ['--version'])

  await using resources = new AsyncDisposableStack()
  // Dovecot's own folders are readable for every system user, so they are put into a private one.
  const { path: privateFolder } = resources.use(mkdtempDisposableSync(join(tmpdir(), 'vedovud-sample-')))
  if (process.getuid?.() === 0) execFileSync('chown', ['dovecot', privateFolder])
  const folder = join(privateFolder, 'dovecot')
  mkdirSync(folder)

  const certificates = createCertificates(join(folder, 'certificates'))
  const authority = readFileSync(certificates.authority, 'utf8')
  const authoritiesFile = join(folder, 'authorities.pem')
  writeFileSync(authoritiesFile, [...getCACertificates('extra'), authority].join('\n'))
  setDefaultCACertificates([...getCACertificates(), authority])

  const dovecot = await startDovecot(folder, certificates)
  resources.defer(dovecot.close)
  const imap = { host: 'localhost', port: dovecot.tlsPort, tls: 'implicit' } as const
  const login = { ...SAMPLE_IMAP_LOGIN, password: randomUUID(), imap }
  writeFileSync(join(folder, 'passwords', login.username), `${login.username}:{PLAIN}${login.password}\n`, {
    mode: 0o644,
  })

  const running = resources.move()
  return {
    login,
    certificates,
    authoritiesFile,
    createFolders: folders =>
      withClient(login, async client => {
        for (const { id } of folders) await client.mailboxCreate(id)
      }),
    append: messages =>
      withClient(login, async client => {
        for (const message of messages) {
          const [path = 'INBOX'] = message.folderIds
          await client.append(
            path,
            await composeRawMessage(message),
            flagsOf(message),
            new Date(message.date),
          )
        }
      }),
    appendToInbox: rawMessage =>
      withClient(login, async client => void (await client.append('INBOX', rawMessage))),
    [Symbol.asyncDispose]: () => running.disposeAsync(),
  }
}

const flagsOf = ({ unread, starred, folderIds }: SampleMessage): string[] => [
  ...(unread ? [] : ['\\Seen']),
  ...(starred ? ['\\Flagged'] : []),
  ...(folderIds.includes('Drafts') ? ['\\Draft'] : []),
]

const withClient = async (
  { imap, username, password }: ImapLogin,
  work: (client: ImapFlow) => Promise<void>,
) => {
  const auth = { user: username, pass: password }
  const client = new ImapFlow({ host: imap.host, port: imap.port, secure: true, auth, logger: false })
  client.on('error', () => client.close())
  try {
    await client.connect()
    await work(client)
  } finally {
    client.close()
  }
}
