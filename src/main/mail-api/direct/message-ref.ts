// The id of a message that the device reads over IMAP: "imap:v2:SCOPE:UIDVALIDITY:UID". The scope stands for account
// and folder without telling either, so an id can be checked against a folder but not asked for it.

import { digestOf } from '#shared/digest.ts'
import { IMAP_MESSAGE_REF_PREFIX } from '#shared/mail/message-ids.ts'

export const MESSAGE_REF_PREFIX = `${IMAP_MESSAGE_REF_PREFIX}v2:`

export type MessageIdentity = Readonly<{ validity: number; uid: number }>

const MESSAGE_REF = new RegExp(`^${MESSAGE_REF_PREFIX}([\\w-]+):(\\d+):(\\d+)$`)

export const messageRef = (accountId: string, folder: string, validity: number, uid: number): string =>
  `${MESSAGE_REF_PREFIX}${folderScope(accountId, folder)}:${validity}:${uid}`

/** What the ids of one folder have in common: all but the UID. Nothing for a text that is no such id. */
export const messageRefPrefixOf = (ref: string): string | undefined =>
  MESSAGE_REF.test(ref) ? ref.slice(0, ref.lastIndexOf(':')) : undefined

/** The scope of older ids, which stay valid. */
export const imapScopeDigest = (text: string): string => digestOf(text).toHex().slice(0, 32)

/** Fails for an id that is not one of this account's folder. */
export const messageIdentity = (accountId: string, folder: string, ref: string): MessageIdentity => {
  const [, scope, validityDigits, uidDigits] = MESSAGE_REF.exec(ref) ?? []
  if (!scope) throw new Error('Invalid IMAP message identity')
  const validity = Number(validityDigits)
  const uid = Number(uidDigits)
  const isOfFolder =
    Number.isSafeInteger(validity) &&
    Number.isSafeInteger(uid) &&
    uid >= 1 &&
    (ref === messageRef(accountId, folder, validity, uid) ||
      scope === imapScopeDigest(`${accountId}\0${folder}`))
  if (!isOfFolder) throw new Error('IMAP message belongs to another mailbox or folder')
  return { validity, uid }
}

/** The same as a question: null for such an id. */
export const identityInFolder = (accountId: string, folder: string, ref: string): MessageIdentity | null => {
  try {
    return messageIdentity(accountId, folder, ref)
  } catch {
    return null
  }
}

/** Folder paths keep their letter case: a server may hold "Work" beside "work". */
const folderScope = (accountId: string, folder: string): string =>
  digestOf(`${accountId.toLowerCase()}\0${folder}`).toBase64({ alphabet: 'base64url' }).slice(0, 22)
