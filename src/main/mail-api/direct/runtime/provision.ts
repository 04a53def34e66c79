// Asks the backend for an account's login and keeps, replaces or closes the session to match it.

import { isDeepStrictEqual } from 'node:util'
import { getLogger } from '#main/foundation/logger.ts'
import { isRecord, recordOf, textOf } from '#shared/outside-values.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { imapAccountPath } from '../../accounts/paths.ts'
import { isAccountGoneResponse } from '../account-gone.ts'
import type { NativeImap } from '../native-imap.ts'
import { NativeMailError, sessionEnded } from '../native-mail-error.ts'
import { imapProviderQuirks } from '../provider-quirks.ts'
import { type MailCredentials, parseMailCredentials } from './mail-credentials.ts'
import {
  type AccountState,
  dropSession,
  type NativeAccountEntry,
  NEVER,
  type RuntimeContext,
} from './runtime-state.ts'

export type ProvisionContext = RuntimeContext &
  Readonly<{
    openSession(credentials: MailCredentials): NativeImap
    startWatcher(account: AccountState, credentials: MailCredentials): AccountState['watcher']
    onAccountRemoved(accountId: string): void
    closeRuntime(): void
  }>

/**
 * Only 'unreachable' may fall back on a known login. 'gone' and 'unsupported' hand the account to
 * the backend, 'revoked' deletes the login and fails, and 'refused' fails but leaves session and
 * file alone.
 */
type Verdict = 'granted' | 'gone' | 'unsupported' | 'revoked' | 'unreachable' | 'refused'
type Answer = Readonly<{ verdict: Verdict; status?: number; body?: unknown }>

const REQUEST_TIMEOUT_MS = 10_000
const UNAVAILABLE_MS = 60_000

const log = getLogger('main')

/** Returns null when the backend serves the account. */
export const provisionAccount = async (
  runtime: ProvisionContext,
  account: AccountState,
): Promise<NativeImap | null> => {
  const { store, transport } = runtime
  // Taken before the first await, so that each assertCurrent can tell whether the account was
  // suspended or the user changed in the meantime.
  const sessionId = transport.auth.getSessionId()
  const generation = account.provisionGeneration
  const hasUserChanged = () => transport.auth.getSessionId() !== sessionId
  const isRetired = () => runtime.isClosed() || account.provisionGeneration !== generation
  const assertCurrent = () => {
    if (isRetired() || account.isRemoved || hasUserChanged()) throw sessionEnded()
  }

  const answer = await requestCredentials(runtime, account.id)
  assertCurrent()
  if (answer.verdict === 'gone' || answer.verdict === 'unsupported') {
    await handOverToBackend(runtime, account, answer)
    return null
  }
  const mayUseStored = answer.verdict === 'unreachable' && !account.isCacheDenied
  // The file can be older than the login in use, when that one could not be written.
  const stored = mayUseStored ? (account.live?.credentials ?? (await store.load(account.id))) : null
  assertCurrent()
  // For this verdict stored is null, so the next check throws once the session is closed and the
  // deletion has been tried.
  if (answer.verdict === 'revoked') await revoke(runtime, account)
  if (answer.verdict !== 'granted' && !stored)
    throw new NativeMailError('credential_unavailable', 'Mailbox credentials could not be provisioned')

  const credentials = stored ?? parseMailCredentials(answer.body, account.id)
  // judgeAnswer sees only the profile in an answer, so a login loaded from disk has to be tested
  // here.
  if (imapProviderQuirks(credentials).isBackendOnly) {
    await store.remove(account.id)
    return null
  }
  // Cleared only after a new login has been parsed, so a malformed 200 does not make the stored
  // one usable again.
  if (!stored) account.isCacheDenied = false

  const { live } = account
  // An unchanged login keeps the session and its watcher. In an outage the live credentials are
  // compared with themselves, so that counts as a check too.
  if (live && isDeepStrictEqual(live.credentials, credentials)) {
    live.checkedAtMs = runtime.now()
    return live.imap
  }
  if (live) {
    await waitUntilIdle(live)
    // Comes before the checks that can throw, or the old session would stay open. After a change
    // of user the whole runtime closes, because its other sessions were opened for the previous
    // user too.
    dropSession(account)
    if (hasUserChanged()) runtime.closeRuntime()
    assertCurrent()
  }

  const imap = install(runtime, account, credentials)
  // Operations that arrive during the write already get the new session, because install has set
  // account.live.
  await store
    .save(credentials)
    .catch(() => log.warn('[NativeMail] OS-encrypted credential cache write failed; using memory only'))
  // Whatever ended this request has closed the new session too.
  if (isRetired()) throw sessionEnded()
  return imap
}

const requestCredentials = async ({ transport }: RuntimeContext, accountId: string): Promise<Answer> => {
  const path = imapAccountPath(accountId, '/client-credentials')
  const options = { timeout: REQUEST_TIMEOUT_MS, maxRetries: 0 }
  // A rejected post, such as a timeout, counts as an outage instead of throwing.
  return transport.post('clientCredentials', path, {}, options).then(
    ({ status, data, edgeNotDelivered }) => ({
      verdict: edgeNotDelivered ? 'unreachable' : judgeAnswer(status, data),
      status,
      body: data,
    }),
    () => ({ verdict: 'unreachable' }),
  )
}

/**
 * The order decides: a 404 with an HTML page is 'unreachable', but with {} it is 'unsupported'. A
 * 200 with a backend-only profile is 'unsupported' before it can be 'granted', and a 429 falls
 * through to 'refused'.
 */
const judgeAnswer = (status: number, body: unknown): Verdict => {
  if (isAccountGoneResponse(status, body)) return 'gone'
  // A page of the gateway, as during an outage, says nothing about the account.
  if ((status === 403 || status === 404) && !isRecord(body)) return 'unreachable'
  const { detail, profile } = recordOf(body)
  const { isBackendOnly } = imapProviderQuirks({ profile: textOf(profile) })
  const isSwitchedOff = status === 409 && recordOf(detail).code === 'feature_not_available'
  if (status === 404 || isSwitchedOff || isBackendOnly) return 'unsupported'
  if (status === 401 || status === 403) return 'revoked'
  if (status >= 500) return 'unreachable'
  return status >= 200 && status < 300 ? 'granted' : 'refused'
}

const handOverToBackend = async (
  runtime: ProvisionContext,
  account: AccountState,
  { verdict, status }: Answer,
): Promise<void> => {
  // Set before the deletion is awaited, so operations that arrive meanwhile already go to the
  // backend.
  if (verdict === 'unsupported') account.unavailableUntilMs = runtime.now() + UNAVAILABLE_MS
  await revoke(runtime, account)
  if (verdict !== 'gone') return
  log.warn('[NativeMail] Account removed server-side — credentials cleared, watcher stopped', {
    accountId: shortHash(account.id),
    status,
  })
  runtime.onAccountRemoved(account.id)
}

const revoke = async ({ store }: RuntimeContext, account: AccountState): Promise<void> => {
  // Set first because the deletion can fail: the file may remain, but it is not used until a login
  // is granted again.
  account.isCacheDenied = true
  dropSession(account)
  await store.remove(account.id).catch(() => log.warn('[NativeMail] Revoked credential cache cleanup failed'))
}

/** From now on new operations wait for the next session, so the running ones only become fewer. */
const waitUntilIdle = (live: NativeAccountEntry): Promise<void> =>
  new Promise(resolve => {
    live.isRotating = true
    // run() calls onIdle when the last operation ends. With nothing in flight that call would not
    // come, so the promise resolves at once.
    if (live.inFlight === 0) resolve()
    else live.onIdle = resolve
  })

const install = (
  runtime: ProvisionContext,
  account: AccountState,
  credentials: MailCredentials,
): NativeImap => {
  const imap = runtime.openSession(credentials)
  account.live = {
    imap,
    credentials,
    checkedAtMs: runtime.now(),
    generationCheckedAtMs: NEVER,
    inFlight: 0,
    isRotating: false,
  }
  // Started after account.live is set, so a watcher that borrows at once gets this session.
  account.watcher = runtime.startWatcher(account, credentials)
  return imap
}
