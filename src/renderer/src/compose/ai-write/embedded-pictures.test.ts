/*
 * Checks that base64 pictures vanish from styles and image sources while text and links stay.
 */
import { expect, test } from 'vitest'
import { removeEmbeddedPictures } from './embedded-pictures.ts'

test('the assistant gets all the text of a message, but not its large pictures', () => {
  // Sixteen million characters, broken by line ends, test both length and whitespace.
  const picture = `data:image/png;name=a.png;base64,${'iVBORw0KGgo/+A\r\n'.repeat(1_000_000)}AA==`
  const html = (source: string) =>
    `<p style="background:url(${source})">Could we meet on Friday?</p><img src="${source}" alt="The plan"><img src='${source}'><p>Or <a href="https://a.example/data:image">here</a>: data:image/png</p>`
  expect(removeEmbeddedPictures(html(picture))).toBe(html(''))
})
