import { expect, onTestFinished, test } from 'vitest'
import { effectScope, h, ref, shallowRef } from 'vue'
import { setTheme } from '#renderer/core/preferences/theme.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import MailDetailPanel from '../../mail-detail-panel.vue'
import { useKeptPlace } from './kept-place.ts'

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
  const frame = () => document.querySelector<HTMLIFrameElement>('.body-frame')
  const offset = () => frame()?.contentWindow?.scrollY
  const themeShown = () => frame()?.contentDocument?.documentElement.dataset.theme
  const isReady = () => Boolean(document.querySelector('.is-measured') && frame()?.clientHeight)
  const scrollTo = async (top: number) => {
    const hasScrolled = new Promise(resolve =>
      frame()?.contentDocument?.addEventListener('scroll', resolve, { once: true }),
    )
    frame()?.contentWindow?.scrollTo(0, top)
    await hasScrolled
  }
  const hideWhile = async (change?: () => Promise<unknown>) => {
    isHidden.value = true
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
  await expect.poll(themeShown).toBe('dark')
  await expect.poll(offset).toBe(700)

  await scrollTo(900)
  await hideWhile(async () => {
    await setTheme('light')
    await expect.poll(themeShown).toBe('light')
  })
  await expect.poll(offset).toBe(900)

  emailId.value = 'two'
  await expect.poll(isReady).toBe(true)
  await expect.poll(offset).toBe(0)
  await hideWhile()
  expect(offset()).toBe(0)
})

test.for([
  ['comes with the rest of its text', 10, undefined, 700],
  ['gives way to where the user scrolls on to', 500, 900, 900],
  ['gives way to where the user scrolls back to', 10, 0, 0],
] as const)(
  'the place of a message that is still being read %s',
  async ([, readLines, userTop, expected]) => {
    const frame = document.body.appendChild(document.createElement('iframe'))
    const scope = effectScope()
    onTestFinished(() => {
      scope.stop()
      frame.remove()
    })
    const { contentDocument: shown, contentWindow: view } = frame
    const place = scope.run(() => useKeptPlace(shallowRef(frame)))
    if (!shown || !view || !place) throw new Error('The frame is not there')
    const linesOf = (count: number) => '<p>Line</p>'.repeat(count)
    shown.write(`<!doctype html>${linesOf(500)}`)
    shown.close()
    view.scrollTo(0, 700)
    place.notePlace()

    shown.open()
    shown.write(`<!doctype html>${linesOf(readLines)}`)
    place.keepPlace(shown)
    if (userTop !== undefined) view.scrollTo(0, userTop)
    const isRead = new Promise(resolve => view.addEventListener('load', resolve))
    shown.write(linesOf(500 - readLines))
    shown.close()
    await isRead
    expect(view.scrollY).toBe(expected)
  },
)
