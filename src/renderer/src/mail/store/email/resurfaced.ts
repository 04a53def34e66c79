// Tracks the conversations that have come back from their snooze. The list marks them until the user opens them.

import { callMain } from '#renderer/core/bridge.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { isEarlyWake } from '#shared/mail/snooze.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { ResurfacedThread } from '#shared/types/snooze.ts'
import type { EmailContext } from './context.ts'
import { listHostedAccounts } from './list/hosted-list.ts'
import type { ResurfacedEntry } from './state.ts'

type Conversation = Pick<EmailRow, 'accountId' | 'threadId'>
type Entries = ReadonlyMap<string, ResurfacedEntry>

export const resurfaced = (store: EmailContext) => {
  const { state, user } = store
  // Holds the conversations whose acknowledgement is still running, so that opening another
  // message of one meanwhile sends no second request.
  const work = user.state(() => ({ acknowledging: new Set<string>() }))

  const clearResurfaced = (): void => {
    // Takes the place of the latest refresh. One that is still waiting for its answers then stops
    // and cannot bring the entries back.
    user.fenceLatest('resurfaced')
    state.resurfacedByAccount = new Map()
  }

  /** Reads the returned conversations of all accounts. An account that fails keeps its entries. */
  const refreshResurfaced = async (): Promise<void> => {
    if (!appPreferences.snoozeEffective) return clearResurfaced()
    const isLatest = user.fenceLatest('resurfaced')
    const answers = await Promise.all(
      listHostedAccounts(store).map(async ({ id: accountId }) => {
        const answer = await callMain(main => main.mail?.listResurfaced({ accountId }))
        // Null means that the read failed. An empty map is a real answer and removes the account's
        // old entries.
        return { accountId, entries: answer.success ? toEntries(answer.data) : null }
      }),
    )
    if (!isLatest()) return
    state.resurfacedByAccount = new Map(
      answers.flatMap(({ accountId, entries }): [string, Entries][] => {
        // An account that fails before it has ever answered has nothing to keep and is left out.
        // One that is no longer hosted drops out too, as the new map is built from the answers
        // alone.
        const known = entries ?? state.resurfacedByAccount.get(accountId)
        return known ? [[accountId, known]] : []
      }),
    )
  }

  // An acknowledged entry is still returned, so a caller must look at its flag and not only test
  // for null.
  const resurfacedEntryOf = ({ accountId, threadId }: Conversation): ResurfacedEntry | null =>
    state.resurfacedByAccount.get(accountId)?.get(threadId ?? '') ?? null

  const markAcknowledged = (accountId: string, threadId: string): void => {
    const entries = state.resurfacedByAccount.get(accountId)
    const entry = entries?.get(threadId)
    // Also spares the refresh below when there is nothing to mark.
    if (!entry || entry.acknowledged) return
    // The inner map is typed as read-only, so a changed copy takes its place.
    const marked = new Map(entries).set(threadId, { ...entry, acknowledged: true })
    state.resurfacedByAccount = new Map(state.resurfacedByAccount).set(accountId, marked)
    // The mark shows at once. The server's list replaces it when it comes.
    void refreshResurfaced()
  }

  const acknowledge = async (accountId: string, platform: string, threadId: string): Promise<void> => {
    // Read before the request, because markAcknowledged changes the entry: afterwards an entry
    // that was new would be reported as already seen.
    const entry = resurfacedEntryOf({ accountId, threadId })
    const locallyResurfaced = entry !== null && !entry.acknowledged
    const seen = { earlyWake: locallyResurfaced && isEarlyWake(entry), locallyResurfaced }
    const startedAt = performance.now()
    const isSameUser = user.fence()
    mailTelemetry.snoozeAckStarted(seen)
    const answer = await callMain(main => main.mail?.snoozeAcknowledge({ accountId, threadId, platform }))
    if (!answer.success) {
      // The entry stays unmarked, so the next opening of the conversation tries again.
      mailTelemetry.snoozeAckFailed({ ...seen, reason: answer.error.code ?? 'ipc_failed' })
      return
    }
    // After a change of user the entries belong to somebody else. The telemetry below is still
    // sent.
    if (isSameUser()) markAcknowledged(accountId, threadId)
    const { serverAcknowledged, localMark } = answer.data
    const durationMs = performance.now() - startedAt
    mailTelemetry.snoozeAckSucceeded({ ...seen, durationMs, serverAcknowledged, localMark })
  }

  return {
    refreshResurfaced,
    clearResurfaced,
    resurfacedEntryOf,

    /** Unmarks the conversation of an opened message. Always asks the server, as another device may know more. */
    async acknowledgeResurfaced({ accountId, threadId }: Conversation): Promise<void> {
      const platform = store.findAccount(accountId)?.platform
      const { acknowledging } = work
      const key = `${accountId}:${threadId}`
      if (!appPreferences.snoozeEffective || !platform || !threadId || acknowledging.has(key)) return
      acknowledging.add(key)
      await acknowledge(accountId, platform, threadId)
      // A failed answer also gets here, as acknowledge returns normally after it. Otherwise the
      // conversation could not be acknowledged again.
      acknowledging.delete(key)
    },
  }
}

/** Identifies a conversation's chip in the list. */
export const resurfaceChipKey = (accountId: string, threadId: string): string => `${accountId}\0${threadId}`

/** Returns true once for each row and snooze. */
export const countHistoryTooltipImpression = (
  counted: Set<string>,
  rowKey: string,
  snoozedUntil: string,
): boolean => {
  // The same row with a new snooze time makes a new key, so its hint counts again.
  const impression = `${rowKey}\0${snoozedUntil}`
  if (counted.has(impression)) return false
  // Changes the caller's set, which must therefore live as long as the counting should.
  counted.add(impression)
  return true
}

/**
 * The thread id becomes the key and is left out of the entry. Should an id come twice, the last
 * one wins.
 */
const toEntries = (threads: readonly ResurfacedThread[]): Entries =>
  new Map(threads.map(({ threadId, ...entry }) => [threadId, entry]))
