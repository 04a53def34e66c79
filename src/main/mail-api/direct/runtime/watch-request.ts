// The requests of an account's new-mail watcher to the backend. Its heartbeat also tells whether the login
// is still current, which saves most requests for the credentials.

import { isRecord } from '#shared/outside-values.ts'
import { imapAccountPath } from '../../accounts/paths.ts'
import { NativeMailError } from '../native-mail-error.ts'
import { type AccountState, NEVER, type RuntimeContext } from './runtime-state.ts'

type Fields = Readonly<Record<string, unknown>>

export type WatchRequest = (path: `/watch/${string}`, body: Fields) => Promise<Fields>

const HEARTBEAT_PATH = '/watch/device'
const REQUEST_TIMEOUT_MS = 55_000

/** Calls `onRotated` when a heartbeat shows that the backend has another login. */
export const createWatchRequest =
  ({ transport, now }: RuntimeContext, account: AccountState, onRotated: () => void): WatchRequest =>
  async (path, body) => {
    const { live } = account
    const sessionId = transport.auth.getSessionId()
    const generation = live?.credentials.credential_generation
    const asked = path === HEARTBEAT_PATH && body.credential_generation === generation ? live : undefined
    // A failed heartbeat confirms nothing.
    if (asked) asked.generationCheckedAtMs = NEVER

    const options = { timeout: REQUEST_TIMEOUT_MS, maxRetries: 0 }
    const { ok, data } = await transport.post(
      'watchRequest',
      imapAccountPath(account.id, path),
      body,
      options,
    )
    if (!ok || !isRecord(data))
      throw new NativeMailError('watch_unavailable', 'Client watcher is unavailable')

    if (!asked || asked !== account.live || asked.isRotating) return data
    if (transport.auth.getSessionId() !== sessionId) return data
    if (data.credential_generation === generation) {
      asked.generationCheckedAtMs = now()
    } else if (typeof data.credential_generation === 'number') {
      asked.checkedAtMs = NEVER
      asked.generationCheckedAtMs = NEVER
      onRotated()
    }
    return data
  }
