/*
 * Builds real `DataTransfer` objects and checks both answers about a paste together, because the
 * number of pictures depends on whether the text wins.
 */
import { expect, test } from 'vitest'
import { countPastedImages, textFlavorShouldWin } from './paste-flavour.ts'

const paste = (types: readonly string[], html = ''): DataTransfer => {
  const transfer = new DataTransfer()
  // The type alone makes a file a picture, so one letter of content is enough.
  for (const type of types) transfer.items.add(new File(['a'], 'file', { type }))
  if (html) transfer.setData('text/html', html)
  return transfer
}

const TWO_PICTURES = '<p>Plan</p><img><img>'

// In the third row the PDF keeps the text from winning, so the one image file counts, not the two
// in the HTML.
test.each<[what: string, paste: DataTransfer, isText: boolean, pictures: number]>([
  ['a piece of a page with its picture', paste(['image/png'], TWO_PICTURES), true, 2],
  ['a copied picture', paste(['IMAGE/PNG'], '<style>p { color: red }</style> &nbsp;<img>'), false, 1],
  ['a picture and a document', paste(['image/png', 'application/pdf'], TWO_PICTURES), false, 1],
  ['text alone', paste([], TWO_PICTURES), false, 2],
  ['pictures alone', paste(['image/png', 'image/jpeg']), false, 2],
])('what a paste of %s counts as', (_what, data, isText, pictures) => {
  expect([textFlavorShouldWin(data), countPastedImages(data)]).toEqual([isText, pictures])
})
