import { expect, test } from 'vitest'
import { h } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import EmailBodyFrame from '../../email-body-frame.vue'

test('a newsletter of the usual width fits beside the list, also while its pictures are blocked', async () => {
  const picture = '<img src="https://news.test/boat.png" width="600" height="100" alt="A boat">'
  const htmlBody = `<table width="600"><tr><td>${picture}</td></tr></table>`
  showComponent({
    render: () =>
      h('div', { style: 'inline-size: 614px; block-size: 80px' }, [
        h(EmailBodyFrame, { htmlBody, layout: 'pane' }),
      ]),
  })
  const root = () => document.querySelector('iframe')?.contentDocument?.documentElement
  await expect.poll(() => root()?.querySelector('.blocked-img')?.clientHeight).toBeGreaterThan(0)
  expect(root()?.scrollHeight).toBeGreaterThan(80)
  expect(root()?.scrollWidth).toBe(root()?.clientWidth)
})

test.each([
  ['Total', 'ltr'],
  ['סך הכל', 'rtl'],
])('a long table of numbers above “%s” is looked through once for its direction', async (word, direction) => {
  const htmlBody = `<table>${'<tr><td>12.50</td></tr>'.repeat(2000)}</table><p>${word}</p>`
  showComponent(EmailBodyFrame, { htmlBody })
  await expect.poll(() => document.querySelector('iframe')?.contentDocument?.body?.dir).toBe(direction)
})

test('the last columns of a wide Hebrew table can be reached, as Gmail sends it, and close lines do not scroll', async () => {
  const line = '<div dir="rtl" style="line-height: 1">שלום</div>'
  const htmlBody = `<div dir="rtl">${line}<table><tr><td style="min-width: 5000px">12.50</td></tr></table></div>`
  showComponent(EmailBodyFrame, { htmlBody })
  const table = () => document.querySelector('iframe')?.contentDocument?.querySelector('td')
  await expect.poll(() => table()?.clientWidth).toBeGreaterThan(4999)
  table()?.scrollIntoView({ inline: 'end' })
  expect(table()?.getBoundingClientRect().left).toBeGreaterThanOrEqual(0)
  const text = table()?.ownerDocument.querySelector('div div')
  text?.scrollTo(0, 100)
  expect(text?.scrollTop).toBe(0)
})
