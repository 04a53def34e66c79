/*
 * Mounts the SMTP server fields in a browser page and changes the security there, to show when the
 * port changes with it.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { ImapConnectFields } from './connect-flow-types.ts'
import ServerFields from './server-fields.vue'

test('a standard port follows the chosen security, and any other port stays', async () => {
  // Edits are written back into this reactive object, so the component gets its own output as new
  // input.
  const fields = shallowReactive({ smtpHost: '', smtpPort: '465', smtpTls: 'implicit' } as ImapConnectFields)
  showComponent({
    setup: () => () =>
      h(ServerFields, {
        side: 'smtp',
        fields,
        errors: [],
        onUpdateFields: (typed: Partial<ImapConnectFields>) => void Object.assign(fields, typed),
      }),
  })
  const port = page.getByRole('textbox', { name: /port/i })
  const security = page.getByRole('combobox')
  await security.selectOptions('starttls')
  await expect.element(port).toHaveValue('587')
  await security.selectOptions('implicit')
  await expect.element(port).toHaveValue('465')
  // 2465 belongs to neither kind of security, unlike 465 and 587, so the next change must keep it.
  await port.fill('2465')
  await security.selectOptions('starttls')
  await expect.element(port).toHaveValue('2465')
})
