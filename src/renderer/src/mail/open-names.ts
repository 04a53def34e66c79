// Whom a draft names without an address. No server stores them, and without them the draft would look complete when it
// is opened again, and leave without these people.

import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import { wireList } from '#shared/read-fields.ts'
import type { OpenNames } from '#shared/types/compose.ts'
import type { MailFacade } from './mail-facade.ts'
import { useAccountsStore } from './store/accounts.ts'
import { readStoredChoice, storeChoice } from './store/email/accounts/stored-choices.ts'

type NamesOfDraft = readonly [emailId: string, names: OpenNames]

const MAX_DRAFTS = 50

const readDrafts = (): Map<string, OpenNames> => {
  // Only `writeDrafts` writes them.
  const stored = wireList(readStoredChoice('openNames', useAccountsStore().userId)) as readonly NamesOfDraft[]
  return new Map(stored)
}

const writeDrafts = (drafts: ReadonlyMap<string, OpenNames>): void =>
  storeChoice('openNames', useAccountsStore().userId, [...drafts].slice(-MAX_DRAFTS))

/** Until the draft has others, or none. */
export const keepOpenNames = (emailId: string, names: OpenNames): void => {
  const drafts = readDrafts()
  const isKnown = drafts.delete(emailId)
  const hasNames = Object.values(names).some(({ length }) => length > 0)
  if (hasNames) drafts.set(emailId, names)
  if (isKnown || hasNames) writeDrafts(drafts)
}

/** For a draft that was sent: everybody had an address. It is a draft again when the send is taken back. */
export const forgetOpenNames = (emailId: string): void => keepOpenNames(emailId, { to: [], cc: [], bcc: [] })

export const findOpenNames = (emailId: string): OpenNames | undefined => readDrafts().get(emailId)

/** The draft has a new id. */
export const moveOpenNames = (oldId: string, emailId: string): void => {
  const drafts = readDrafts()
  const names = drafts.get(oldId)
  if (!names) return
  drafts.delete(oldId)
  writeDrafts(drafts.set(emailId, names))
}

/** For drafts that got an id of their server while no window listened. */
export const findMovedNames = async (
  mail: Pick<MailFacade, 'readEmail'>,
  accountId: string,
): Promise<void> => {
  for (const emailId of [...readDrafts().keys()].filter(isClientTempEmailId)) {
    const draft = await mail.readEmail({ emailId, accountId, cacheOnly: true }).catch(() => null)
    if (draft && draft.id !== emailId) moveOpenNames(emailId, draft.id)
  }
}
