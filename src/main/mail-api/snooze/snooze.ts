// A snoozed conversation is a record of the backend. The mail provider does not know about it.

import { asAbsoluteIso } from '#main/foundation/absolute-time.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { SNOOZE_RECONCILE_MAX_THREAD_IDS } from '#shared/mail/limits.ts'
import {
  filledText,
  finiteNumber,
  textOrNull,
  type WireRecord,
  wireList,
  wireText,
} from '#shared/read-fields.ts'
import type { SnoozeAccount, SnoozedPage, SnoozeRecord, SnoozeTarget } from '#shared/types/snooze.ts'
import type { MailApi } from '../mail-api.ts'
import { unwrapAnswer } from '../transport/envelope.ts'
import {
  parseSnoozeReconcileRecord,
  parseSnoozeRecord,
  type SnoozeReconcileRecord,
} from './snooze-records.ts'
import { type SnoozeSnapshot, snoozeSnapshotBody } from './snooze-snapshot.ts'

type SnoozeParams = SnoozeTarget &
  Readonly<{
    /** ISO text in UTC. */
    snoozedUntil: string
    snapshot?: SnoozeSnapshot | undefined
  }>

type SnoozedListParams = SnoozeAccount & Readonly<{ cursor?: string | undefined; limit?: number | undefined }>

type ReconcileParams = SnoozeAccount & Readonly<{ threadIds: readonly string[] }>

/** The account that the server's records belong to. */
type AnsweredAccount = Readonly<{ platform: string; accountEmail: string }>

export type ReconciledSnoozes = AnsweredAccount & Readonly<{ threads: readonly SnoozeReconcileRecord[] }>

/** `unsnoozed` is false when there was nothing to undo. */
export type UnsnoozedThread = Readonly<{ threadId: string; unsnoozed: boolean }>

export type AcknowledgedSnooze = Readonly<{
  acknowledged: boolean
  snoozedAt: string | null
  version: number | null
  resurfaceAcknowledged: boolean
}>

const PATH = '/api/vu-zodar/threads'

const log = getLogger('main')

/** The server never guesses the account. */
const accountBody = ({ accountId, platform }: SnoozeAccount) => ({ account_id: accountId, platform })
const conversationBody = ({ threadId, ...account }: SnoozeTarget) => ({
  thread_id: threadId,
  ...accountBody(account),
})

const answeredAccount = (answer: WireRecord, asked: SnoozeAccount): AnsweredAccount => ({
  platform: wireText(answer.platform, asked.platform),
  accountEmail: wireText(answer.account_email),
})

export const snooze = ({ transport }: MailApi) => {
  const post = async (action: string, path: string, body: WireRecord): Promise<WireRecord> =>
    unwrapAnswer(await transport.post(action, PATH + path, body), action)

  return {
    /** A conversation that is already snoozed gets the new time. */
    async snoozeThread({ snoozedUntil, snapshot, ...conversation }: SnoozeParams): Promise<SnoozeRecord> {
      const answer = await post('snoozeThread', '/snooze', {
        ...conversationBody(conversation),
        snoozed_until: snoozedUntil,
        snapshot: snoozeSnapshotBody(snapshot),
      })
      log.info('[MailApi] snoozeThread', { platform: conversation.platform, until: snoozedUntil })
      return parseSnoozeRecord(answer.snooze)
    },

    async unsnoozeThread(conversation: SnoozeTarget): Promise<UnsnoozedThread> {
      const answer = await post('unsnoozeThread', '/unsnooze', conversationBody(conversation))
      log.info('[MailApi] unsnoozeThread', { platform: conversation.platform })
      return {
        threadId: wireText(answer.thread_id, conversation.threadId),
        unsnoozed: answer.unsnoozed === true,
      }
    },

    /**
     * If a snooze changes meanwhile, a conversation may move between pages and be missing from all of them.
     */
    async listSnoozedThreads({ cursor, limit, ...account }: SnoozedListParams): Promise<SnoozedPage> {
      const action = 'listSnoozedThreads'
      const query = { ...accountBody(account), cursor: cursor || undefined, limit }
      const answer = unwrapAnswer(await transport.get(action, `${PATH}/snoozed`, query), action)
      const records = wireList(answer.threads)
        .map(parseSnoozeRecord)
        .filter(({ threadId }) => threadId)
      log.info(`[MailApi] ${action}`, { platform: account.platform, records: records.length })
      return { ...answeredAccount(answer, account), records, nextCursor: textOrNull(answer.next_cursor) }
    },

    /** Reports that the user has opened a conversation that came back. May be sent for any conversation. */
    async acknowledgeSnooze(conversation: SnoozeTarget): Promise<AcknowledgedSnooze> {
      const answer = await post('acknowledgeSnooze', '/snooze/acknowledge', conversationBody(conversation))
      return {
        acknowledged: answer.acknowledged === true,
        snoozedAt: asAbsoluteIso(filledText(answer.snoozed_at)),
        version: finiteNumber(answer.version) ?? null,
        resurfaceAcknowledged: answer.resurface_acknowledged === true,
      }
    },

    /** Returns the actual state of some conversations. The server has no record of those that are missing. */
    async reconcileSnoozeThreads({ threadIds, ...account }: ReconcileParams): Promise<ReconciledSnoozes> {
      const action = 'reconcileSnoozeThreads'
      const { platform } = account
      const asked = threadIds.length
      if (asked === 0) return { platform, accountEmail: '', threads: [] }
      if (asked > SNOOZE_RECONCILE_MAX_THREAD_IDS)
        throw new Error(`${action} accepts at most ${SNOOZE_RECONCILE_MAX_THREAD_IDS} ids (got ${asked})`)

      const answer = await post(action, '/snooze/reconcile', {
        ...accountBody(account),
        thread_ids: threadIds,
      })
      const threads = wireList(answer.threads)
        .map(parseSnoozeReconcileRecord)
        .filter(({ threadId }) => threadId)
      const acknowledged = threads.filter(({ resurfaceAcknowledged }) => resurfaceAcknowledged).length
      log.info(`[MailApi] ${action}`, { platform, asked, known: threads.length, acknowledged })
      return { ...answeredAccount(answer, account), threads }
    },
  }
}
