import type { CorpusScope } from '#main/mail/mailbox/accounts/small-reads.ts'
import { finiteNumber } from '#shared/read-fields.ts'

/** Which part of the mail is looked through. */
export type SweepScope = NonNullable<CorpusScope>

const HOUR_MS = 3_600_000

/** "The last seven days" begin at another moment with each search. Within an hour they count as the same. */
export const sweepScopeKey = ({ accountId, folderId, filters = {} }: SweepScope): string =>
  JSON.stringify({
    a: accountId ?? '',
    fo: folderId ?? '',
    at: Number(filters.hasAttachment === true),
    u: Number(filters.unread === true),
    s: Math.trunc((finiteNumber(filters.sinceMs) ?? 0) / HOUR_MS),
    fm: Number(filters.fromMe === true),
    p: filters.platform ?? '',
    fs: filters.fromSender ?? '',
    pa: filters.participant ?? '',
  })
