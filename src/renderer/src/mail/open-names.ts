// Keeps the recipients of a draft that have a name but no address yet. No server stores them, and without them the
// draft would look complete when it is opened again, and leave without these people.

import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import { wireList } from '#shared/read-fields.ts'
import type { OpenNames } from '#shared/types/compose.ts'
import type { MailFacade } from './mail-facade.ts'
import { useAccountsStore } from './store/accounts.ts'
import { readStoredChoice, storeChoice } from './store/email/accounts/stored-choices.ts'

type NamesOfDraft = readonly [emailId: string, names: OpenNames]

const MAX_DRAFTS = 50

const readDrafts = (): Map<string, OpenNames> => {
  // Safe to cast: only `writeDrafts` writes this entry.
  const stored = wireList(readStoredChoice('openNames', useAccountsStore().userId)) as readonly NamesOfDraft[]
  return new Map(stored)
}

const writeDrafts = (drafts: ReadonlyMap<string, OpenNames>): void =>
  storeChoice('openNames', useAccountsStore().userId, [...drafts].slice(-MAX_DRAFTS))

/** Stores a draft's names in place of the earlier ones. A draft without any is removed. */
export const keepOpenNames = (emailId: string, names: OpenNames): void => {
  const drafts = readDrafts()
  const isKnown = drafts.delete(emailId)
  const hasNames = Object.values(names).some(({ length }) => length > 0)
  if (hasNames) drafts.set(emailId, names)
  if (isKnown || hasNames) writeDrafts(drafts)
}

/** Forgets the names of a draft that was sent: everybody had an address. It is a draft again after an undo. */
export const forgetOpenNames = (emailId: string): void => keepOpenNames(emailId, { to: [], cc: [], bcc: [] })

export const findOpenNames = (emailId: string): OpenNames | undefined => readDrafts().get(emailId)

/** Keeps the names of a draft that has got a new id. */
export const moveOpenNames = (oldId: string, emailId: string): void => {
  const drafts = readDrafts()
  const names = drafts.get(oldId)
  if (!names) return
  drafts.delete(oldId)
  writeDrafts(drafts.set(emailId, names))
}

/** Finds the new ids of drafts that have got one from their server while no window was open. */
export const findMovedNames = async (
  mail: Pick<MailFacade, 'readEmail'>,
  accountId: string,
): Promise<void> => {
  for (const emailId of [...readDrafts().keys()].filter(isClientTempEmailId)) {
    const draft = await mail.readEmail({ emailId, accountId, cacheOnly: true }).catch(() => null)
    if (draft && draft.id !== emailId) moveOpenNames(emailId, draft.id)
  }
}
