// Manages the IMAP accounts of one user that this device serves, with one session and one watcher each.
// Sessions are lent to operations, replaced when the backend changes the login, and closed when the account
// is removed or the user signs out.

import { hash } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { deviceConfigService } from '#main/foundation/device-identity.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { userFolderName } from '#shared/config/user-files.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { errorCode } from '../classify-failure.ts'
import { createNativeImap } from '../imap/imap-session.ts'
import type { NativeImap } from '../native-imap.ts'
import { sessionEnded } from '../native-mail-error.ts'
import { hasUnfiledCopy, moveUnfiledCopyToTrash } from '../smtp/unfiled-copies.ts'
import { type CredentialKeychain, MailCredentialStore } from './credential-store.ts'
import { type ProvisionContext, provisionAccount } from './provision.ts'
import {
  type AccountState,
  createAccountState,
  dropSession,
  type NativeAccountEntry,
  NEVER,
  type RuntimeContext,
} from './runtime-state.ts'
import { createWatchRequest } from './watch-request.ts'
import { type CreateWatcher, createWatchObserver } from './watcher-wiring.ts'

export type NativeMailStart = Readonly<{
  userId: string
  userDataFolder: string
  keychain: CredentialKeychain
  transport: RuntimeContext['transport']
  onNeedsReauth: (accountId: string) => void
  onAccountRemoved: (accountId: string) => void
}>

export type RuntimeParts = Readonly<{
  createSession?: typeof createNativeImap
  /** Without it, nothing watches for new mail. */
  createWatcher?: CreateWatcher
  /** A monotonic clock, in milliseconds. */
  now?: () => number
}>

/** How long a login counts as current: by itself, and while heartbeats confirm its generation. */
const FRESH_MS = 60_000
const FRESH_WITH_HEARTBEATS_MS = 300_000
const HEARTBEAT_COUNTS_MS = 90_000
const FAILED_REFRESH_PAUSE_MS = 15_000

const log = getLogger('main')

export class NativeMailRuntime {
  readonly #context: ProvisionContext
  readonly #createWatcher: CreateWatcher | undefined
  readonly #copiesFolder: string
  readonly #accounts = new Map<string, AccountState>()
  #isClosed = false

  constructor(start: NativeMailStart, parts: RuntimeParts = {}) {
    const { createSession = createNativeImap, createWatcher, now = () => performance.now() } = parts
    this.#createWatcher = createWatcher
    this.#copiesFolder = join(start.userDataFolder, 'unfiled-copies', userFolderName(start.userId))
    this.#context = {
      store: new MailCredentialStore(start.userDataFolder, start.userId, start.keychain),
      transport: start.transport,
      now,
      isClosed: () => this.#isClosed,
      openSession: credentials =>
        createSession(credentials, start.onNeedsReauth, this.#copiesFolderOf(credentials.account_id)),
      startWatcher: (account, { profile }) => this.#startWatcher(account, profile),
      onAccountRemoved: start.onAccountRemoved,
      closeRuntime: () => this.close(),
    }
  }

  /**
   * Returns null for an account that the device does not serve at the moment. The session may be closed when
   * the login changes: see `run`.
   */
  async account(accountId: string): Promise<NativeImap | null> {
    const { transport, now } = this.#context
    const account = this.#stateOf(accountId)
    if (this.#isClosed || account.isRemoved || !transport.auth.getSessionId()) throw sessionEnded()
    if (now() < account.unavailableUntilMs) return null
    const { live } = account
    if (!live || live.isRotating) return account.provision ?? this.#provision(account)
    if (!account.provision && !isFresh(live, now())) this.#refresh(account, live)
    return live.imap
  }

  /**
   * Lends the session for the whole operation. Never nest calls for one account: a change of the login waits
   * for the outer operation, and the inner one waits for the change.
   */
  async run<Value>(
    accountId: string,
    operation: (imap: NativeImap) => Promise<Value>,
  ): Promise<Readonly<{ value: Value }> | null> {
    for (;;) {
      const imap = await this.account(accountId)
      if (!imap) return null
      const { live } = this.#stateOf(accountId)
      if (live?.imap !== imap || live.isRotating) continue
      live.inFlight++
      try {
        return { value: await operation(imap) }
      } finally {
        live.inFlight--
        if (live.inFlight === 0) live.onIdle?.()
      }
    }
  }

  activeAccountIds(): readonly string[] {
    return [...this.#accounts.values()].filter(({ live }) => live).map(({ id }) => id)
  }

  /** Call this after the network was away or the computer asleep. */
  noteNetworkReturn(): void {
    for (const { live, watcher } of this.#accounts.values()) {
      live?.imap.dropFreeConnections()
      watcher?.retry()
    }
  }

  /**
   * Call this before quitting or signing out. Messages that were not sent yet fail, and the next start can
   * send them.
   */
  abandonSends(): void {
    for (const { live } of this.#accounts.values()) live?.imap.smtp.abandon()
  }

  /** Closes the account's connections. The next operation opens them again. */
  suspend(accountId: string): void {
    const account = this.#stateOf(accountId)
    account.provisionGeneration++
    account.unavailableUntilMs = NEVER
    dropSession(account)
  }

  /**
   * Leaves the account to the backend until it is connected again or the application restarts. For an
   * account whose server refuses only this device.
   */
  leaveToBackend(accountId: string): void {
    this.suspend(accountId)
    this.#stateOf(accountId).unavailableUntilMs = Infinity
    log.warn('[NativeMail] Refused on this device alone, left to the backend', {
      accountId: shortHash(accountId),
    })
  }

  /** Like `suspend`, but also deletes the stored login. */
  async forget(accountId: string): Promise<void> {
    this.suspend(accountId)
    this.#stateOf(accountId).isCacheDenied = true
    await this.#context.store.remove(accountId)
  }

  /** From now on every operation fails with "closed", until `revive` or `reconnect`. */
  remove(accountId: string): Promise<void> {
    return this.captureRemoval(accountId)()
  }

  /** Returns the removal as of now: it does nothing once the account has been connected again. */
  captureRemoval(accountId: string): () => Promise<void> {
    const account = this.#stateOf(accountId)
    const epoch = account.removalEpoch
    return async () => {
      if (!this.#isAtEpoch(account, epoch)) return
      account.isRemoved = true
      this.suspend(accountId)
      await Promise.allSettled([account.provision])
      if (this.#isAtEpoch(account, epoch)) await this.#context.store.remove(accountId)
    }
  }

  /** For an account that was removed here and is connected again. Returns false when it was not removed. */
  revive(accountId: string): boolean {
    const account = this.#stateOf(accountId)
    if (this.#isClosed || !account.isRemoved) return false
    account.removalEpoch++
    account.isRemoved = false
    account.unavailableUntilMs = NEVER
    return true
  }

  /** Removing an account also removes its mail from this device. */
  async deleteUnfiledCopies(accountId: string): Promise<void> {
    await rm(this.#copiesFolderOf(accountId), { recursive: true, force: true })
  }

  /** Also finds the copies of an earlier session that ended before they were in Sent. */
  hasUnfiledCopy(accountId: string, messageId: string): boolean {
    return hasUnfiledCopy(this.#copiesFolderOf(accountId), messageId)
  }

  /** For sent messages that the user deletes before they are on any server. */
  async moveUnfiledCopiesToTrash(accountId: string, messageIds: readonly string[]): Promise<void> {
    for (const messageId of messageIds)
      await moveUnfiledCopyToTrash(this.#copiesFolderOf(accountId), messageId)
  }

  /** Starts again with a fresh login. */
  async reconnect(accountId: string): Promise<void> {
    const account = this.#stateOf(accountId)
    const epoch = ++account.removalEpoch
    try {
      await this.remove(accountId)
    } catch (error) {
      // The old login is still on disk and must not be used again.
      account.isCacheDenied = true
      throw error
    } finally {
      if (this.#isAtEpoch(account, epoch)) account.isRemoved = false
    }
  }

  /** Closes all connections for good. The stored logins are kept. */
  close(): void {
    this.#isClosed = true
    for (const account of this.#accounts.values()) dropSession(account)
  }

  /** Like `close`, but also deletes the stored logins. */
  async logout(): Promise<void> {
    const { store } = this.#context
    this.close()
    // Clears before and after the running fetches, because a fetch can hang and still store its login.
    const fetches = [...this.#accounts.values()].flatMap(({ provision }) => provision ?? [])
    await Promise.allSettled([store.clear(), ...fetches])
    await store.clear()
  }

  #copiesFolderOf(accountId: string): string {
    return join(this.#copiesFolder, hash('sha256', accountId))
  }

  #stateOf(accountId: string): AccountState {
    const account = this.#accounts.get(accountId) ?? createAccountState(accountId)
    this.#accounts.set(accountId, account)
    return account
  }

  #isAtEpoch(account: AccountState, epoch: number): boolean {
    return !this.#isClosed && account.removalEpoch === epoch
  }

  #provision(account: AccountState): Promise<NativeImap | null> {
    account.provision = provisionAccount(this.#context, account).finally(() => {
      account.provision = undefined
    })
    return account.provision
  }

  /** Runs in the background, while the live session stays in use. */
  #refresh(account: AccountState, live: NativeAccountEntry): void {
    this.#provision(account).catch((error: unknown) => {
      live.checkedAtMs = this.#context.now() - FRESH_MS + FAILED_REFRESH_PAUSE_MS
      logFailedRefresh(account, error)
    })
  }

  #startWatcher(account: AccountState, profile: string): AccountState['watcher'] {
    const provisionAtOnce = () =>
      void this.account(account.id).catch((error: unknown) => logFailedRefresh(account, error))
    const watcher = this.#createWatcher?.({
      deviceId: deviceConfigService.getDeviceId(),
      borrow: async work => void (await this.run(account.id, work)),
      request: createWatchRequest(this.#context, account, provisionAtOnce),
      observer: createWatchObserver(profile),
    })
    watcher?.start()
    return watcher
  }
}

const isFresh = ({ checkedAtMs, generationCheckedAtMs }: NativeAccountEntry, nowMs: number): boolean => {
  const isConfirmed = nowMs - generationCheckedAtMs < HEARTBEAT_COUNTS_MS
  return nowMs - checkedAtMs < (isConfirmed ? FRESH_WITH_HEARTBEATS_MS : FRESH_MS)
}

const logFailedRefresh = ({ id }: AccountState, error: unknown): void =>
  log.debug('[NativeMail] Credential refresh failed', { accountId: shortHash(id), code: errorCode(error) })
