/*
 * Checks in a browser page that the invite form removes only the submitted addresses from its
 * field once the invitation has succeeded.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import InviteForm from './invite-form.vue'

test('addresses that are typed while others are being invited stay in the field', async () => {
  openPageBridge({ mail: { searchContacts: () => ({ success: true, data: [] }) } })
  const answer = Promise.withResolvers<boolean>()
  showComponent(InviteForm, { excludeEmails: [], invite: () => answer.promise })
  await userEvent.keyboard('ann@x.test{Enter}, bob@x.test')
  const field = page.getByRole('combobox')
  // The invitation is still pending, so the field holds both parts. Only the result `true` removes
  // the submitted one.
  await expect.element(field).toHaveValue('ann@x.test, bob@x.test')
  answer.resolve(true)
  await expect.element(field).toHaveValue('bob@x.test')
})
