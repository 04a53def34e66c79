// Which site a slide is loaded from. Slides of one site stand still together when the script of one never ends.

import type { FurtherSite } from '#shared/bridge/own-schemes.ts'

const LARGE_SLIDES: readonly [FurtherSite, FurtherSite] = [1, 2]
const THUMBNAILS: FurtherSite = 3

let [current, next] = LARGE_SLIDES

/** For each new frame: a large slide never gets the site of the one before. */
export const siteOf = (purpose: 'slide' | 'thumbnail'): FurtherSite => {
  if (purpose === 'thumbnail') return THUMBNAILS
  ;[current, next] = [next, current]
  return current
}
