// Whether the signed-in user has snooze. Each thread that loads this file asks for itself and keeps the answer until
// the user changes.

import type { Log } from '#shared/types/log.ts'

/** Asks what the server has decided for this user. Fails while that is not known. */
export type SnoozeEligibility = () => Promise<boolean>

type Gate = { eligibility: SnoozeEligibility | null; log: Log | null; answer: boolean | null }

let gate: Gate = { eligibility: null, log: null, answer: null }

/** Also called at every sign-out: the next user's answer is another one. */
export const configureSnoozeGate = (eligibility: SnoozeEligibility, log: Log): void => {
  gate = { eligibility, log, answer: null }
}

/** Null while there is no answer. One that was asked for before a change of user is none. */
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

/** Without an answer nothing is snoozed anew. */
export const isSnoozeEnabled = async (): Promise<boolean> => (await resolveGate()) === true

/** Waits for the answer. Without one, what is snoozed already still comes back at its time. */
export const mayHaveSnoozes = async (): Promise<boolean> => (await resolveGate()) !== false

/** Without an answer what is snoozed stays hidden and protected. */
export const isSnoozeEnabledSync = (): boolean => gate.answer !== false

type SnoozeTimes = Readonly<{ resurfacedAt?: string | null; snoozedUntil?: string | null }>

/** The conversation came back because new mail arrived in it. Its end was then moved to that moment. */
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

/** An account whose folders are not known yet has no inbox to put anything back into. */
type AccountInbox = Readonly<{ accountId: string; inboxFolderId: string | null }>

/** Puts every snoozed conversation back when snooze is off: nothing else would ever show them again. */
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
      // What has come back before stays as the user has filed it since.
      const occasion = state === 'resurfaced' ? 'repeated' : 'due'
      // Whatever fails is left for the next start.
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
