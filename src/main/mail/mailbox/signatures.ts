import type { SignaturesPayload } from '#shared/types/signature.ts'
import type { MailboxContext } from './mailbox-context.ts'

/** From the server; when that fails, as it last confirmed them to the same user. */
export const listSignatures = async (mailbox: MailboxContext): Promise<SignaturesPayload> => {
  const { api, log, signatureCache, signatureChangeCount, userId } = mailbox
  const isSameUser = (id: string | null): id is string => id !== null && id === mailbox.userId
  try {
    const payload = await api.listSignatures()
    // A change has brought a newer list meanwhile.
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
 * Every accepted change answers with all signatures, which renews the copy that serves without a network. One change at a
 * time: the older of two lists must not arrive last.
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

/** The network may be gone by the time the user first writes a mail. */
export const warmSignatureCache = async (mailbox: MailboxContext): Promise<void> => {
  await listSignatures(mailbox).catch(error =>
    mailbox.log.debug('signature warm-up failed', { reason: error }),
  )
}
