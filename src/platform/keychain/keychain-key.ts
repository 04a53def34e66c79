// Prints the key from the keychain of macOS or Windows, or on the error output why there is none. It runs as a process
// of its own because the calls to these keychains block: while the user types a password, or while the service hangs.

import { randomBytes } from 'node:crypto'
import { Entry } from '@napi-rs/keyring'
import { messageOf } from '#shared/outside-values.ts'

const [service = '', account = ''] = process.argv.slice(2)

try {
  const entry = new Entry(service, account)
  if (entry.getPassword() === null) entry.setPassword(randomBytes(32).toString('base64'))
  process.stdout.write(entry.getPassword() ?? '')
} catch (error) {
  process.stderr.write(messageOf(error))
}
