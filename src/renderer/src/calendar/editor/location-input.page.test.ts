import { expect, test } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import LocationInput from './location-input.vue'

const openField = () => {
  const searched: string[] = []
  const server = { wait: Promise.resolve() }
  openPageBridge({
    calendar: {
      async searchLocations({ query }) {
        searched.push(query)
        await server.wait
        const place = { id: query, name: `${query} harbour`, address: 'Coast', latitude: 35, longitude: 139 }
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
  return { server, searched, address }
}
const field = page.getByRole('combobox', { name: 'Location' })

test('places are found for what an input method has written', async () => {
  const { searched, address } = openField()
  await field.click()
  await cdp().send('Input.imeSetComposition', { text: 'とうきょう', selectionStart: 5, selectionEnd: 5 })
  await cdp().send('Input.insertText', { text: '東京' })
  await page.getByRole('option', { name: /東京/ }).click()
  expect(address.value).toBe('東京 harbour, Coast')
  expect(searched).toEqual(['東京'])
})

test('Enter takes no place that was found for less than has been typed since', async () => {
  const { server, address } = openField()
  await field.click()
  await userEvent.keyboard('Ber')
  await expect.element(page.getByRole('option', { name: /^Ber harbour/ })).toBeVisible()
  const late = Promise.withResolvers<void>()
  server.wait = late.promise
  await userEvent.keyboard('lin{Enter}')
  expect(address.value).toBe('Berlin')
  late.resolve()
  await expect.element(page.getByRole('option', { name: /^Berlin harbour/ })).toBeVisible()
  await userEvent.keyboard('{Enter}')
  expect(address.value).toBe('Berlin harbour, Coast')
})
