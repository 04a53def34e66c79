// Whoever reads on in a folder gets the next page sooner: it is on its way while the one before is stored and shown.
// A page takes four round trips to the server.

import { isDeepStrictEqual } from 'node:util'
import type { NativeListPage, NativeListParams } from '../native-imap.ts'

type ReadPage = (params: NativeListParams) => Promise<NativeListPage>

type PageAhead = Readonly<{
  params: NativeListParams
  page: Promise<NativeListPage>
  askedAtMs: number
  changeCount: number
}>

/** No feed tells of changes in the oldest mail, so the page shows that as it was when it was asked for. */
const KEPT_MS = 10_000

/** A page from before a change of the user would undo it in the list. */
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
      // The change feed tells its news once, and the page ahead would write the older state over it.
      if (params.syncToken && page.emails.length + page.deleted.length > 0) ahead = undefined
      return page
    }
    const page = await (takeAhead(params) ?? readPage(params))
    if (page.pageToken) {
      const next = { ...params, pageToken: page.pageToken }
      ahead = { params: next, page: readPage(next), askedAtMs: now(), changeCount: changeCount() }
      // Whoever takes the page hears of its failure.
      ahead.page.catch(() => undefined)
    }
    return page
  }
}

/** Bodies and searches cost the server too much for a page that may not be wanted. */
const isReadOn = ({ pageToken, includeBody, query, signal }: NativeListParams): boolean =>
  Boolean(pageToken) && includeBody === false && !query && !signal
