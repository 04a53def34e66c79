/*
 * Tries a rule in a page against a bridge that answers with a match. The preview sits in a form
 * with a Save button, because a stray submit is what it has to avoid: Enter in the text field and
 * on a radio button must leave the count of submits at zero.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import type { SendCheckRulePreviewRequest } from '#shared/send-check/rules.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { message, question } from '#tests/support/send-check/example-records.ts'
import SendCheckRulePreview from './rule-preview.vue'

test('a rule is tried on the open message, beside what the user expects, and saves nothing', async () => {
  const asked: SendCheckRulePreviewRequest[] = []
  openPageBridge({
    sendCheck: {
      previewRule(_id, request) {
        asked.push(request)
        return { success: true, data: { matched: true, model: 'zara-latest', durationMs: 3 } }
      },
    },
  })
  let saves = 0
  const onSubmit = (event: Event) => {
    event.preventDefault()
    saves += 1
  }
  const props = { question, title: '<i>Late</i>', previewDraft: message }
  showComponent({
    setup: () => () => h('form', { onSubmit }, [h(SendCheckRulePreview, props), h('button', 'Save')]),
  })
  const button = (name: string) => page.getByRole('button', { name })

  await button('Use the open message').click()
  await page.getByRole('textbox', { name: 'Subject' }).fill('Oak')
  await userEvent.keyboard('{Enter}')
  await button('Try it').click()
  await expect.element(page.getByText('As expected')).toBeVisible()
  await expect.element(page.getByText('<i>Late</i>')).toBeVisible()
  // Changing the expectation only judges the last answer anew. No second request is sent, which
  // the single entry in asked proves below.
  await page.getByRole('radio', { name: 'is fine' }).click()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Not as expected')).toBeVisible()
  expect(asked).toEqual([
    { question, draft: expect.objectContaining({ subject: 'Oak', body: message.body }) },
  ])
  expect(saves).toBe(0)

  // A result belongs to the message it was made on, so switching to an example takes it away.
  await button('Use an example').click()
  await expect.element(page.getByText('Not as expected')).not.toBeInTheDocument()
})
