// Whoever reads on in a folder gets the next page sooner: it is on its way while the one before is stored and shown.
// A page takes four round trips to the server.

import { isDeepStrictEqual } from 'node:util'
import type { NativeListPage, NativeListParams } from '../native-imap.ts'

type ReadPage = (params: NativeListParams) => Promise<NativeListPage>

type PageAhead = Readonly<{ params: NativeListParams; page: Promise<NativeListPage>; askedAtMs: number }>

/** No feed tells of changes in older mail, so the page shows the folder as it was when it was asked for. */
const KEPT_MS = 10_000

export const readAhead = (readPage: ReadPage, now = () => performance.now()): ReadPage => {
  let ahead: PageAhead | undefined

  const takeAhead = (params: NativeListParams): Promise<NativeListPage> | undefined => {
    const taken = ahead
    ahead = undefined
    const isWanted = taken && now() - taken.askedAtMs < KEPT_MS && isDeepStrictEqual(taken.params, params)
    return isWanted ? taken.page.catch(() => readPage(params)) : undefined
  }

  return async params => {
    if (!isReadOn(params)) return readPage(params)
    const page = await (takeAhead(params) ?? readPage(params))
    if (page.pageToken) {
      const next = { ...params, pageToken: page.pageToken }
      ahead = { params: next, page: readPage(next), askedAtMs: now() }
      // Whoever takes the page hears of its failure.
      ahead.page.catch(() => undefined)
    }
    return page
  }
}

/** Bodies and searches cost the server too much for a page that may not be wanted. */
const isReadOn = ({ pageToken, includeBody, query, signal }: NativeListParams): boolean =>
  Boolean(pageToken) && includeBody === false && !query && !signal
