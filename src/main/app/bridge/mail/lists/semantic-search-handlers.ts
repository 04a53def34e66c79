// Searches mail by meaning. If the assistant may not or cannot judge the results, the answer is a success with the
// reason and the results of the words.

import { randomUUID } from 'node:crypto'
import { NOTHING_SWEPT, sweepScopeKey, type ZaraCorpusSweep } from '#main/ai/search/corpus-sweep.ts'
import { ZARA_MAX_CANDIDATES, type ZaraSearchJudge } from '#main/ai/search/judge.ts'
import { applyZaraRerank } from '#main/ai/search/rerank.ts'
import { isZaraSemanticSearchEnabled } from '#main/ai/search/search-gate.ts'
import { ZARA_SWEEP_MAX_CORPUS } from '#main/ai/search/sweep-hits.ts'
import { listCorpusForSweep, searchLocal } from '#main/mail/mailbox/accounts/small-reads.ts'
import type { AuthService } from '#main/session/auth-service.ts'
import { holdSession } from '#main/session/hold-session.ts'
import { textOf } from '#shared/outside-values.ts'
import { filledText, finiteNumber, stringsIn } from '#shared/read-fields.ts'
import type { SemanticSearchResult } from '#shared/types/semantic-search.ts'
import { pushEvent } from '../../push-event.ts'
import { answerMailCalls, type MailServices } from '../mail-calls.ts'
import { parseSearch, parseSearchFilters } from './search-handlers.ts'

/**
 * Of the auth service only `getSessionId` is asked for, so any object with this one method will
 * do.
 */
export type SemanticSearchServices = MailServices &
  Readonly<{
    auth: Pick<AuthService, 'getSessionId'>
    zaraSearchJudge: ZaraSearchJudge
    zaraCorpusSweep: ZaraCorpusSweep
  }>

const DEFAULT_LIMIT = 100

export const semanticSearchHandlers = (services: SemanticSearchServices) => {
  const { auth, mailService, zaraSearchJudge, zaraCorpusSweep } = services
  const mailbox = mailService.context

  return answerMailCalls(mailService, {
    searchSemantic: async (_window, search): Promise<SemanticSearchResult> => {
      // Called before the first await, so that it starts from the session in which the window
      // asked. The calls of `requireSession` below come after waits, during which the user can
      // sign out or change.
      const requireSession = holdSession(auth)
      const { limit = DEFAULT_LIMIT, ...wanted } = parseSearch(search)
      const emails = await searchLocal(mailbox, { ...wanted, limit })
      // A full page is taken as a sign of more: with a limit of 100, 100 mails give true and 99
      // give false. Both values come from the local search and are taken before the reordering,
      // after which the last mail need not be the one where the next page starts.
      const place = { hasMore: emails.length >= limit, nextBeforeDate: emails.at(-1)?.date || null }
      const buildUnjudgedResult = (reason: string): SemanticSearchResult => ({
        ...place,
        emails,
        prunedIds: [],
        verdicts: [],
        semantic: {
          applied: false,
          model: null,
          intent: null,
          intentConfidence: null,
          judged: 0,
          dropped: 0,
          reason,
        },
      })
      // Otherwise each search would wait until the request times out, although the results are on this device.
      if (!mailService.isOnline()) return buildUnjudgedResult('unavailable')
      if (!(await isZaraSemanticSearchEnabled())) return buildUnjudgedResult('not_enabled')
      if (!wanted.query.trim() || emails.length === 0) return buildUnjudgedResult('no_candidates')

      requireSession()
      // The judge sees only the first mails of the list. A `candidateLimit` of 0 still sends one,
      // and without one the page limit counts, up to `ZARA_MAX_CANDIDATES`.
      const candidates = emails.slice(0, limitOf(search?.candidateLimit, limit, ZARA_MAX_CANDIDATES))
      const { outcome, reason } = await zaraSearchJudge.judge(wanted.query, candidates)
      requireSession()
      if (!outcome) return buildUnjudgedResult(reason)
      const { model, intent, intentConfidence, verdicts } = outcome
      // This takes the whole list and not only the candidates, so that the mails beyond the
      // candidate limit are not lost from the page.
      const { emails: ordered, applied, dropped, prunedIds } = applyZaraRerank(emails, outcome)
      const semantic = { applied, model, intent, intentConfidence, judged: verdicts.length, dropped }
      return { ...place, emails: ordered, prunedIds, verdicts, semantic }
    },

    async searchSweep(window, request) {
      const requireSession = holdSession(auth)
      const query = textOf(request?.query).trim()
      if (!query) return { hits: [], meta: { ...NOTHING_SWEPT, reason: 'empty_query' } }
      if (!mailService.isOnline()) return { hits: [], meta: { ...NOTHING_SWEPT, reason: 'unavailable' } }
      if (!(await isZaraSemanticSearchEnabled()))
        return { hits: [], meta: { ...NOTHING_SWEPT, reason: 'not_enabled' } }

      const [accountId, folderId] = [filledText(request.accountId), filledText(request.folderId)]
      // The same scope selects the rows and makes the `scopeKey`, so the two cannot disagree. An
      // id that is missing or empty is left out entirely.
      const scope = {
        ...(accountId && { accountId }),
        ...(folderId && { folderId }),
        filters: parseSearchFilters(request.filters),
      }
      const limit = limitOf(request.corpusLimit, ZARA_SWEEP_MAX_CORPUS, ZARA_SWEEP_MAX_CORPUS)
      const rows = await listCorpusForSweep(mailbox, limit, scope)
      requireSession()
      // The id goes out with each pushed batch, so that a window with several sweeps can tell them
      // apart. A window that sends none gets batches under a random id.
      const reqId = filledText(request.reqId) ?? randomUUID()
      const findings = await zaraCorpusSweep.sweep({
        query,
        rows,
        excludeIds: new Set(stringsIn(request.excludeIds)),
        scopeKey: sweepScopeKey(scope),
        onProgress(batch) {
          // The window can be closed during a sweep. Its batches are then dropped, but the sweep
          // runs on.
          if (!window.isClosed()) pushEvent([window], 'mail', 'onSweepBatch', { reqId, ...batch })
        },
      })
      requireSession()
      return findings
    },
  })
}

/**
 * Rounds down first and then keeps the number between 1 and the maximum: with a maximum of 50, 2.7
 * gives 2, -5 gives 1 and 80 gives 50. The standard is held to the same bounds.
 */
const limitOf = (given: unknown, standard: number, maximum: number): number =>
  Math.min(Math.max(Math.floor(finiteNumber(given) ?? standard), 1), maximum)
