// One tick of a watcher: the heartbeat, the lease, and the report of new mail in the inbox.

import { getLogger } from '#main/foundation/logger.ts'
import { filledText, recordOf, type WireRecord, wordOf } from '#shared/read-fields.ts'
import { errorCode } from '../classify-failure.ts'
import { messageIdentity } from '../message-ref.ts'
import type { NativeImap } from '../native-imap.ts'
import type { WatchRequest } from '../runtime/watch-request.ts'
import { buildWatchEvent, snapshotThreads, WATCHED_FOLDER } from './watch-event.ts'

/** Filled in during the tick, so that a failed one still shows how far it got. */
export type TickResult = {
  /**
   * Stays undefined until the folders have been listed in this tick. run() tests it so that one
   * tick lists them at most once.
   */
  folderCount?: number
  newMessageCount: number
  standbyReason?: string
  leaseLostReason?: string
}

/**
 * Combines the grant with the progress that the backend keeps for the account. The object is
 * shared: #reportNewMail raises uid in place, and #renew then sends the raised value.
 */
type Lease = {
  readonly token: string
  readonly epoch: number
  readonly validity: number
  /** The highest UID that has been reported, by any device. */
  uid: number
}

const STANDBY_REASONS = ['held_by_other_device', 'device_not_eligible'] as const

const DEVICE_ABILITIES = {
  platform: 'desktop',
  app_version: 'native-imap-v1',
  can_execute_imap: true,
  can_execute_smtp: true,
  provider_healthy: true,
  execution_state: 'background',
  deadline_budget_ms: 60_000,
  supports_task_contract: false,
} as const

const log = getLogger('main')

export class InboxWatch {
  readonly #deviceId: string
  readonly #request: WatchRequest
  #lease: Lease | undefined
  /**
   * Set by the first folder listing that succeeds and reset by giveUp(), so after a failure IMAP
   * has to answer again before the next heartbeat claims provider_healthy.
   */
  #isProviderVerified = false
  #isClosed = false

  constructor(deviceId: string, request: WatchRequest) {
    this.#deviceId = deviceId
    this.#request = request
  }

  /**
   * Order matters here: IMAP is checked before the heartbeat vouches for it, the election comes
   * before any claim, and renewal comes last because it carries the new progress. close() can
   * arrive during any await, hence the repeated checks.
   */
  async run(imap: NativeImap, result: TickResult): Promise<void> {
    if (this.#isClosed) return
    // The heartbeat reports the account as healthy. Once this has been checked, a device on standby does no
    // IMAP work.
    if (!this.#isProviderVerified) await this.#readFolders(imap, result)
    if (this.#isClosed) return
    const heartbeat = await this.#request('/watch/device', {
      ...DEVICE_ABILITIES,
      device_id: this.#deviceId,
      credential_generation: imap.credentials.credential_generation,
    })
    const standbyReason = await this.#followElection(heartbeat)
    if (standbyReason) result.standbyReason = standbyReason
    if (standbyReason || this.#isClosed) return

    // A later tick skipped the listing above. The device that watches does it here, while one on
    // standby has already returned.
    if (result.folderCount === undefined) await this.#readFolders(imap, result)
    if (this.#isClosed) return
    const lease = this.#lease ?? (await this.#claim(result))
    // A close() during the claim found no lease to return, so the one just granted has to be
    // returned here.
    if (this.#isClosed) return this.#release()
    if (!lease) return

    await this.#reportNewMail(imap, lease, heartbeat.mail_ai_enabled === true, result)
    // A refused report has already released the lease, and then there is nothing to renew.
    if (this.#lease) await this.#renew(lease, result)
  }

  /** Call this after a failure, so that another device can take over at once. */
  giveUp(): Promise<void> {
    this.#isProviderVerified = false
    return this.#release()
  }

  close(): void {
    this.#isClosed = true
    void this.#release()
  }

  async #readFolders(imap: NativeImap, result: TickResult): Promise<void> {
    result.folderCount = (await imap.folders('background')).length
    this.#isProviderVerified = true
  }

  /** Returns why this device should not watch, or undefined if it should. */
  async #followElection(heartbeat: WireRecord): Promise<string | undefined> {
    // The heartbeat decides whether the local lease still counts. If this device holds epoch 4 and
    // the answer names epoch 5, or another holder, the lease is dropped without a release request.
    const { device_id: holder, epoch } = recordOf(heartbeat.lease)
    if (holder !== this.#deviceId || epoch !== this.#lease?.epoch) this.#lease = undefined
    if (heartbeat.eligible === false) {
      await this.#release()
      return 'device_not_eligible'
    }
    const isHeldElsewhere = Boolean(filledText(holder)) && holder !== this.#deviceId
    const mayClaim = !isHeldElsewhere && heartbeat.preferred_device_id === this.#deviceId
    // A lease that survived the check above is enough, even if the backend now prefers another
    // device. Without one, this device must be preferred and nobody else may be the holder.
    return this.#lease || mayClaim ? undefined : 'held_by_other_device'
  }

  async #claim(result: TickResult): Promise<Lease | undefined> {
    const answer = await this.#request('/watch/lease', { device_id: this.#deviceId })
    this.#lease = parseGrant(answer)
    if (!this.#lease) {
      // A grant that parseGrant refused, for instance one without a token, becomes invalid_grant
      // unless the answer gives a known reason.
      const fallback = answer.granted === true ? 'invalid_grant' : 'held_by_other_device'
      result.standbyReason = wordOf(STANDBY_REASONS, answer.reason) ?? fallback
    }
    return this.#lease
  }

  async #reportNewMail(
    imap: NativeImap,
    lease: Lease,
    wantsText: boolean,
    result: TickResult,
  ): Promise<void> {
    const { account_id: accountId, credential_generation: generation } = imap.credentials
    const { emails, uidvalidity } = await imap.since(lease.uid, lease.validity, wantsText)
    // An IMAP range such as 8:* also matches the last message when its UID is 7, so UIDs that are
    // not above the reported one are dropped.
    const messages = emails
      .map(email => ({ email, uid: messageIdentity(accountId, WATCHED_FOLDER, email.id).uid }))
      .filter(({ uid }) => uid > lease.uid)
    result.newMessageCount = messages.length
    if (messages.length === 0 || this.#isClosed) return

    const event = buildWatchEvent(accountId, uidvalidity, messages)
    const { status, reason } = await this.#request('/watch/events', {
      ...event,
      device_id: this.#deviceId,
      lease_epoch: lease.epoch,
      credential_generation: generation,
      ...(wantsText && { snapshot_threads: snapshotThreads(messages.map(({ email }) => email)) }),
    })
    // A duplicate is already known to the backend, so progress moves on as for an accepted event.
    // After any other answer uid stays, and the messages remain unreported.
    if (status === 'accepted' || status === 'duplicate') {
      lease.uid = Math.max(...event.uids)
      return
    }
    // The reason stale_lease becomes ack_stale_lease, and an answer with neither reason nor status
    // becomes ack_rejected.
    result.leaseLostReason = `ack_${filledText(reason) ?? filledText(status) ?? 'rejected'}`
    await this.#release()
  }

  async #renew({ token, uid }: Lease, result: TickResult): Promise<void> {
    const body = { lease_token: token, progress_uid: uid, progress_cursor: '' }
    const { renewed, reason } = await this.#request('/watch/lease/renew', body)
    if (renewed === true) return
    // Dropped without a release request. The next tick follows the election again and may claim a
    // new lease.
    this.#lease = undefined
    result.leaseLostReason = `renew_${filledText(reason) ?? 'rejected'}`
  }

  /** A lease that cannot be returned expires by itself. */
  async #release(): Promise<void> {
    const lease = this.#lease
    // Cleared before the request, so that close() and giveUp() together cannot return one lease
    // twice.
    this.#lease = undefined
    if (!lease) return
    await this.#request('/watch/lease/release', { lease_token: lease.token }).catch((error: unknown) =>
      log.debug('[NativeMail] Watch lease release failed', { code: errorCode(error) }),
    )
  }
}

const isWholeNumber = (value: unknown): value is number => Number.isSafeInteger(value)

/**
 * All or nothing: one missing, fractional or non-numeric field makes the whole grant unusable, so
 * the other methods can calculate with uid and validity unchecked.
 */
const parseGrant = ({ granted, lease, progress }: WireRecord): Lease | undefined => {
  const { lease_token: token, epoch } = recordOf(lease)
  const { uidvalidity: validity, last_max_uid: uid } = recordOf(progress)
  if (granted !== true || typeof token !== 'string') return undefined
  if (!isWholeNumber(epoch) || !isWholeNumber(validity) || !isWholeNumber(uid)) return undefined
  return { token, epoch, validity, uid }
}
