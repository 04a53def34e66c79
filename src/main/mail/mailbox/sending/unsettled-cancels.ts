// Keeps the texts of scheduled sends that may have been cancelled, while they are in no draft yet. The server may have
// dropped them, so they also wait in a file, and neither a sign-out nor the end of the process loses them.

import { join } from 'node:path'
import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { userJsonFile } from '#main/foundation/user-json-file.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { MailboxContext } from '../mailbox-context.ts'

type UnsettledCancels = MailboxContext['unsettledCancels']
type Cancel = UnsettledCancels extends Map<string, infer Value> ? Value : never
type Change = (stored: UnsettledCancels) => boolean

/** Runs all accesses to the file one after another, also those that an earlier session has begun. */
const inTurn = oneAtATime()

const fileOf = ({ getDatabaseOptions }: MailboxContext, userId: string) => {
  const folder = join(getDatabaseOptions().baseDir, 'cancelled-sends')
  const file = userJsonFile({ folder, userId, schema: 1, tag: '[CancelledSends]' })
  return {
    // The content is taken as it is, because only this device writes the file.
    read: async (): Promise<UnsettledCancels> =>
      new Map(Object.entries(recordOf((await file.read())?.cancels) as Record<string, Cancel>)),
    write: (cancels: UnsettledCancels) => file.write({ cancels: Object.fromEntries(cancels) }),
  }
}

/**
 * Changes the file. Never fails, and the file logs why it could not be changed: a message is cancelled also when the
 * disk is full.
 */
const changeStored = async (
  mailbox: MailboxContext,
  userId: string | null,
  change: Change,
): Promise<void> => {
  if (userId === null) return
  const file = fileOf(mailbox, userId)
  await inTurn(async () => {
    const stored = await file.read()
    if (change(stored)) await file.write(stored)
  }).catch(() => undefined)
}

/** Must be called before the server is asked. */
export const storeCancel = (mailbox: MailboxContext, actionId: string, cancel: Cancel): Promise<void> =>
  changeStored(mailbox, mailbox.userId, stored => Boolean(stored.set(actionId, cancel)))

/** `userId` is the user whose message it was: somebody else may have signed in before the server's answer. */
export const dropStoredCancel = (
  mailbox: MailboxContext,
  userId: string | null,
  actionId: string,
): Promise<void> => changeStored(mailbox, userId, stored => stored.delete(actionId))

/** Deletes the texts of an account that is removed from this device. */
export const dropCancelsOf = (mailbox: MailboxContext, accountId: string): Promise<void> => {
  const dropFrom: Change = cancels => {
    const ids = [...cancels].flatMap(([actionId, cancel]) => (cancel.accountId === accountId ? actionId : []))
    for (const id of ids) cancels.delete(id)
    return ids.length > 0
  }
  dropFrom(mailbox.unsettledCancels)
  return changeStored(mailbox, mailbox.userId, dropFrom)
}

/** Called at each opening. The next list of scheduled sends settles what is left. */
export const loadUnsettledCancels = async (mailbox: MailboxContext, userId: string): Promise<void> => {
  const stored = await inTurn(fileOf(mailbox, userId).read).catch(() => [])
  for (const [actionId, cancel] of stored) mailbox.unsettledCancels.set(actionId, cancel)
}
