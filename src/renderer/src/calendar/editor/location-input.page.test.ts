import { expect, test } from 'vitest'
import { cdp, page } from 'vitest/browser'
import { h, ref } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import LocationInput from './location-input.vue'

test('places are found for what an input method has written', async () => {
  const searched: string[] = []
  openPageBridge({
    calendar: {
      searchLocations({ query }) {
        searched.push(query)
        const place = { id: 'one', name: query, address: 'Japan', latitude: 35, longitude: 139 }
        return { success: true, data: [place] }
      },
    },
  })
  const address = ref('')
  const takeOver = (text: string) => {
    address.value = text
  }
  showComponent({
    render: () => h(LocationInput, { modelValue: address.value, 'onUpdate:modelValue': takeOver }),
  })
  await page.getByRole('combobox', { name: 'Location' }).click()
  await cdp().send('Input.imeSetComposition', { text: 'とうきょう', selectionStart: 5, selectionEnd: 5 })
  await cdp().send('Input.insertText', { text: '東京' })
  await page.getByRole('option', { name: /東京/ }).click()
  expect(address.value).toBe('東京, Japan')
  expect(searched).toEqual(['東京'])
})
