/*
 * Mounts the status component in a browser page and takes one state object through two phases: a
 * new rule that was saved but could not be enabled, then an existing rule whose changes are
 * stored. The component keeps its props bound to that object, so the second phase also shows that
 * an open tab follows later changes.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import RuleSaveStatus from './rule-save-status.vue'
import type { RuleSaveState } from './rule-status.ts'

test('the status shows risks and errors, and its second tab the text that is stored', async () => {
  // Only the top-level fields are tracked, so a later change must replace `draft` or `target` as a
  // whole.
  const state = shallowReactive<{ -readonly [Name in keyof RuleSaveState]: RuleSaveState[Name] }>({
    draft: {
      name: 'Invoices',
      when: 'invoices',
      actions: [],
      quickSteps: [
        { action: 'forward', to: ['accounts@studio.example', 'tom@studio.example'] },
        { action: 'mark_read' },
      ],
    },
    target: null,
    saving: false,
    updating: false,
    dirty: false,
    saved: false,
    requested: false,
    commitStale: false,
    commitStatus: 'enable_failed',
  })
  showComponent(() => h(RuleSaveStatus, state))
  await expect.element(page.getByRole('alert')).toMatchTextContent(/does not run by itself yet/)
  await expect
    .element(page.getByText('Forwards mail to accounts@studio.example, tom@studio.example'))
    .toBeVisible()
  await expect
    .element(page.getByRole('tabpanel', { name: 'What it does' }))
    .toMatchTextContent(/Mark as read/)

  await page.getByRole('tab', { name: 'What it does' }).click()
  // The click has put the focus on the first tab. The arrow moves it to the next one and Enter
  // opens that.
  await userEvent.keyboard('{ArrowRight}{Enter}')
  const text = page.getByRole('tabpanel', { name: 'Full text' })
  await expect.element(text).toMatchTextContent(/- action: forward to: - "accounts@studio.example"/)

  const target = { slug: 'invoices', source: 'email', name: 'Invoices', mode: 'auto_run' } as const
  // The second tab stays open, and with `draft` null its text must now come from `target.body`.
  Object.assign(state, {
    target: { ...target, body: '- star', when: 'invoices', actions: [] },
    draft: null,
    commitStatus: null,
    saved: true,
  })
  await expect.element(text).toHaveTextContent('- star')
  await expect.element(page.getByRole('status')).toHaveTextContent('Your changes are saved.')
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})
