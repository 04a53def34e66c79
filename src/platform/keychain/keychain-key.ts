// Runs as a process of its own, because the system's keychain is asked with calls that hold everything up: while the
// user types a password, or while the service hangs. Prints the key, or on the error output why there is none.

import { randomBytes } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { Entry } from '@napi-rs/keyring'
import { messageOf } from '#shared/outside-values.ts'

const [service = '', account = ''] = process.argv.slice(2)
const PATIENCE_MS = 120_000
const PAUSE_MS = 500
// The calls wait for about two seconds, and a keychain that has just been started may need longer.
const NO_REPLY = /did not receive a reply/i

const readKey = (): string | null => {
  // Linux would else fall back to a store that is empty again after the next start of the machine.
  const entry = new Entry(service, account, { linux: { store: 'secret-service' } })
  if (entry.getPassword() === null) entry.setPassword(randomBytes(32).toString('base64'))
  return entry.getPassword()
}

const readKeyInTime = async (): Promise<string | null> => {
  for (;;) {
    try {
      return readKey()
    } catch (error) {
      if (!NO_REPLY.test(messageOf(error)) || performance.now() > PATIENCE_MS) throw error
      await pause(PAUSE_MS)
    }
  }
}

try {
  process.stdout.write((await readKeyInTime()) ?? '')
} catch (error) {
  process.stderr.write(messageOf(error))
}
