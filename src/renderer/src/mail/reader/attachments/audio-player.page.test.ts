import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, ref } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import AudioPlayer from './audio-player.vue'

/** A minute without a sound, as a WAV file: "RIFF", "WAVE", "fmt " and "data" are among the words of its head. */
const silence = (): string => {
  const length = 60 * 8000
  const about = [0x46464952, 36 + length, 0x45564157]
  const format = [0x20746d66, 16, 0x10001, 8000, 8000, 0x80001]
  const head = Uint32Array.of(...about, ...format, 0x61746164, length)
  return URL.createObjectURL(new Blob([head, new Uint8Array(length).fill(128)], { type: 'audio/wav' }))
}

test('a file that replaces a playing one does not start by itself', async () => {
  const src = ref(silence())
  showComponent(() => h(AudioPlayer, { src: src.value }))
  const play = page.getByRole('button', { name: 'Play' })
  await play.click()
  await expect.element(page.getByRole('button', { name: 'Pause' })).toBeVisible()
  src.value = silence()
  await expect.element(play).toBeVisible()
})
