// Creates a large inbox on Dovecot that is the same in every run.

import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setDefaultCACertificates } from 'node:tls'
import { afterUse } from '#tests/support/after-use.ts'
import { createCertificates } from '#tests/support/mail-servers/certificates.ts'
import { startDovecot } from '#tests/support/mail-servers/dovecot.ts'
import { endpointOf } from '#tests/support/mail-servers/mail-credentials.ts'

export const ADDRESS = 'ada@mail.test'
export const PASSWORD = 'correct horse'

const MINUTE_MS = 60_000

/** Writes the first line of a message in an mbox file, from which Dovecot reads the time of its arrival. */
const separatorOf = (date: Date): string => {
  const [weekday, day, month, year, time] = date.toUTCString().split(/,? /)
  return `From ben@mail.test ${weekday} ${month} ${day} ${time} ${year}`
}

const messageOf = (n: number, firstMs: number): string => {
  const text = `Paragraph of report ${n}, with the figures of the week.\r\n`.repeat(30)
  return [
    `Received: from relay.mail.test (relay.mail.test [192.0.2.1])\r\n\tby mx.mail.test with ESMTPS id ${n}`,
    `From: "Sender ${n % 500}" <sender${n % 500}@mail.test>`,
    `To: Ada <${ADDRESS}>, team@mail.test`,
    `Subject: =?UTF-8?Q?Gr=C3=BC=C3=9Fe?= and report ${n}`,
    `Date: ${new Date(firstMs + n * MINUTE_MS).toUTCString()}`,
    `Message-ID: <report-${n}@mail.test>`,
    `References: <report-${n - (n % 4)}@mail.test>`,
    'Content-Type: multipart/alternative; boundary=b\r\n',
    `--b\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n${text}`,
    `--b\r\nContent-Type: text/html; charset=utf-8\r\n\r\n<p>${text}</p>`,
    '--b--\r\n',
  ].join('\r\n')
}

/**
 * Fills the inbox. It is one mbox file, because in a maildir of this size Dovecot's own work after each
 * EXAMINE would outweigh ours.
 */
export const fillInbox = (folder: string, count: number, firstMs = Date.UTC(2024, 0, 1)): void => {
  // The first setting is that of Dovecot 2.3, the second that of 2.4.
  const entry = `${ADDRESS}:{PLAIN}${PASSWORD}::::::userdb_mail=mbox:~/mail userdb_mail_driver=mbox\n`
  writeFileSync(join(folder, 'passwords', ADDRESS), entry, { mode: 0o644 })
  const mail = join(folder, 'mail', ADDRESS, 'mail')
  mkdirSync(mail, { recursive: true })
  const inbox = join(mail, 'inbox')
  for (let n = 1; n <= count; n++) appendMessage(inbox, n, firstMs, firstMs)
  // Dovecot runs as another system user, who needs access.
  for (const path of [dirname(mail), mail, inbox]) chmodSync(path, 0o777)
}

/**
 * Adds a folder as a migration leaves it: each message has its original date of arrival, and the newest was
 * stored first. Call `fillInbox` before.
 */
export const fillMigratedFolder = (
  folder: string,
  name: string,
  count: number,
  firstMs = Date.UTC(2024, 0, 1),
): void => {
  const file = join(folder, 'mail', ADDRESS, 'mail', name)
  for (let n = count; n > 0; n--) appendMessage(file, n, firstMs, firstMs + n * MINUTE_MS)
  chmodSync(file, 0o777)
}

const appendMessage = (file: string, n: number, firstMs: number, arrivedAtMs: number): void =>
  appendFileSync(
    file,
    `${separatorOf(new Date(arrivedAtMs))}\n${messageOf(n, firstMs).replaceAll('\r', '')}\n`,
  )

export const startFilledDovecot = async (count: number, firstMs?: number) => {
  const folder = mkdtempSync(join(tmpdir(), 'vedovud-bench-'))
  afterUse(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  const certificates = createCertificates(join(folder, 'certificates'))
  setDefaultCACertificates([readFileSync(certificates.authority, 'utf8')])
  const server = await startDovecot(folder, certificates)
  afterUse(() => server.close())
  fillInbox(folder, count, firstMs)
  const endpoint = endpointOf({ ...server, host: 'localhost' }, 'implicit')
  return { folder, endpoint, authority: certificates.authority }
}
