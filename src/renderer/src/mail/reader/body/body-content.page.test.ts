/*
 * Checks the HTML built for the reading frame by comparing whole strings, so attribute order and
 * quoting count too. The first table holds bodies that are rewritten without any remote picture,
 * the second those with a remote picture, each built once with pictures held back and once with
 * them allowed.
 */
import { expect, test } from 'vitest'
import { buildEmailBodyContent, type EmailBodyOptions } from './body-content.ts'

/**
 * The image key is lower case without brackets, and its address has an "&", so the cases below
 * show both the lookup and the escaping.
 */
const build = (options: Partial<EmailBodyOptions>) =>
  buildEmailBodyContent({
    imagePlaceholder: 'Image',
    inlineImages: new Map([['logo', 'own:a?b&c']]),
    inlineDownloads: new Map(),
    locale: 'en-US',
    loadRemoteImages: false,
    ...options,
  })

test('an HTML body without markup shows as text, in place of the text body', () => {
  expect(build({ htmlBody: '3 < 4', textBody: 'other' }).bodyContent).toMatch(/^<pre [^>]*>3 &lt; 4<\/pre>$/)
  expect(build({ htmlBody: '', textBody: null })).toEqual({ bodyContent: '', blocked: false })
})

// Closing tags follow their own opening tag: in the first case the dead outer link loses both
// tags, the inner one keeps both, and the surplus closing tag stays. An anchor with a name is kept
// as a jump target. A cid picture that is not found becomes a placeholder, but does not count as
// blocked. 3pt becomes 4px, as a point is 4/3 of a pixel.
test.each([
  ['<a href="#">a<a href="https://x" title=">">b</a></a></a>', 'a<a href="https://x" title=">">b</a></a>'],
  ['<a>a</a><a href="">b</a><a href="javascript:c">c</a><a name=d></a>', 'abc<a name=d></a>'],
  [
    '<img alt=a src="CID:<Logo>" width=9>',
    '<img loading="lazy" decoding="async" data-vdv-zoomable="1" alt=a src="own:a?b&amp;c" width=9>',
  ],
  [
    '<img src=cid:logo width=9>',
    '<img loading="lazy" decoding="async" data-vdv-zoomable="1" src="own:a?b&amp;c" width=9>',
  ],
  ['<img src="cid:gone" width="50%">', '<span class="blocked-img">Image</span>'],
  ['<p style="margin:3pt">', '<p style="margin:4px">'],
])('%s is rewritten and blocks nothing', (htmlBody, bodyContent) => {
  expect(build({ htmlBody })).toEqual({ bodyContent, blocked: false })
})

/**
 * Left open at the end, so that each case can add its own style and text.
 */
const PLACEHOLDER = '<span class="blocked-img" data-blocked-src="//x"'

// Tiny or hidden pictures keep their tag and only have the address moved to another attribute; the
// others become a visible placeholder. A max-width of 1px does not make a picture tiny, and a
// height of 10 leaves no room for the alt text, while 20 does.
test.each([
  [
    `<img width="1px" src='http://x/"a&b' height=8>`,
    `<img data-blocked-src='http://x/"a&b' width="1px" height=8>`,
  ],
  ['<img src=//x?a=1 width=1 height=1>', '<img data-blocked-src=//x?a=1 width=1 height=1>'],
  [
    '<img src="//x" style="border:0; width: 1px; height: 0;">',
    '<img data-blocked-src="//x" style="border:0; width: 1px; height: 0;">',
  ],
  ['<img src="//x" style="DISPLAY:none">', '<img data-blocked-src="//x" style="DISPLAY:none">'],
  ['<img src="//x" style="max-width:1px;height:1px" alt=a>', `${PLACEHOLDER}>a</span>`],
  ['<img alt=a src=//x>', `${PLACEHOLDER}>a</span>`],
  [
    '<img src="https:&#x2F;&#x2F;x" alt=a>',
    '<span class="blocked-img" data-blocked-src="https:&amp;#x2F;&amp;#x2F;x">a</span>',
  ],
  ['<img src="//x" width=1>', `${PLACEHOLDER} style="width:1px"></span>`],
  [
    '<img src="//x" height=20 width=100 alt="<b>">',
    `${PLACEHOLDER} style="width:100px;height:20px">&lt;b&gt;</span>`,
  ],
  ['<img src="//x" height=10 alt=a>', `${PLACEHOLDER} style="height:10px"></span>`],
  ['<img src="//x" alt="Fish &amp; chips">', `${PLACEHOLDER}>Fish &amp; chips</span>`],
])('%s is held back until pictures are allowed', (htmlBody, bodyContent) => {
  expect(build({ htmlBody })).toEqual({ bodyContent, blocked: true })
  // With pictures allowed the same body must come back unchanged, which also shows that no other
  // step touches these cases.
  expect(build({ htmlBody, loadRemoteImages: true })).toEqual({ bodyContent: htmlBody, blocked: false })
})
