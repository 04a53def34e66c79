// Chooses the site from which a slide is loaded. When the script of one slide never ends, all slides of its site freeze.

import type { FurtherSite } from '#shared/bridge/own-schemes.ts'

const LARGE_SLIDES: readonly [FurtherSite, FurtherSite] = [1, 2]
const THUMBNAILS: FurtherSite = 3

let [current, next] = LARGE_SLIDES

/** Called for each new frame. A large slide never gets the site of the previous one. */
export const pickSlideSite = (purpose: 'slide' | 'thumbnail'): FurtherSite => {
  if (purpose === 'thumbnail') return THUMBNAILS
  ;[current, next] = [next, current]
  return current
}
