/*
 * Checks in a browser page when discarding a message asks first, and what each answer does.
 * `showMessage` mounts the real composer on a bridge that answers for the mail server, and hands
 * back the discard call and a flag that the discard event sets. The table goes through untouched
 * and written messages, and the last test cancels and goes on typing.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowRef } from 'vue'
import type { EmailRow } from '#shared/types/email.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { ComposerInputs } from '../composer-context.ts'
import InlineComposer from '../inline-composer.vue'
import { buildQuoteContent } from '../quote-block.ts'

const ACCOUNT = exampleAccount('gmail', [])
const editor = page.getByRole('textbox', { name: 'Message', exact: true })
const question = page.getByRole('alertdialog', { name: 'Discard this message?' })
const answer = (name: string) => question.getByRole('button', { name }).click()

/**
 * Subject and body are empty by default, so each case adds only what it is about.
 */
const message = (more: Partial<EmailRow> = {}): EmailRow =>
  exampleEmail('m', '2026-03-12T10:24:00Z', {
    accountId: ACCOUNT.id,
    to: [ACCOUNT.email],
    subject: '',
    htmlBody: '',
    ...more,
  })

const REPLY: Partial<ComposerInputs> = {
  mode: 'reply',
  originMail: message({ htmlBody: '<p>The panel has agreed.</p>', subject: 'Panel' }),
}
/**
 * Clears the recipient that `message` fills in, because in a reopened draft people count as
 * written by the user.
 */
const reopen = (draft: Partial<EmailRow>): Partial<ComposerInputs> => ({
  mode: 'draft',
  originMail: message({ to: [], ...draft }),
})
/**
 * Has recipient, subject and text, yet none of it is the user's. Only typing may lead to a
 * question.
 */
const writtenByAgent: Partial<ComposerInputs> = {
  mode: 'draft',
  initialDraft: {
    to: ['bo@x.example'],
    cc: [],
    bcc: [],
    subject: 'Samples',
    html: '<p>Ready.</p>',
    text: '',
  },
}

const showMessage = async (inputs: Partial<ComposerInputs>) => {
  openPageBridge({
    mail: {
      listSignatures: () => ({
        success: true,
        data: { signatures: [], defaultSignatureId: null, defaultSignaturePerAccount: {} },
      }),
    },
  })
  let isDiscarded = false
  const composer = shallowRef<InstanceType<typeof InlineComposer>>()
  const onDiscard = () => {
    isDiscarded = true
  }
  showComponent(() =>
    h('div', { style: 'display: flex; block-size: 500px; inline-size: 700px' }, [
      h(InlineComposer, { mode: 'new', accounts: [ACCOUNT], ...inputs, onDiscard, ref: composer }),
    ]),
  )
  await expect.element(editor).toBeVisible()
  // The composer ends its filling phase one tick after mounting, and typing before that would not
  // count as an edit.
  await nextTick()
  await nextTick()
  return { discard: () => composer.value?.discard(), isDiscarded: () => isDiscarded }
}

/**
 * The line above the quote is empty, and the answer stands inside the quote as its second
 * paragraph.
 */
const ANSWERED_QUOTE = `<div><br></div>${buildQuoteContent(message({ htmlBody: '<p>When?</p><p>On Friday.</p>' }), { mode: 'reply' })}`

const file = {
  ...{ id: 'f', filename: 'plan.pdf', mimeType: 'application/pdf', size: 4 },
  ...{ contentId: null, isInlineFromApi: false },
}

// Each row gives the test's name, the inputs, the text to type and whether the question must
// appear.
test.for<[name: string, inputs: Partial<ComposerInputs>, typed: string, isAsked: boolean]>([
  ['an answer that nobody has begun', REPLY, '', false],
  ['an answer', REPLY, 'Yes', true],
  ['a reopened draft', reopen({ htmlBody: '<p>Hello</p>' }), '', true],
  [
    'a reopened draft with a picture alone',
    reopen({ htmlBody: '<img src="https://x.example/a.png">' }),
    '',
    true,
  ],
  ['a reopened draft with a file alone', reopen({ attachments: [file] }), '', true],
  ['a reopened draft with a subject alone', reopen({ subject: 'Ideas for May' }), '', true],
  ['a reopened answer that stands in the quote', reopen({ htmlBody: ANSWERED_QUOTE }), '', true],
  ['a reopened draft with nothing in it', reopen({}), '', false],
  ['a draft of the agent', writtenByAgent, '', false],
  ['a draft of the agent in which the user has written', writtenByAgent, 'Dear Bo', true],
])('%s', async ([, inputs, typed, isAsked]) => {
  const { discard, isDiscarded } = await showMessage(inputs)
  if (typed) {
    ;(editor.element() as HTMLElement).focus()
    await userEvent.keyboard(typed)
  }
  // Not awaited, because the promise stays open until the question is answered, which happens
  // below.
  void discard()
  if (isAsked) {
    await expect.element(question).toBeVisible()
    expect(isDiscarded()).toBe(false)
    await answer('Discard')
  }
  // Also proves that no question came up in the other cases: it would stay unanswered, and the
  // flag would never turn true.
  await expect.poll(isDiscarded).toBe(true)
})

test('“Cancel” gives back every letter, and the caret where it was', async () => {
  const { discard, isDiscarded } = await showMessage({ prefillBody: '<p>Hello</p>' })
  const text = editor.element().querySelector('p')?.firstChild ?? null
  ;(editor.element() as HTMLElement).focus()
  // Offset 5 is the end of 'Hello', so typing gives 'Hello Bo'. The 'b' after cancelling makes
  // 'Hello Bob' only if focus and caret have both come back.
  getSelection()?.collapse(text, 5)
  await userEvent.keyboard(' Bo')
  void discard()
  await answer('Cancel')
  await expect.element(question).not.toBeInTheDocument()
  await userEvent.keyboard('b')
  expect(editor.element().textContent).toBe('Hello Bob')
  expect(isDiscarded()).toBe(false)
})
