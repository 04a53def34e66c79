/*
 * Shows HTML with one stored picture while the bridge fails to deliver it, then reports the
 * network as back and waits for the picture to appear. `asked` records each request, so it also
 * reveals a needless one.
 */
import { expect, test } from 'vitest'
import { h, nextTick } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useStoredPictures } from './stored-pictures.ts'

const addressOf = (name: string) => `https://www.viriroro.example/api/files/s/${name}`
const pictureOf = (name: string) =>
  `<img alt="${name}" src="${addressOf(name)}" data-fw-url="${addressOf(name)}">`

test('the picture of a signature that was missing without a network comes once the servers answer', async () => {
  const asked: string[] = []
  let isOnline = false
  const { push } = openPageBridge({
    mail: {
      fetchAttachmentBytesFromStorageUrl: async ({ filename }) => {
        asked.push(filename)
        if (!isOnline) return { success: false, error: { message: 'Offline' } }
        return { success: true, data: { bytes: new Uint8Array(3) } }
      },
    },
  })
  showComponent({
    setup() {
      const html = useStoredPictures(() => pictureOf('logo.png'))
      return () => h('div', { innerHTML: html.value })
    },
  })
  await expect.poll(() => asked).toEqual(['logo.png'])
  isOnline = true
  const returnNetwork = async () => {
    // The tick after each state lets a watcher see both; set together, they could pass as no
    // change.
    for (const state of ['offline', 'online'] as const) {
      push('mail', 'onOpsNetworkStateChanged', { state })
      await nextTick()
    }
  }
  await returnNetwork()
  await expect.poll(() => document.querySelector('img')?.getAttribute('src')).toMatch(/^blob:/)
  // Pictures that show already are not loaded again.
  await returnNetwork()
  // One failed request and one retry. The second return of the network adds none, because no
  // picture is lacking.
  expect(asked).toEqual(['logo.png', 'logo.png'])
})
