/*
 * Shows the compose toolbar and the dialog that saves a message as a template in a real browser,
 * and drives them by keyboard and mouse. Each test first calls `openBridge`, which puts prepared
 * answers behind the page's bridge, and then shows a component that gets its data from them. The
 * returned `server` can be changed in the middle of a test, and the lists of events and reports
 * fill up while it runs. The toolbar's inputs are reactive, so a test moves it to another state by
 * replacing them.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { type ComputedRef, computed, h, ref } from 'vue'
import { useSettingsNavigation } from '#renderer/core/shell-requests.ts'
import { MAIL_TEMPLATE_BODY_MAX_BYTES, MAIL_TEMPLATE_NAME_MAX } from '#shared/mail/limits.ts'
import type { MailTemplate } from '#shared/types/mail-template.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { answerTemplates, exampleTemplate } from '#tests/support/page/template-answers.ts'
import MailComposeToolbar from './compose-toolbar.vue'
import SaveTemplateDialog from './save-template-dialog.vue'

/**
 * The searches depend on these texts: "march" occurs only in the first, and the second has an
 * accent and empty lines between its two sentences.
 */
const TEMPLATES = [
  exampleTemplate('Invoice', '<p>Please find it <b>attached</b>.</p>', 'Invoice for March'),
  exampleTemplate('Meeting', '<div>Shall we meet?</div><div><br></div><div><br></div><div>In Café Ada</div>'),
  exampleTemplate('Thanks'),
]

const openBridge = (templates: readonly MailTemplate[] = TEMPLATES, limit?: number) => {
  const events = recordCalls<[name: string, properties?: object]>()
  const data = { signatures: [], defaultSignatureId: null, defaultSignaturePerAccount: {} }
  const { server, answers } = answerTemplates(templates, limit)
  const { push } = openPageBridge({
    tracking: { event: events.answer },
    userCenter: answers.userCenter,
    mail: { ...answers.mail, listSignatures: () => ({ success: true, data }) },
    config: {
      ...answers.config,
      // The two answers differ on purpose: this option is stored and the next one is refused, so a
      // test can tell a switch that waits for the answer from one that moves at once.
      setAiWriteSpaceTrigger: () => true,
      setAiWriteAutoOpenOnReply: () => false,
    },
  })
  return { events: events.calls, server, push }
}

/**
 * `inputs` is read inside the render function, so a new value renders the mounted toolbar again.
 * The returned array is the one that the handler goes on filling.
 */
const showToolbar = (inputs: ComputedRef<object>) => {
  const reports: unknown[][] = []
  showComponent(() =>
    h('div', { class: 'pane' }, [
      h(MailComposeToolbar, {
        onSelectTemplate: (template: MailTemplate, use: object) => void reports.push([template.name, use]),
        ...inputs.value,
      }),
    ]),
  )
  return reports
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const option = (name: string) => page.getByRole('option', { name, exact: true })
/**
 * The focus stays in the search field while the arrows move the highlight, so the highlighted
 * option is read from the field's active descendant. Before the menu is open `element()` throws,
 * which `expect.poll` takes as a reason to try again.
 */
const highlighted = () => {
  const search = page.getByRole('combobox', { name: 'Search templates' }).element()
  return search.ariaActiveDescendantElement?.textContent?.trim()
}

// One test narrows the viewport, and the others need the full width again.
beforeEach(() => page.viewport(900, 600))

test('a template is found by its text and inserted, by keyboard alone', async () => {
  const { events } = openBridge()
  const reports = showToolbar(computed(() => ({ canSaveDraft: () => false })))
  await expect.element(button('Templates')).toBeVisible()
  button('Templates').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(highlighted).toBe('Invoice')
  // Up from the first option goes round to the last, and down from there comes back to the first.
  await userEvent.keyboard('{ArrowUp}')
  await expect.poll(highlighted).toBe('Thanks')
  await userEvent.keyboard('{ArrowDown}')
  await expect.poll(highlighted).toBe('Invoice')
  // Matches "Shall we meet?" and "In Café Ada" across the empty lines between them, whatever the
  // case and the accent.
  await userEvent.keyboard('MEET? in cafe')
  await expect.poll(highlighted).toBe('Meeting')
  await expect.element(page.getByText(/Shall we/)).toHaveTextContent('Shall we meet? In Café Ada')
  await expect.element(option('Invoice')).not.toBeInTheDocument()
  await userEvent.clear(page.getByRole('combobox'))
  await expect.element(option('Invoice')).toBeVisible()
  // Invoice is back at the top of the list, but the highlight stays on the option that had it.
  expect(highlighted()).toBe('Meeting')
  await expect.element(button('Save message as template')).toBeDisabled()
  // The word is in the subject of Invoice and not in its name or body.
  await userEvent.keyboard('march{Enter}')
  await expect.element(button('Templates')).toHaveFocus()
  expect(reports).toEqual([['Invoice', { searched: true }]])
  // The whole list is compared, so a further event for the search or the choice would fail here.
  expect(events).toEqual([['compose_template_opened', { count: 0 }]])
})

test('after picking a file or a template, or closing the time picker, with the mouse, the user can continue to type where they were', async () => {
  openBridge()
  showToolbar(computed(() => ({ canScheduleSend: true })))
  // Stands in for the message text. It lies outside the shown component, so the test has to remove
  // it itself.
  const text = document.body.appendChild(document.createElement('textarea'))
  onTestFinished(() => text.remove())
  text.focus()
  await button('Attach').click()
  await page.getByRole('menuitem', { name: 'Orvisto' }).click()
  await userEvent.keyboard('one')
  await button('Templates').click()
  await option('Thanks').click()
  await userEvent.keyboard('two')
  await button('Send later').click()
  await page.getByRole('menuitem', { name: 'Pick date and time' }).click()
  await button('Cancel').click()
  await userEvent.keyboard('three')
  // Each word is typed right after a menu or picker has closed. Had the focus not come back after
  // the template, "two" would be missing here.
  expect(text.value).toBe('onetwothree')
})

test('the menu says that the templates could not be loaded, and has them the next time', async () => {
  const { server } = openBridge()
  showToolbar(computed(() => ({})))
  server.isDown = true
  await button('Templates').click()
  await expect.element(page.getByText(/could not be loaded/)).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // Nothing is shown anew in between: opening the menu again is enough to ask again, so a failure
  // must not be kept as the answer.
  server.isDown = false
  await button('Templates').click()
  await expect.element(option('Invoice')).toBeVisible()
})

test('what cannot be used is not offered', async () => {
  const { server, push } = openBridge([])
  const inputs = ref<object>({})
  showToolbar(computed(() => inputs.value))
  await expect.element(button('Templates')).toBeVisible()
  inputs.value = { hasTemplates: false }
  await expect.element(button('Templates')).not.toBeInTheDocument()
  inputs.value = {}
  await button('Templates').click()
  await expect.element(page.getByText('No templates yet')).toBeVisible()
  // The changed flag reaches the page only through the push below, which carries no data itself.
  // The menu is still open at that moment and has to close along with its button.
  server.isInternalUser = false
  push('userCenter', 'onInfoArrived', undefined)
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await expect.element(button('Templates')).not.toBeInTheDocument()
  await expect.element(button('Write')).not.toBeInTheDocument()
  await expect.element(button('Send later')).not.toBeInTheDocument()
  inputs.value = { sending: true }
  await expect.element(button('Sending…')).toBeDisabled()
})

test('the row is compact only while its full form does not fit', async () => {
  openBridge()
  const inputs = ref<object>({ hasAi: true, canScheduleSend: true })
  showToolbar(computed(() => inputs.value))
  // Answers whether the row is compact and whether its content fits. Without a footer the first
  // value is undefined, which equals neither expected state, so the poll goes on.
  const row = () => {
    const footer = document.querySelector('footer')
    return [
      footer?.classList.contains('is-compact'),
      (footer?.scrollWidth ?? 0) <= (footer?.clientWidth ?? 0),
    ]
  }
  await page.viewport(400, 600)
  await expect.poll(row).toEqual([false, true])
  const translateState = { buttonLabel: 'Translate the message', langButtonLabel: 'Portuguese' }
  // The same 400 pixels no longer hold the full form once the two labels of the translation are
  // added.
  inputs.value = { ...inputs.value, translateState }
  await expect.poll(row).toEqual([true, true])
  await page.viewport(900, 600)
  await expect.poll(row).toEqual([false, true])
  await page.viewport(364, 600)
  await expect.poll(row).toEqual([true, true])
  inputs.value = { ...inputs.value, checking: true }
  await expect.element(button('Checking…')).toBeVisible()
  await expect.poll(row).toEqual([true, true])
  inputs.value = { ...inputs.value, checking: false }
  await page.viewport(400, 600)
  // The compact row fits here, yet that is no reason to expand: the full form with the translation
  // still needs more than 400 pixels. Only dropping the translation below brings it back.
  await expect.poll(row).toEqual([true, true])
  inputs.value = { hasAi: true, canScheduleSend: true }
  await expect.poll(row).toEqual([false, true])
})

test('the row keeps its form while a message is checked or sent', async () => {
  openBridge()
  const inputs = ref<object>({})
  showToolbar(computed(() => inputs.value))
  await expect.element(button('Send')).toBeVisible()
  const widthOf = (name: string) => button(name).element().getBoundingClientRect().width
  // Measured before any change, because the button named "Send" is gone once its label changes.
  const width = widthOf('Send')
  for (const [state, name] of [
    ['checking', 'Checking…'],
    ['sending', 'Sending…'],
  ] as const) {
    // Replaces the inputs as a whole, so "checking" is no longer set when "sending" is.
    inputs.value = { [state]: true }
    await expect.element(button(name)).toBeVisible()
    expect(widthOf(name)).toBeLessThanOrEqual(width)
  }
})

test('the options of the assistant move only when they are stored, and lead to the settings', async () => {
  const { events } = openBridge()
  showToolbar(computed(() => ({ hasAi: true })))
  await button('When the assistant opens').click()
  const [onReply, withSpace] = ['By itself on a reply', 'With Space on an empty line'].map(name =>
    page.getByRole('switch', { name }),
  )
  await onReply?.click()
  await withSpace?.click()
  // Both switches start on, so this finds nothing until one has moved, and exactly one must be
  // off. The refused switch for replies has therefore stayed on, and only the stored one is
  // reported below.
  await expect.element(page.getByRole('switch', { checked: false })).toHaveAccessibleName(/Space/)
  expect(events).toEqual([
    ['settings_ai_write_space_trigger_changed', { enabled: 'false', source: 'toolbar' }],
  ])
  await button('More settings').click()
  await expect
    .poll(() => useSettingsNavigation().request.value)
    .toEqual({ tab: 'general', focus: 'aiWriteOpen' })
})

/**
 * `given` is spread last and so overrides the defaults. The blanks around the subject show that
 * names and subjects are trimmed. Closing removes the dialog, which the tests wait for as the sign
 * that it is done.
 */
const showSaveDialog = (given: object = {}) => {
  const reports: unknown[] = []
  const isOpen = ref(true)
  showComponent(() =>
    isOpen.value
      ? h(SaveTemplateDialog, {
          ...{ subject: ' Thanks ', bodyHtml: '<p>a</p>', hasUnsavedImages: false, ...given },
          onSaved: name => reports.push(name),
          onClose: () => (isOpen.value = false),
        })
      : null,
  )
  return reports
}
const dialog = page.getByRole('dialog', { name: 'Save as template' })

// Two parts want the focus at once: the closing menu gives it back to its button, and the new
// dialog takes it for the name. The dialog has to win.
test("after the message is saved as a template, the focus is in the template's name", async () => {
  openBridge()
  const isNaming = ref(false)
  const onSaveTemplate = () => {
    isNaming.value = true
  }
  showComponent(() => [
    h(MailComposeToolbar, { onSaveTemplate }),
    isNaming.value && h(SaveTemplateDialog, { subject: '', bodyHtml: '<p>a</p>', hasUnsavedImages: false }),
  ])
  await expect.element(button('Templates')).toBeVisible()
  button('Templates').element().focus()
  await userEvent.keyboard('{Enter}')
  await button('Save message as template').click()
  await expect.element(dialog.getByRole('textbox')).toHaveFocus()
})

test('at the limit a template can still be replaced, and a failed save keeps what was typed', async () => {
  // Three templates at a limit of three: no new one fits, but a name that exists can still be
  // overwritten.
  const { events, server } = openBridge(TEMPLATES, 3)
  const reports = showSaveDialog()
  await expect.element(button('Save as new')).toBeDisabled()
  server.isDown = true
  await userEvent.keyboard('{Enter}')
  await expect.element(dialog.getByText(/was not saved/)).toBeVisible()
  // No template has this name, so there is nothing to replace and the limit blocks the save.
  await userEvent.fill(page.getByRole('textbox'), 'Other')
  await expect.element(dialog.getByText(/You have 3/)).toBeVisible()
  await expect.element(button('Save')).toBeDisabled()
  // The blank at the end is trimmed, so the name matches Meeting and the save goes to its id.
  await userEvent.fill(page.getByRole('textbox'), 'Meeting ')
  server.isDown = false
  await button('Replace').click()
  await expect.element(dialog).not.toBeInTheDocument()
  const content = { name: 'Meeting', subject: 'Thanks', bodyHtml: '<p>a</p>' }
  // The failed attempt has left neither a save nor a report. The subject is still that of the
  // message, although the name was typed anew.
  expect([server.saves, reports]).toEqual([[['id-Meeting', content]], ['Meeting']])
  expect(events).toEqual([['compose_template_saved', { mode: 'replace', has_subject: true }]])
})

test('saving a second template of the same name adds one', async () => {
  const { server } = openBridge()
  showSaveDialog()
  // Thanks exists already, but below the limit the save goes out as "new" and not under the id of
  // the existing template.
  await button('Save as new').click()
  await expect.element(dialog).not.toBeInTheDocument()
  expect(server.saves).toEqual([['new', { name: 'Thanks', subject: 'Thanks', bodyHtml: '<p>a</p>' }]])
})

// The character takes three bytes in UTF-8, so half the limit in characters is one and a half
// times the limit in bytes. A check of the string's length would let it pass.
test.for([
  [{ hasUnsavedImages: true }, /Some pictures/],
  [{ bodyHtml: '字'.repeat(MAIL_TEMPLATE_BODY_MAX_BYTES / 2) }, /too long/],
] as const)('a message that no template can hold is refused: %s', async ([given, reason]) => {
  openBridge()
  const subject = 'x'.repeat(MAIL_TEMPLATE_NAME_MAX + 1)
  showSaveDialog({ subject, ...given })
  await expect.element(dialog.getByText(reason)).toBeVisible()
  await expect.element(button('Save')).toBeDisabled()
  // The subject is one character over the limit for names, so the proposed name is cut to exactly
  // the limit.
  await expect.element(page.getByRole('textbox')).toHaveValue(subject.slice(1))
  await userEvent.keyboard('{Escape}')
  await expect.element(dialog).not.toBeInTheDocument()
})
