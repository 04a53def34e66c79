// Owns the IMAP accounts of one user that this device serves: one session and one watcher each, lent to operations,
// replaced when the backend rotates the login, and ended when the account or the user leaves.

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
import { hasUnfiledCopy, throwUnfiledCopyAway } from '../smtp/unfiled-copies.ts'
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
  /** Without it nobody watches for new mail. */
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

  /** Null for a mailbox that the device does not serve at the moment. A rotation can close what it answers: see `run`. */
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
   * Lends the session for the whole operation. Never nest it for one account: a rotation waits for the outer
   * operation, and the inner one for the rotation.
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

  /** After the network was away, or the computer asleep. */
  noteNetworkReturn(): void {
    for (const { live, watcher } of this.#accounts.values()) {
      live?.imap.dropFreeConnections()
      watcher?.retry()
    }
  }

  /** Before a quit or a sign-out: messages that have not left fail, and the next start can send them. */
  abandonSends(): void {
    for (const { live } of this.#accounts.values()) live?.imap.smtp.abandon()
  }

  /** Ends its connections. The next operation opens them again. */
  suspend(accountId: string): void {
    const account = this.#stateOf(accountId)
    account.provisionGeneration++
    account.unavailableUntilMs = NEVER
    dropSession(account)
  }

  /** Until it is connected anew, or the application starts anew. Its server refuses this device alone. */
  leaveToBackend(accountId: string): void {
    this.suspend(accountId)
    this.#stateOf(accountId).unavailableUntilMs = Infinity
    log.warn('[NativeMail] Refused on this device alone, left to the backend', {
      accountId: shortHash(accountId),
    })
  }

  /** The same as a suspension, and deletes the stored login. */
  async forget(accountId: string): Promise<void> {
    this.suspend(accountId)
    this.#stateOf(accountId).isCacheDenied = true
    await this.#context.store.remove(accountId)
  }

  /** Every operation fails with "closed" from now on, until `revive` or `reconnect`. */
  remove(accountId: string): Promise<void> {
    return this.captureRemoval(accountId)()
  }

  /** The removal as of now: it does nothing once the mailbox has been connected again. */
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

  /** For a mailbox that was removed here and is connected again. False when it was not removed. */
  revive(accountId: string): boolean {
    const account = this.#stateOf(accountId)
    if (this.#isClosed || !account.isRemoved) return false
    account.removalEpoch++
    account.isRemoved = false
    account.unavailableUntilMs = NEVER
    return true
  }

  /** With the mailbox its mail goes from this device. */
  async deleteUnfiledCopies(accountId: string): Promise<void> {
    await rm(this.#copiesFolderOf(accountId), { recursive: true, force: true })
  }

  /** Also of an earlier session, which ended before the copy was in Sent. */
  hasUnfiledCopy(accountId: string, messageId: string): boolean {
    return hasUnfiledCopy(this.#copiesFolderOf(accountId), messageId)
  }

  /** Of sent messages that the user deletes while no server has them. */
  async throwUnfiledCopiesAway(accountId: string, messageIds: readonly string[]): Promise<void> {
    for (const messageId of messageIds) await throwUnfiledCopyAway(this.#copiesFolderOf(accountId), messageId)
  }

  /** Starts anew with a fresh login. */
  async reconnect(accountId: string): Promise<void> {
    const account = this.#stateOf(accountId)
    const epoch = ++account.removalEpoch
    try {
      await this.remove(accountId)
    } catch (error) {
      // The old login is still on disk, and must not serve again.
      account.isCacheDenied = true
      throw error
    } finally {
      if (this.#isAtEpoch(account, epoch)) account.isRemoved = false
    }
  }

  /** Ends all connections for good. The stored logins stay. */
  close(): void {
    this.#isClosed = true
    for (const account of this.#accounts.values()) dropSession(account)
  }

  /** The same, and deletes the stored logins. */
  async logout(): Promise<void> {
    const { store } = this.#context
    this.close()
    // Both before and after those that are being fetched, because a fetch can hang and still store its login.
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

  /** Behind the live session, which goes on serving. */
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
