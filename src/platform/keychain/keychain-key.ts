// Runs as a process of its own, because the keychains of macOS and Windows are asked with calls that hold everything up:
// while the user types a password, or while the service hangs. Prints the key, or on the error output why there is none.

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
