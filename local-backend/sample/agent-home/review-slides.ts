/*
 * Builds the files of a small slide deck: one HTML page per slide, and the picture that the last
 * page loads. Pages and picture share one folder, and the relative path `../pictures` leads from
 * one to the other.
 */
import type { Delivery } from '../../agent/delivery.ts'
import { attachedPicture } from '../picture-files.ts'

/**
 * Names the deck in each slide's record and, through FOLDER, in each path, so the two cannot drift
 * apart.
 */
const DECK = 'Design review'
const FOLDER = `${DECK}.slides`

/**
 * Title and text of each slide, in order. The text goes into the page as HTML, which is why the
 * last one can be a picture. The position gives both numbers: the first slide has index 0 and the
 * file 01.html, the fifth has index 4 and 05.html.
 */
const SLIDES = [
  ['Canal footbridge', 'Three questions for the design review'],
  ['The railing', 'Posts every 1.2 m, in line with the deck boards'],
  ['The lighting', 'Low lamps on the water side, none on the town side'],
  ['The ramp', 'Six per cent, with a landing in the middle'],
  ['In the evening', '<img src="../pictures/footbridge.jpg" alt="The footbridge at dusk">'],
] as const

/** A deck of five slides, and a picture that the last one shows. */
export const reviewSlides = (): readonly Delivery[] => [
  ...SLIDES.map(([title, text], index) => ({
    path: `${FOLDER}/slides/0${index + 1}.html`,
    slide: { deck: DECK, index },
    content: `<!doctype html>
<html lang="en"><meta charset="utf-8"><title>${title}</title>
<link rel="stylesheet" href="/static/paged/deck.css"><script src="/static/paged/deck.js"></script>
<style>
  body { display: grid; align-content: center; box-sizing: border-box; width: 1280px; height: 720px; margin: 0; padding: 96px; background: #f4efe6; color: #1f3347; font-family: Georgia, serif }
  h1 { margin: 0 0 24px; font-size: 84px } p { margin: 0; font-size: 36px } img { height: 400px; border-radius: 12px }
</style>
<h1>${title}</h1><p>${text}</p></html>
`,
  })),
  { path: `${FOLDER}/pictures/footbridge.jpg`, content: attachedPicture('footbridge.jpg') },
]
