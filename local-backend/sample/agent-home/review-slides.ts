import type { Delivery } from '../../agent/delivery.ts'

const DECK = 'Design review'

const SLIDES = [
  ['The railing', 'Posts every 1.2 m, in line with the deck boards'],
  ['The lighting', 'Low lamps on the water side, none on the town side'],
  ['The ramp', 'Six per cent, with a landing in the middle'],
] as const

/** Pages of 1280 × 720. */
export const reviewSlides = (): readonly Delivery[] =>
  SLIDES.map(([title, text], index) => ({
    path: `slides/${index + 1}.html`,
    slide: { deck: DECK, index },
    content: `<!doctype html>
<html lang="en"><meta charset="utf-8"><title>${title}</title>
<style>
  body { display: grid; align-content: center; box-sizing: border-box; width: 1280px; height: 720px; margin: 0; padding: 96px; background: #f4efe6; color: #1f3347; font-family: Georgia, serif }
  h1 { margin: 0 0 24px; font-size: 84px } p { margin: 0; font-size: 36px }
</style>
<h1>${title}</h1><p>${text}</p></html>
`,
  }))
