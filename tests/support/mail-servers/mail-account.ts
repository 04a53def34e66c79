import { randomUUID } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { inject } from 'vitest'
import { afterUse } from '../after-use.ts'

/** A mailbox on the IMAP server. `port` offers STARTTLS, `tlsPort` uses TLS from the start. */
export type MailAccount = Readonly<{
  address: string
  password: string
  host: 'localhost'
  port: number
  tlsPort: number
}>

/** Creates a mailbox on the test run's IMAP server, with only the usual folders. It is deleted after the test. */
export const mailAccount = (): MailAccount => {
  const { port, tlsPort, folder } = inject('imapServer')
  const address = `${randomUUID()}@mail.test`
  const password = randomUUID()
  const passwordFile = join(folder, 'passwords', address)
  writeFileSync(passwordFile, `${address}:{PLAIN}${password}\n`, { mode: 0o644 })
  afterUse(() => {
    rmSync(passwordFile)
    rmSync(join(folder, 'mail', address), { recursive: true, force: true, maxRetries: 5 })
  })
  return { address, password, host: 'localhost', port, tlsPort }
}
