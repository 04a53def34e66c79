// Reads the next page of a folder ahead, while the previous one is stored and shown, since a page takes four
// round trips to the server.

import { isDeepStrictEqual } from 'node:util'
import type { NativeListPage, NativeListParams } from '../native-imap.ts'

type ReadPage = (params: NativeListParams) => Promise<NativeListPage>

type PageAhead = Readonly<{
  params: NativeListParams
  page: Promise<NativeListPage>
  askedAtMs: number
  changeCount: number
}>

/** No feed reports changes to the oldest mail, so a page shows it as it was at the time of the request. */
const KEPT_MS = 10_000

/** Drops a page that was read before a change by the user, since it would undo that change in the list. */
export const readAhead = (
  readPage: ReadPage,
  changeCount: () => number,
  now = () => performance.now(),
): ReadPage => {
  let ahead: PageAhead | undefined

  const takeAhead = (params: NativeListParams): Promise<NativeListPage> | undefined => {
    const taken = ahead
    ahead = undefined
    const isWanted =
      taken?.changeCount === changeCount() &&
      now() - taken.askedAtMs < KEPT_MS &&
      isDeepStrictEqual(taken.params, params)
    return isWanted ? taken.page.catch(() => readPage(params)) : undefined
  }

  return async params => {
    if (!isReadOn(params)) {
      const page = await readPage(params)
      // The change feed reports each change only once, and the page read ahead would overwrite it with the
      // older state.
      if (params.syncToken && page.emails.length + page.deleted.length > 0) ahead = undefined
      return page
    }
    const page = await (takeAhead(params) ?? readPage(params))
    if (page.pageToken) {
      const next = { ...params, pageToken: page.pageToken }
      ahead = { params: next, page: readPage(next), askedAtMs: now(), changeCount: changeCount() }
      // The caller that takes the page gets the error.
      ahead.page.catch(() => undefined)
    }
    return page
  }
}

/** Bodies and searches cost the server too much for a page that may not be wanted. */
const isReadOn = ({ pageToken, includeBody, query, signal }: NativeListParams): boolean =>
  Boolean(pageToken) && includeBody === false && !query && !signal
