import type { Delivery } from '../agent/delivery.ts'

/** The size of a slide, which must match `paged/deck.css`. */
export const SLIDE_SIZE = { width: 1280, height: 720 }

export type SampleDeck = Readonly<{
  name: string
  /** The title of each slide and its text as HTML. */
  slides: readonly (readonly [title: string, text: string])[]
}>

type SlideFile = Delivery & Readonly<{ content: string; slide: NonNullable<Delivery['slide']> }>

const folderOf = (deck: string): string => `${deck}.slides`
export const slidePath = (deck: string, index: number): string =>
  `${folderOf(deck)}/slides/${String(index + 1).padStart(2, '0')}.html`

/**
 * Creates a page for each slide. A page also looks right while it is being written, when its other files
 * cannot be loaded.
 */
export const slideFiles = ({ name, slides }: SampleDeck): readonly SlideFile[] =>
  slides.map(([title, text], index) => ({
    path: slidePath(name, index),
    slide: { deck: name, index },
    content: `<!doctype html>
<html lang="en"><meta charset="utf-8"><title>${title}</title>
<link rel="stylesheet" href="/static/paged/deck.css"><script src="/static/paged/deck.js"></script>
<style>
  body { display: grid; align-content: center; box-sizing: border-box; width: 1280px; height: 720px; margin: 0; padding: 96px; background: #f4efe6; color: #1f3347; font-family: Georgia, serif }
  h1 { margin: 0 0 24px; font-size: 84px } p, li { margin: 0; font-size: 36px } img { height: 400px; border-radius: 12px }
</style>
<h1>${title}</h1><p>${text}</p></html>
`,
  }))

/** The result of the tool call that shows a deck. */
export const renderedSlides = (projectId: string, deck: SampleDeck, rev: number): string =>
  JSON.stringify({
    project_id: projectId,
    deck: deck.name,
    title: deck.name,
    slides: slideFiles(deck).map(({ path }) => path),
    rev: String(rev),
    ...SLIDE_SIZE,
  })
