// Tells whether the signed-in user has snooze. Each process or thread that loads this file asks for itself
// and keeps the answer until the user changes.

import type { Log } from '#shared/types/log.ts'

/** Asks what the server has decided for this user. Rejects while that is not known. */
export type SnoozeEligibility = () => Promise<boolean>

type Gate = { eligibility: SnoozeEligibility | null; log: Log | null; answer: boolean | null }

let gate: Gate = { eligibility: null, log: null, answer: null }

/** Called at start and at every sign-out, since the next user's answer can differ. */
export const configureSnoozeGate = (eligibility: SnoozeEligibility, log: Log): void => {
  gate = { eligibility, log, answer: null }
}

/**
 * Returns the answer, or null while there is none. One that was asked for before a change of user does not
 * count.
 */
const resolveGate = async (): Promise<boolean | null> => {
  const asked = gate
  if (asked.answer !== null || !asked.eligibility) return asked.answer
  try {
    const answer = await asked.eligibility()
    if (asked !== gate) return null
    if (asked.answer === null) asked.log?.info('[SnoozeGate] resolved', { enabled: answer })
    asked.answer ??= answer
    return asked.answer
  } catch (error) {
    asked.log?.warn('[SnoozeGate] eligibility check failed — treating snooze as off for now', error)
    return null
  }
}

export const warmSnoozeGate = async (): Promise<void> => {
  await resolveGate()
}

/** Whether something may be snoozed now. Without an answer, no. */
export const isSnoozeEnabled = async (): Promise<boolean> => (await resolveGate()) === true

/**
 * Whether there may be snoozed mail. Waits for the answer; without one, yes, so that snoozed mail still
 * comes back at its time.
 */
export const mayHaveSnoozes = async (): Promise<boolean> => (await resolveGate()) !== false

/** Whether snoozed mail stays hidden and protected. Without an answer, yes. */
export const isSnoozeEnabledSync = (): boolean => gate.answer !== false

type SnoozeTimes = Readonly<{ resurfacedAt?: string | null; snoozedUntil?: string | null }>

/** Whether the conversation came back early because of new mail. Its end was then moved to that moment. */
export const isEarlyWake = (record: SnoozeTimes | null | undefined): boolean =>
  Boolean(record?.resurfacedAt && record.snoozedUntil) &&
  Date.parse(`${record?.resurfacedAt}`) === Date.parse(`${record?.snoozedUntil}`)

type SnoozeState = 'snoozed' | 'resurfaced'

type SnoozeStorage = Readonly<{
  listThreadSnoozeIds(accountId: string, state: SnoozeState): Promise<readonly string[]>
  restoreThreadToFolder(
    threadId: string,
    accountId: string,
    folderId: string,
    sortTime: number | null,
    occasion: 'due' | 'repeated',
  ): Promise<unknown>
  clearThreadSnooze(accountId: string, threadId: string): Promise<unknown>
}>

/** The inbox to which mail returns. Null while the account's folders are not known. */
type AccountInbox = Readonly<{ accountId: string; inboxFolderId: string | null }>

/**
 * Puts every snoozed conversation back when the user no longer has snooze: nothing else would ever show them
 * again.
 */
export const healIfDisabled = async (
  storage: SnoozeStorage,
  accounts: readonly AccountInbox[],
): Promise<number> => {
  const { log } = gate
  const isEnabled = await resolveGate()
  if (isEnabled === null) log?.info('[SnoozeGate] snooze heal skipped reason:gate_unresolved')
  if (isEnabled !== false) return 0

  let healed = 0
  for (const { accountId, inboxFolderId } of accounts) {
    if (!inboxFolderId) continue
    for (const state of ['snoozed', 'resurfaced'] as const) {
      // A conversation that has come back before stays where the user has filed it since.
      const occasion = state === 'resurfaced' ? 'repeated' : 'due'
      // What fails is tried again at the next start.
      const threadIds = await storage.listThreadSnoozeIds(accountId, state).catch(() => [])
      for (const threadId of threadIds) {
        const isHealed = await storage
          .restoreThreadToFolder(threadId, accountId, inboxFolderId, null, occasion)
          .then(() => storage.clearThreadSnooze(accountId, threadId))
          .then(
            () => true,
            () => false,
          )
        if (isHealed) healed++
      }
    }
  }
  if (healed > 0) log?.info('[SnoozeGate] snooze disabled — healed', { conversations: healed })
  return healed
}
