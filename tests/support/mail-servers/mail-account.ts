import { randomUUID } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { inject } from 'vitest'
import { afterUse } from '../after-use.ts'

/** `port` offers STARTTLS, `tlsPort` speaks TLS from the first byte. */
export type MailAccount = Readonly<{
  address: string
  password: string
  host: 'localhost'
  port: number
  tlsPort: number
}>

/** A new mailbox on the IMAP server of the run, empty but for the usual folders. It goes away with the test. */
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
