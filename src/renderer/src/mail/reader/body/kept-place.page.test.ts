/*
 * Checks in the browser that the reader keeps a user's place in a message while its frame is
 * hidden, redrawn in another theme or filled with pictures. Each test mounts `MailDetailPanel` in
 * a box 500px high, scrolls the document in its `.body-frame`, causes one of these changes and
 * compares the place afterwards. `loadPictures` stands in for the network: it decides when
 * pictures load and makes them tall enough to push the text away. Nearly all results are polled,
 * as the place is restored by load and resize events after the change.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, ref } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { setTheme } from '#renderer/core/preferences/theme.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import MailDetailPanel from '../../mail-detail-panel.vue'

/**
 * 500 lines are far taller than the 500px box, so that offsets such as 700 and 900 can be reached
 * without pictures.
 */
const TEXT = 'The path along the river is closed.\n'.repeat(500)

test('a long message stays where it is while its screen is hidden and when the theme changes; another begins at its top', async () => {
  openPageBridge({ config: { setTheme: () => true } })
  const [isHidden, emailId] = [ref(false), ref('one')]
  showComponent({
    render: () =>
      h('div', { style: { blockSize: '500px', display: isHidden.value ? 'none' : 'block' } }, [
        h(MailDetailPanel, { detail: exampleEmail(emailId.value, 0, { textBody: TEXT }) }),
      ]),
  })
  // Looked up at each call: an element kept in a variable could be one that has since been
  // replaced.
  const frame = () => document.querySelector<HTMLIFrameElement>('.body-frame')
  const offset = () => frame()?.contentWindow?.scrollY
  const themeShown = () => frame()?.contentDocument?.documentElement.dataset.theme
  // With `display: none` the frame's `clientHeight` is 0, so this is also false while the screen
  // is hidden.
  const isReady = () => Boolean(document.querySelector('.is-measured') && frame()?.clientHeight)
  // `top` has to differ from the present offset. Otherwise no scroll event comes and the promise
  // never resolves.
  const scrollTo = async (top: number) => {
    // Listen before scrolling, and wait for the event: the code under test records the offset in
    // its own scroll listener.
    const hasScrolled = new Promise(resolve =>
      frame()?.contentDocument?.addEventListener('scroll', resolve, { once: true }),
    )
    frame()?.contentWindow?.scrollTo(0, top)
    await hasScrolled
  }
  const hideWhile = async (change?: () => Promise<unknown>) => {
    isHidden.value = true
    // The offset reads 0 once the frame has lost its layout. Without this wait the screen could be
    // shown again before it was ever hidden.
    await expect.poll(offset).toBe(0)
    await change?.()
    isHidden.value = false
    await expect.poll(isReady).toBe(true)
  }

  await setTheme('light')
  await expect.poll(isReady).toBe(true)
  await scrollTo(700)
  await hideWhile()
  await expect.poll(offset).toBe(700)

  await setTheme('dark')
  // Wait for the new theme first. The old document is still at 700 and would pass the next check
  // at once.
  await expect.poll(themeShown).toBe('dark')
  await expect.poll(offset).toBe(700)

  // Another offset than 700, so that a place left over from the first steps would be noticed.
  await scrollTo(900)
  // Here the message is redrawn while it has no layout and cannot scroll. The place can only be
  // restored once the frame has a height again.
  await hideWhile(async () => {
    await setTheme('light')
    await expect.poll(themeShown).toBe('light')
  })
  await expect.poll(offset).toBe(900)

  // The second message has the same long text, so it could be scrolled to 900 too. Only the change
  // of message explains an offset of 0.
  emailId.value = 'two'
  await expect.poll(isReady).toBe(true)
  await expect.poll(offset).toBe(0)
  // Hiding must not bring back the 900 of the first message either.
  await hideWhile()
  expect(offset()).toBe(0)
})

/**
 * Without a document there is nothing to load, hence the empty default. Pictures load one after
 * the other, so the message grows in steps.
 */
const loadPictures = async (images: Iterable<HTMLImageElement> = []) => {
  // Two pictures of 900px make 1800px, more than the box and the offset of 500 need. A data URL
  // requires no server.
  const picture = Object.assign(document.createElement('canvas'), { width: 10, height: 900 }).toDataURL()
  for (const image of images) {
    const isHere = new Promise(resolve => image.addEventListener('load', resolve))
    image.src = picture
    await isHere
  }
}

// The short message cannot reach offset 500 before its pictures load. The long one can, but its
// pictures lie above the text and push it down later.
test.each([
  ['short', '<p>Plans</p><img><img>'],
  ['long', `<img><img><pre>${TEXT}</pre>`],
])(
  'a message that is %s until its pictures have loaded keeps its place when the theme changes',
  async (_, htmlBody) => {
    openPageBridge({ config: { setTheme: () => true } })
    const detail = exampleEmail('one', 0, { htmlBody })
    showComponent({ render: () => h('div', { style: 'block-size: 500px' }, h(MailDetailPanel, { detail })) })
    const frame = () => document.querySelector<HTMLIFrameElement>('.body-frame')
    const themeShown = () => frame()?.contentDocument?.documentElement.dataset.theme
    const showPictures = () => loadPictures(frame()?.contentDocument?.images)
    await setTheme('light')
    await expect.poll(themeShown).toBe('light')
    await showPictures()
    frame()?.contentWindow?.scrollTo(0, 500)

    // The second change comes while the pictures of the first redraw are still missing. The offset
    // to which the short message is limited then must not replace the remembered 500.
    for (const theme of ['dark', 'light'] as const) {
      await setTheme(theme)
      await expect.poll(themeShown).toBe(theme)
    }
    await showPictures()
    await expect.poll(() => frame()?.contentWindow?.scrollY).toBe(500)
  },
)

test('a user at the end of a newsletter stays there when its pictures are shown', async () => {
  openPageBridge({})
  const picture = '<p><img src="https://pictures.example/a.png" alt="Plan"></p>'
  // All nine pictures are above the end. At 900px each they add about 8100px, so that keeping the
  // mere offset would leave the end far out of view.
  const htmlBody = `${picture.repeat(9)}<pre>${TEXT}</pre><p id="end">End</p>`
  const detail = exampleEmail('one', 0, { htmlBody })
  showComponent({ render: () => h('div', { style: 'block-size: 500px' }, h(MailDetailPanel, { detail })) })
  const shown = () => document.querySelector<HTMLIFrameElement>('.body-frame')?.contentDocument
  const end = () => shown()?.querySelector('#end')
  await expect.poll(end).toBeTruthy()
  end()?.scrollIntoView()
  await page.getByRole('button', { name: i18n.global.t('mail.detail.loadImages') }).click()
  // Web pictures count as images only after the click, so nine of them show that the message was
  // redrawn.
  await expect.poll(() => shown()?.images.length).toBe(9)
  await loadPictures(shown()?.images)
  await expect.poll(() => end()?.getBoundingClientRect().top).toBeLessThan(500)
})

test('a user between the photos of a message stays there when its web pictures are shown', async () => {
  openPageBridge({})
  const dot = document.createElement('canvas').toDataURL()
  const photos = `<p><img src="${dot}"></p>`.repeat(3)
  // In this markup "Plans" is the fourth of eight parts. The web picture comes last: it changes
  // the number of images, but nothing above the text.
  const htmlBody = `${photos}<p id="read">Plans</p>${photos}<img src="https://pictures.example/a.png" alt="Logo">`
  const detail = exampleEmail('one', 0, { htmlBody })
  showComponent({ render: () => h('div', { style: 'block-size: 500px' }, h(MailDetailPanel, { detail })) })
  const shown = () => document.querySelector<HTMLIFrameElement>('.body-frame')?.contentDocument
  const place = () => shown()?.querySelector('#read')?.getBoundingClientRect().top
  await expect.poll(() => shown()?.images.length).toBe(6)
  await loadPictures(shown()?.images)
  shown()?.querySelector('#read')?.scrollIntoView()
  await page.getByRole('button', { name: i18n.global.t('mail.detail.loadImages') }).click()
  await expect.poll(() => shown()?.images.length).toBe(7)
  // The redrawn message has its small photos again, so the three above the text grow a second
  // time.
  await loadPictures(shown()?.images)
  // With 0 digits the distance from the frame's upper edge may differ from 0 by less than half a
  // pixel.
  await expect.poll(place).toBeCloseTo(0, 0)
})

test('a user in a newsletter with an embedded picture stays there when its web pictures are shown', async () => {
  openPageBridge({})
  const embedded = `<p><img src="${document.createElement('canvas').toDataURL()}"></p>`
  const web = '<p><img src="https://pictures.example/a.png" alt="Plan"></p>'
  // A field with this name shadows a property of its form.
  const survey = '<form><input name="nodeType"></form>'
  // One embedded and four web pictures are above the text, one web picture is below: one image
  // before the click, six after it.
  const htmlBody = `${embedded}${web.repeat(4)}<p id="read">Plans</p>${survey}<pre>${TEXT}</pre>${web}`
  const detail = exampleEmail('one', 0, { htmlBody })
  showComponent({ render: () => h('div', { style: 'block-size: 500px' }, h(MailDetailPanel, { detail })) })
  const shown = () => document.querySelector<HTMLIFrameElement>('.body-frame')?.contentDocument
  const place = () => shown()?.querySelector('#read')?.getBoundingClientRect().top
  await expect.poll(() => shown()?.images.length).toBe(1)
  await loadPictures(shown()?.images)
  shown()?.querySelector('#read')?.scrollIntoView()
  await page.getByRole('button', { name: i18n.global.t('mail.detail.loadImages') }).click()
  await expect.poll(() => shown()?.images.length).toBe(6)
  await loadPictures(shown()?.images)
  await expect.poll(place).toBeCloseTo(0, 0)
  // A slow picture takes up its room at once, but reports only when it is complete.
  shown()?.images[1]?.style.setProperty('block-size', '1500px')
  // Image 1 is the first web picture, above the text. Its growth from 900px to 1500px moves the
  // text by 600px without a load event, so only the observed size can lead to the correction.
  await expect.poll(place).toBeCloseTo(0, 0)
})
