/*
 * Limits the answer to an invitation to three values and opens the reply's subject with the
 * matching word.
 */
import { z } from 'zod'

export const InviteResponse = z.enum(['ACCEPTED', 'TENTATIVE', 'DECLINED'])
export type InviteResponse = z.infer<typeof InviteResponse>

const REPLY_WORDS = { ACCEPTED: 'Accepted', TENTATIVE: 'Tentative', DECLINED: 'Declined' } as const

export const replySubject = (response: InviteResponse, summary: string): string =>
  `${REPLY_WORDS[response]}: ${summary}`
