// Chooses the device that watches an IMAP inbox, and accepts its reports of new mail. Reported messages are
// not stored.

import { z } from 'zod'
import { watchEventHash } from '#main/mail-api/direct/watch/watch-event.ts'
import { json } from '../../answers.ts'
import { type ImapAccount, imapAccounts } from '../../mail/imap/imap-accounts.ts'
import { watchLeases, watchProgress } from '../../mail/imap/inbox-watch.ts'
import { readInboxHead } from '../../mail/imap/mail-server.ts'
import { noSuchImapAccount } from '../../mail/imap/setup-failures.ts'
import { type RouteRequest, userRoute } from '../../router.ts'
import type { UserStore } from '../../store/user-store.ts'

const OfDevice = z.object({ device_id: z.string().min(1) })
const OfLease = z.object({ lease_token: z.string() })
/**
 * The flags and the generation only feed the eligibility check of the device route. That route
 * stores nothing from a heartbeat.
 */
const Heartbeat = OfDevice.extend({
  credential_generation: z.int(),
  can_execute_imap: z.boolean(),
  provider_healthy: z.boolean(),
})
/**
 * One report covers 1 to 50 messages of the inbox under a single hash and lease epoch. The lower
 * bound of one UID matters: Math.max over an empty list would give -Infinity.
 */
const WatchEvent = OfDevice.extend({
  device_event_id: z.string(),
  folder: z.literal('INBOX'),
  uidvalidity: z.int(),
  uids: z.array(z.int().min(1)).min(1).max(50),
  lease_epoch: z.int(),
  credential_generation: z.int(),
  content_hash: z.string(),
})
/**
 * There is no lower bound on progress_uid, because raiseProgress ignores a value at or below the
 * stored one.
 */
const Renewal = OfLease.extend({ progress_uid: z.int() })

/** Reports contain the text of the new messages. */
const MAX_BODY_BYTES = 4 * 2 ** 20

const HELD_ELSEWHERE = { granted: false, reason: 'held_by_other_device' }

/**
 * Gives the watch routes the same account lookup, body limit and JSON answer. The callback runs
 * only for a known account and may be plain or async. Refusals such as a stale lease are ordinary
 * objects that it returns.
 */
const watchRoute = (
  path: string,
  answer: (request: RouteRequest, store: UserStore, account: ImapAccount) => object | Promise<object>,
) =>
  userRoute(
    `POST /api/vu-zodar/mailbox/imap-smtp/accounts/{accountId}/watch/${path}`,
    async (request: RouteRequest, store) => {
      const account = store.of(imapAccounts).find(request.parameters.accountId ?? '')
      return account ? json(await answer(request, store, account)) : noSuchImapAccount()
    },
    { maxBodyBytes: MAX_BODY_BYTES },
  )

/**
 * Reads the newest message when the watch begins or the inbox was recreated. Everything up to it does not
 * count as new mail.
 */
const readProgress = async (store: UserStore, account: ImapAccount) => {
  const progress = store.of(watchProgress)
  try {
    const head = await readInboxHead(store, account)
    // In IMAP, UIDs are comparable only under the same uidvalidity, so a first watch or a changed
    // value starts at the head. With an equal value the stored progress stays, even if the head is
    // further: stored 40 and head 45 gives 40, so messages 41 to 45 still count as new.
    if (progress.get(account.accountId)?.uidvalidity !== head.uidvalidity)
      progress.set(account.accountId, head)
  } catch (error) {
    // After a restart the backend may lack the password while devices still have it. The stored progress is
    // enough then.
    if (!progress.get(account.accountId)) throw error
  }
  return progress.get(account.accountId)
}

/** Stores how far new mail has been reported. Returns false when it was that far already. */
const raiseProgress = (store: UserStore, accountId: string, lastUid: number): boolean => {
  const progress = store.of(watchProgress).get(accountId)
  // Progress never moves back within an inbox. With 40 stored, 41 raises it and returns true, and
  // a second 41 returns false. Without stored progress nothing is written.
  if (!progress || lastUid <= progress.lastUid) return false
  store.of(watchProgress).set(accountId, { ...progress, lastUid })
  return true
}

/**
 * Returns the first fault found, or undefined for an acceptable report. It changes nothing, so a
 * rejected report leaves the progress as it was.
 */
const findEventFault = (store: UserStore, account: ImapAccount, event: z.infer<typeof WatchEvent>) => {
  const { accountId } = account
  const lease = store.of(watchLeases).find(accountId)
  if (event.content_hash !== watchEventHash(accountId, event)) return 'content_hash_mismatch'
  // Without a lease the left side is undefined, which never equals a device_id of at least one
  // character, so lease.epoch is read only when a lease exists. The right device is still refused
  // if it names another epoch.
  if (lease?.deviceId !== event.device_id || lease.epoch !== event.lease_epoch) return 'stale_lease'
  if (event.credential_generation !== account.credentialGeneration) return 'stale_credential'
  const isOfThisInbox = event.uidvalidity === store.of(watchProgress).get(accountId)?.uidvalidity
  return isOfThisInbox ? undefined : 'uidvalidity_changed'
}

export default [
  watchRoute('device', (request, store, { accountId, credentialGeneration }) => {
    const device = request.readBody(Heartbeat)
    const lease = store.of(watchLeases).find(accountId)
    // The lease token is left out, because any device may ask here and the token is what renewing
    // and releasing require. Eligibility does not depend on who holds the lease.
    return {
      lease: lease ? { device_id: lease.deviceId, epoch: lease.epoch } : null,
      eligible:
        device.can_execute_imap &&
        device.provider_healthy &&
        device.credential_generation === credentialGeneration,
      preferred_device_id: lease?.deviceId ?? device.device_id,
      mail_ai_enabled: store.sample !== undefined,
      credential_generation: credentialGeneration,
    }
  }),

  watchRoute('lease', async (request, store, account) => {
    const { device_id: deviceId } = request.readBody(OfDevice)
    const leases = store.of(watchLeases)
    // A free inbox counts as held by the asking device, so both a first request and a repeated one
    // from the holder pass. It is a function because the lease has to be looked up afresh each
    // time.
    const isHeldElsewhere = () => (leases.find(account.accountId)?.deviceId ?? deviceId) !== deviceId
    if (isHeldElsewhere()) return HELD_ELSEWHERE
    const progress = await readProgress(store, account)
    // Another device may have been granted the lease while the mail server was being read. Between
    // this second check and the grant there is no await, so no other request can come in between.
    if (isHeldElsewhere()) return HELD_ELSEWHERE
    const { token, epoch } = leases.grant(account.accountId, deviceId)
    return {
      granted: true,
      lease: { lease_token: token, epoch },
      progress: { uidvalidity: progress?.uidvalidity, last_max_uid: progress?.lastUid },
    }
  }),

  // The progress is stored with each report, so that nothing is reported twice when the device ends before it
  // renews its lease.
  watchRoute('events', (request, store, account) => {
    const event = request.readBody(WatchEvent)
    const reason = findEventFault(store, account, event)
    if (reason) return { status: 'rejected', reason }
    // The highest UID stands for the whole batch. With 40 stored, a report of 39 and 42 is
    // accepted, and from then on everything up to 42 counts as reported.
    const isNews = raiseProgress(store, account.accountId, Math.max(...event.uids))
    return { status: isNews ? 'accepted' : 'duplicate' }
  }),

  watchRoute('lease/renew', (request, store, { accountId }) => {
    const { lease_token: token, progress_uid: lastUid } = request.readBody(Renewal)
    const lease = store.of(watchLeases).find(accountId)
    // A missing lease gives undefined, which differs from every token string, so the lease is
    // certain to exist below.
    if (lease?.token !== token) return { renewed: false, reason: 'stale_lease' }
    store.of(watchLeases).extend(accountId, lease)
    // The result is ignored, since a renewal without further progress is still a valid renewal.
    raiseProgress(store, accountId, lastUid)
    return { renewed: true }
  }),

  watchRoute('lease/release', (request, store, { accountId }) => {
    const { lease_token: token } = request.readBody(OfLease)
    // A former holder that releases late has another token, so it gets false and the present
    // holder keeps its lease.
    const released = store.of(watchLeases).find(accountId)?.token === token
    if (released) store.of(watchLeases).end(accountId)
    return { released }
  }),
]
