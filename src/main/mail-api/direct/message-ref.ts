// The id of a message that the device reads over IMAP: "imap:v2:SCOPE:UIDVALIDITY:UID". The scope is a hash
// of account and folder, so an id can be checked against a folder, but does not reveal it.

import { digestOf } from '#shared/digest.ts'
import { IMAP_MESSAGE_REF_PREFIX } from '#shared/mail/message-ids.ts'

export const MESSAGE_REF_PREFIX = `${IMAP_MESSAGE_REF_PREFIX}v2:`

export type MessageIdentity = Readonly<{ validity: number; uid: number }>

const MESSAGE_REF = new RegExp(`^${MESSAGE_REF_PREFIX}([\\w-]+):(\\d+):(\\d+)$`)

export const messageRef = (accountId: string, folder: string, validity: number, uid: number): string =>
  `${MESSAGE_REF_PREFIX}${folderScope(accountId, folder)}:${validity}:${uid}`

/**
 * Returns the part that all ids of one folder share: everything but the UID. Undefined for a text that is no
 * such id.
 */
export const messageRefPrefixOf = (ref: string): string | undefined =>
  MESSAGE_REF.test(ref) ? ref.slice(0, ref.lastIndexOf(':')) : undefined

/** The scope of older ids, which stay valid. */
export const imapScopeDigest = (text: string): string => digestOf(text).toHex().slice(0, 32)

/** Throws for an id that does not belong to this folder of this account. */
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

/** Like `messageIdentity`, but returns null for such an id. */
export const identityInFolder = (accountId: string, folder: string, ref: string): MessageIdentity | null => {
  try {
    return messageIdentity(accountId, folder, ref)
  } catch {
    return null
  }
}

/** Folder paths are case-sensitive: a server may have "Work" beside "work". */
const folderScope = (accountId: string, folder: string): string =>
  digestOf(`${accountId.toLowerCase()}\0${folder}`).toBase64({ alphabet: 'base64url' }).slice(0, 22)
