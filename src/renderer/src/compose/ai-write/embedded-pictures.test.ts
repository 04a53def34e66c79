import { expect, test } from 'vitest'
import { leaveOutEmbeddedPictures } from './embedded-pictures.ts'

test('of a message with large pictures the assistant gets all the text and nothing else', () => {
  const picture = `data:image/png;name=a.png;base64,${'iVBORw0KGgo/+A\r\n'.repeat(1_000_000)}AA==`
  const html = (source: string) =>
    `<p style="background:url(${source})">Could we meet on Friday?</p><img src="${source}" alt="The plan"><img src='${source}'><p>Or <a href="https://a.example/data:image">here</a>: data:image/png</p>`
  expect(leaveOutEmbeddedPictures(html(picture))).toBe(html(''))
})
