/*
 * Opens the language menu from a button and picks once by keys and once by pointer. The anchor ref
 * decides whether the menu exists, so both picks end with the menu's own close request and the
 * focus on the button.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowRef } from 'vue'
import { resolveDefaultTranslateLanguage } from '#renderer/core/formats/translate-languages.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import TranslateLanguageMenu from './translate-language-menu.vue'

test('it opens at the chosen language, and a pick by keys or pointer closes it and gives the focus back', async () => {
  const anchor = shallowRef<Element>()
  const selected = shallowRef(resolveDefaultTranslateLanguage('ja-JP'))
  const trigger = page.getByRole('button', { name: 'Language' })
  const open = () => {
    // Setting the anchor both opens the menu and tells it where to stand.
    anchor.value = trigger.element()
  }
  showComponent(() => [
    h('button', { onClick: open }, 'Language'),
    anchor.value &&
      h(TranslateLanguageMenu, {
        anchor: anchor.value,
        selected: selected.value,
        onClose: () => {
          anchor.value = undefined
        },
        // Stores the language without closing, so the menu has to ask for that through onClose as
        // well.
        onPick: language => {
          selected.value = language
        },
      }),
  ])
  const row = (name: string) => page.getByRole('menuitemradio', { name, exact: true })

  await trigger.click()
  await expect.element(row('Japanese')).toHaveFocus()
  await expect.element(row('Japanese')).toBeChecked()
  // One step down from Japanese is Korean, which proves that the keys start at the chosen row.
  await userEvent.keyboard('{ArrowDown}{Enter}')
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
  await expect.element(trigger).toHaveFocus()
  expect(selected.value.name).toBe('Korean')

  await trigger.click()
  await row('Arabic').click()
  await expect.element(trigger).toHaveFocus()
  expect(selected.value.code).toBe('ar-EG')
})
