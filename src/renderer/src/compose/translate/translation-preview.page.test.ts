/*
 * Drives the translation preview through a real composer and toolbar in a browser page, with a
 * scripted bridge in place of the translator. writeDraft mounts both and records the requests they
 * send; the test then plays the translator by answering the lines and ending the run. A request
 * stays open until the test ends it or the preview cancels it. Results are mostly polled, because
 * events and rendering arrive later than the key or click that caused them.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowRef } from 'vue'
import { setDefaultBindings } from '#renderer/core/keymap/bindings.ts'
import { DEFAULT_BINDINGS } from '#renderer/core/keymap/default-bindings.ts'
import { installShortcutDispatcher } from '#renderer/core/keymap/dispatcher.ts'
import type { MailTranslateEvent, MailTranslateRequest } from '#shared/types/mail-translate.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import MailComposeToolbar from '../compose-toolbar.vue'
import type { ComposerInputs } from '../composer-context.ts'
import InlineComposer from '../inline-composer.vue'

const GMAIL = exampleAccount('gmail', [])
const ORIGIN = exampleEmail('origin', '2026-03-12T10:24:00Z', {
  accountId: GMAIL.id,
  htmlBody: '<p>Quoted</p>',
})

const editor = page.getByRole('textbox', { name: 'Message', exact: true })
const preview = page.getByRole('dialog', { name: 'Translation' })
const translateButton = page.getByRole('button', { name: 'Translate', exact: true })
/**
 * The text of a row is the line and its translation without a gap, so "Hi" with "Salut" reads
 * "HiSalut". A line that has no translation ends in a dash.
 */
const rows = () =>
  preview
    .getByRole('listitem')
    .elements()
    .map(row => row.textContent)

/** A composer with its toolbar. `answer` tells what has become of each line of the latest request. */
const writeDraft = async (inputs: Partial<ComposerInputs>) => {
  const runs: MailTranslateRequest[] = []
  const cancelled: string[] = []
  const { push } = openPageBridge({
    mail: {
      listSignatures: () => ({
        success: true,
        data: { signatures: [], defaultSignatureId: null, defaultSignaturePerAccount: {} },
      }),
      // Only accepts the request. The translations come later as pushed events, when a test calls
      // answer or end.
      translateStart: request => {
        runs.push(request)
        return { success: true, data: true }
      },
      translateCancel: ({ reqId }) => {
        cancelled.push(reqId)
        return { success: true, data: true }
      },
    },
  })
  // Escape closes the preview by a command of the keymap, so these tests need the bindings and the
  // dispatcher.
  setDefaultBindings(DEFAULT_BINDINGS)
  onTestFinished(installShortcutDispatcher())
  const composer = shallowRef<InstanceType<typeof InlineComposer>>()
  const changes = vi.fn()
  showComponent(() =>
    h('div', { class: 'pane', style: 'block-size: 600px; inline-size: 700px' }, [
      h(InlineComposer, {
        mode: 'new',
        accounts: [GMAIL],
        ...inputs,
        ref: composer,
        onDirty: changes,
      }),
      h(MailComposeToolbar, {
        translateState: {
          buttonLabel: 'Translate',
          langButtonLabel: composer.value?.previewLanguage.name ?? '',
        },
        onTranslate: () => composer.value?.openTranslatePreview(),
        'onPick-language': (button: Element) => composer.value?.openTranslateLangMenu(button),
      }),
    ]),
  )
  // The toolbar takes its language label from the composer, which the ref holds only after the
  // first rendering.
  await nextTick()
  await nextTick()
  const tell = (event: MailTranslateEvent) => push('mail', 'onTranslateEvent', event)
  return {
    runs,
    cancelled,
    changes,
    api: () => composer.value ?? expect.unreachable('The composer is closed'),
    awaitRun: (count: number) => expect.poll(() => runs).toHaveLength(count),
    // The status follows from the translation: an empty one is an error, the unchanged text is
    // skipped, anything else is a success. The latest request is answered unless an older one is
    // passed, which plays a late answer.
    answer(translate: (text: string) => string, run = runs.at(-1)) {
      for (const { node_id: nodeId, text } of run?.nodes ?? []) {
        const translatedText = translate(text)
        const status = { '': 'error', [text]: 'skipped' }[translatedText] ?? 'success'
        tell({ reqId: run?.reqId ?? '', type: 'node', nodeId, status, translatedText } as MailTranslateEvent)
      }
    },
    end: (ending: { type: 'done'; failedCount: number } | { type: 'error'; message: string }) =>
      tell({ reqId: runs.at(-1)?.reqId ?? '', ...ending }),
  }
}

test('the lines of a reply are translated beside themselves, without its quote, and nothing is saved', async () => {
  const { runs, changes, api, awaitRun, answer, end } = await writeDraft({
    mode: 'reply',
    originMail: ORIGIN,
  })
  await editor.click()
  await userEvent.keyboard('Hi{Enter}Ada{Enter}Hi')
  const before = api().snapshot()
  changes.mockClear()

  await translateButton.click()
  await awaitRun(1)
  expect(runs[0]?.nodes.map(({ text }) => text)).toEqual([before.subject, 'Hi', 'Ada', 'Hi'])
  // The subject gets an empty answer and keeps its dash, and "Ada" comes back unchanged and is
  // skipped. The answer for "Hi" holds markup, which the row must show as plain text.
  answer(text => ({ Hi: '<b>Hallo</b>', Ada: 'Ada' })[text] ?? '')
  end({ type: 'done', failedCount: 1 })
  await expect.poll(rows).toEqual([`${before.subject}—`, 'Hi<b>Hallo</b>', 'AdaAda', 'Hi<b>Hallo</b>'])
  await expect.element(preview.getByRole('status')).not.toBeInTheDocument()

  expect(api().snapshot()).toEqual(before)
  await expect.element(preview).toBeVisible()
  expect(changes).not.toHaveBeenCalled()
  await userEvent.keyboard('{Escape}')
  await expect.element(translateButton).toHaveFocus()
  editor.element().focus()
  // Undo must still reach the typing after the preview was open.
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(api().snapshot().body).not.toBe(before.body)
})

test('only the language that was chosen last is shown, and an edit closes the preview without taking the focus', async () => {
  const { runs, cancelled, awaitRun, answer } = await writeDraft({ prefillBody: '<p>Hi</p>' })
  const pick = async (from: string, to: string) => {
    await page.getByRole('button', { name: from, exact: true }).click()
    await page.getByRole('menuitemradio', { name: to, exact: true }).click()
  }
  await pick('English', 'German')
  await expect.element(preview).toHaveFocus()
  await pick('German', 'French')
  await awaitRun(2)
  // Choosing the language that is already shown starts no third request, as the list of target
  // languages below proves.
  await pick('French', 'French')
  expect(cancelled).toContain(runs[0]?.reqId)
  // The German answer comes in after French was chosen, and must not appear beside the line.
  answer(() => 'Hallo', runs[0])
  answer(() => 'Salut')
  await expect.poll(rows).toEqual(['HiSalut'])
  expect(runs.map(({ targetLanguage }) => targetLanguage)).toEqual(['German', 'French'])

  const subject = page.getByRole('textbox', { name: 'Subject' })
  await subject.click()
  // The subject is translated too, so a letter typed there makes the preview outdated. The French
  // run was never ended, and closing must cancel it.
  await userEvent.keyboard('P')
  await expect.element(preview).not.toBeInTheDocument()
  await expect.element(subject).toHaveFocus()
  await expect.poll(() => cancelled).toContain(runs[1]?.reqId)
  await translateButton.click()
  await awaitRun(3)
  // The focus is set by script, because the preview lies over the editor and would take a click.
  editor.element().focus()
  await userEvent.keyboard('x')
  await expect.element(preview).not.toBeInTheDocument()
})

test('a line in Hebrew is read from the right, also when it begins with a Latin name', async () => {
  const { awaitRun, answer } = await writeDraft({ prefillBody: '<p>Zudar has sent it.</p>' })
  await page.getByRole('button', { name: 'English', exact: true }).click()
  await page.getByRole('menuitemradio', { name: 'Hebrew', exact: true }).click()
  await awaitRun(1)
  // The first letter is Latin, so a direction guessed from the start of the line would be left to
  // right.
  answer(() => 'Zudar שלחה.')
  const line = preview.getByText('Zudar שלחה.')
  await expect.element(line).toBeVisible()
  const { direction, textAlign } = getComputedStyle(line.element())
  expect([direction, textAlign]).toEqual(['rtl', 'left'])
})

test('an empty draft is not sent to the translator, and a failure is shown', async () => {
  const { runs, awaitRun, end } = await writeDraft({})
  await translateButton.click()
  await expect.element(preview.getByText(/^Write something first/)).toBeVisible()
  await userEvent.keyboard('{Escape}')
  expect(runs).toHaveLength(0)

  await editor.fill('Hi')
  await translateButton.click()
  await awaitRun(1)
  // The run ends before any line is answered, so the row keeps its dash.
  end({ type: 'error', message: 'HTTP 403' })
  await expect.element(preview.getByText(/could not be translated/)).toBeVisible()
  expect(rows()).toEqual(['Hi—'])
})

test('the preview covers the text, and moves up with it when the header becomes smaller', async () => {
  const recipients = Array.from({ length: 40 }, (_, index) => `person-${index}@mail.test`)
  await writeDraft({ prefillTo: recipients, prefillBody: '<p>Hi</p>' })
  const areaTop = () => document.querySelector('.body-area')?.getBoundingClientRect().top ?? 0
  const previewTop = () => preview.element().getBoundingClientRect().top
  await translateButton.click()
  // A precision of -1 allows a difference of less than 5 pixels.
  await expect.poll(previewTop).toBeCloseTo(areaTop(), -1)
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  await expect.element(page.getByRole('textbox', { name: 'Subject' })).toHaveFocus()
  const before = areaTop()
  // Keeps the first ten recipients and removes the rest, so that the header shrinks while the
  // preview is open.
  for (const chip of page.getByRole('button', { name: 'Remove recipient' }).elements().slice(10)) {
    if (chip instanceof HTMLElement) chip.click()
    await nextTick()
  }
  expect(areaTop()).toBeLessThan(before - 20)
  // The overlay's top is rounded to whole pixels, so it can lie half a pixel off. Polling gives
  // the resize observer time to move it.
  await expect.poll(() => Math.abs(previewTop() - areaTop())).toBeLessThan(1)
})
