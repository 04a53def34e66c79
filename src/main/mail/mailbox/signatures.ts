import type { SignaturesPayload } from '#shared/types/signature.ts'
import type { MailboxContext } from './mailbox-context.ts'

/** Lists the signatures from the server. When that fails, the user gets them as the server last confirmed them. */
export const listSignatures = async (mailbox: MailboxContext): Promise<SignaturesPayload> => {
  const { api, log, signatureCache, signatureChangeCount, userId } = mailbox
  const isSameUser = (id: string | null): id is string => id !== null && id === mailbox.userId
  try {
    const payload = await api.listSignatures()
    // A change may have brought a newer list meanwhile.
    const isLatest = signatureChangeCount === mailbox.signatureChangeCount
    if (isSameUser(userId) && isLatest) signatureCache.save(userId, payload)
    return payload
  } catch (error) {
    const snapshot = isSameUser(userId) && signatureCache.load(userId)
    if (!snapshot) throw error
    log.warn('listSignatures network failed, returning cache', { fetchedAt: snapshot.fetchedAt })
    return snapshot.payload
  }
}

/**
 * Makes one change at a time. The server answers each accepted change with all signatures, which renews the copy that
 * serves without a network, and the older of two lists must not arrive last.
 */
export const changeSignatures = (
  mailbox: MailboxContext,
  change: () => Promise<SignaturesPayload>,
): Promise<SignaturesPayload> => {
  const { userId, inSignatureTurn } = mailbox
  return inSignatureTurn(async () => {
    if (userId !== mailbox.userId) throw new Error('session_changed')
    const payload = await change()
    if (userId === null || userId !== mailbox.userId) return payload
    mailbox.signatureChangeCount += 1
    mailbox.signatureCache.save(userId, payload)
    return payload
  })
}

/** Stores the signatures ahead: the network may be gone by the time the user first writes a mail. */
export const warmSignatureCache = async (mailbox: MailboxContext): Promise<void> => {
  await listSignatures(mailbox).catch(error =>
    mailbox.log.debug('signature warm-up failed', { reason: error }),
  )
}
