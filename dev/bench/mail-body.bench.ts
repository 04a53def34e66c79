// Measures HTML with tags that are never closed. The time must only grow with the length, because any sender
// can write such mail and the window waits for it.

import { closeAll } from '#tests/support/after-use.ts'
import { buildBodyFramePage, openBodyFrameWindow } from '#tests/support/app/body-frame-window.ts'
import { compare } from './compare.ts'

const TWO_MB = 2 * 1024 * 1024
const ORDINARY = `<tr><td style="color:#333;background:#fff;font-size:11pt"><p>The meeting moves to Thursday, see
  <a href="https://x.example/notes">the notes</a>.</p><img src="https://x.example/a.png" width="120" alt="Plan"></td></tr>`
const UNCLOSED = [
  '<script',
  '<script ',
  '<a ',
  '<a href="',
  `<a b="'`,
  '"',
  '<img src="cid:',
  '<p style="',
  '<style>',
  '<!--',
]

const { page } = await openBodyFrameWindow(await buildBodyFramePage())

const measure = (piece: string, length: number) => () =>
  page.evaluate<number>(
    `measurePipeline('<p>' + ${JSON.stringify(piece)}.repeat(${Math.floor(length / piece.length)}))`,
  )

for (const piece of UNCLOSED) {
  await compare(`2 MB of ${piece}`, measure(piece, TWO_MB), 'ordinary mail', measure(ORDINARY, TWO_MB), 3)
  await compare(`4 MB of ${piece}`, measure(piece, 2 * TWO_MB), '2 MB', measure(piece, TWO_MB), 3)
}
await closeAll()
