// Runs as a process of its own, because the system's keychain is asked with calls that hold everything up: while the
// user types a password, or while the service hangs. Prints the key, or on the error output why there is none.

import { randomBytes } from 'node:crypto'
import { Entry } from '@napi-rs/keyring'
import { messageOf } from '#shared/outside-values.ts'

const [service = '', account = ''] = process.argv.slice(2)
try {
  // Linux would else fall back to a store that is empty again after the next start of the machine.
  const entry = new Entry(service, account, { linux: { store: 'secret-service' } })
  if (entry.getPassword() === null) entry.setPassword(randomBytes(32).toString('base64'))
  process.stdout.write(entry.getPassword() ?? '')
} catch (error) {
  process.stderr.write(messageOf(error))
}
