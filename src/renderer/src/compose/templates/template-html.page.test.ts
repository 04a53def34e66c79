/*
 * Checks how pictures fare when HTML passes between the composer, a saved template and the
 * template editor. The constants give one picture on our backend and one with the same kind of
 * marks on another host, so the tests show that the address decides and not the mark. Whole
 * strings are compared, so the order of attributes counts too.
 */
import { expect, test } from 'vitest'
import {
  hydrateTemplateImages,
  templateBodyForInsert,
  templateBodyFromComposerHtml,
} from './template-html.ts'

const URL_OF_LOGO = 'https://www.viriroro.example/api/files/s/logo'
const MARKS = `data-cid="c" data-fw-url="${URL_OF_LOGO}"`
const FOREIGN = '<img src="https://x.test/a" data-cid="c" data-fw-url="https://x.test/api/files/s/a">'

// The row with ` CID:a` shows that neither a leading space nor capitals hide a local source.
test.for([
  [
    `<img src="blob:a" ${MARKS} class="is-uploading" data-adopted="1">`,
    `<img src="${URL_OF_LOGO}" ${MARKS}>`,
    false,
  ],
  [FOREIGN, '<img src="https://x.test/a">', false],
  ['<img src="https://x.test/a" data-pending-id="pending-1">', '<img src="https://x.test/a">', true],
  ['<img src=" CID:a" data-cid="a"><img alt="">', '<img src=" CID:a"><img alt="">', true],
  [
    '<span class="vdv-broken-img"><img data-orig-src="file:///a"><span class="vdv-broken-img-label">a</span></span>',
    '<img>',
    true,
  ],
] as const)(
  'a saved template keeps uploaded pictures and reports local ones: %#',
  ([given, html, hasUnsavedImages]) => {
    expect(templateBodyFromComposerHtml(given)).toEqual({ html, hasUnsavedImages })
  },
)

test('only pictures on our backend are marked to be loaded again', () => {
  expect(templateBodyForInsert(`<img src="${URL_OF_LOGO}" ${MARKS}>${FOREIGN}`)).toBe(
    `<img ${MARKS} data-vdv-reload="1">${FOREIGN}`,
  )
})

test('the template editor gets the pictures that load, and the others as they are', async () => {
  const unloaded = `<img alt="fails" ${MARKS}><img ${MARKS}>${FOREIGN}`
  const asked: string[] = []
  const { html, blobUrls } = await hydrateTemplateImages(
    `${unloaded}<img alt="a.GIF" ${MARKS}>`,
    async (_url, name) => {
      asked.push(name)
      if (name === 'fails') throw new Error('offline')
      // A picture without an alternative text is asked for as `image`. Its zero bytes must leave
      // it as it was, like the failed one.
      return new Uint8Array(name === 'image' ? 0 : 3)
    },
  )
  const [blobUrl = ''] = blobUrls
  expect(asked).toEqual(['fails', 'image', 'a.GIF'])
  expect(html).toBe(`${unloaded}<img alt="a.GIF" ${MARKS} src="${blobUrl}">`)
  expect(await (await fetch(blobUrl)).blob()).toMatchObject({ type: 'image/gif', size: 3 })
})
