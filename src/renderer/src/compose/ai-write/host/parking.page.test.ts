/*
 * These tests mount a composer in a browser page, bring its assistant into some state, capture
 * that state and mount the message again with it, to see what comes back. `openMessage` sets up a
 * stubbed bridge that records each start request, and hands out the helpers that share this
 * record. `answer` and `propose` reply to the latest request, so a test first waits until its
 * request has arrived. `show` throws the old composer away, so a state has to be captured before
 * `show` runs.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowRef } from 'vue'
import { applyConfirmed } from '#renderer/core/preferences/preferences.ts'
import type { AiDraftWriteStart, AiWriteProposalRequest, DraftOperation } from '#shared/types/ai-write.ts'
import type { Signature } from '#shared/types/signature.ts'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { ComposerInputs } from '../../composer-context.ts'
import InlineComposer from '../../inline-composer.vue'
import { useSignatures } from '../../store/signature-store.ts'
import type { AiWriteParkedState } from '../park-store.ts'

const ACCOUNT = exampleAccount('gmail', [])
const PERSONAL: Signature = {
  ...{ id: 'personal', name: 'Personal', content: '<p>Warmly, Ada</p>', source: null, isDefault: false },
  ...{ appliedAccounts: [], isDefaultFor: [], createdAt: '', updatedAt: '' },
}
const PICTURE = '<img src="cid:logo">'
/**
 * Its `contentId` is what the `cid:` address in `PICTURE` cites; that links the picture in the
 * body to this attachment.
 */
const LOGO = {
  ...{ id: 'a', filename: 'logo.png', mimeType: 'image/png', size: 1 },
  ...{ contentId: 'logo', isInlineFromApi: true },
}
/**
 * Forty lines overflow the box of 500px that the composer is mounted in, so a scroll position of
 * 90 can hold. In a short body it would fall back to 0.
 */
const BODY = `<p>Hello Ida,</p><p>${'One more line.<br>'.repeat(40)}</p>${PICTURE}`

const openMessage = async () => {
  const requests: AiDraftWriteStart[] = []
  const { push } = openPageBridge({
    mail: {
      listSignatures: () => ({
        success: true,
        data: { signatures: [PERSONAL], defaultSignatureId: null, defaultSignaturePerAccount: {} },
      }),
    },
    aiDraftWrite: {
      start(request) {
        requests.push(request)
        return { success: true, data: true }
      },
      cancel: () => ({ success: true, data: true }),
    },
  })
  const composer = shallowRef<InstanceType<typeof InlineComposer>>()
  const inputs = shallowRef<ComposerInputs>()
  showComponent(() =>
    inputs.value
      ? h('div', { style: 'display: flex; block-size: 500px; inline-size: 700px' }, [
          h(InlineComposer, { ...inputs.value, ref: composer }),
        ])
      : null,
  )
  // Looks the instance up at each call, because `show` replaces it. An instance kept in a variable
  // would be the unmounted one after the next `show`.
  const api = () => {
    if (!composer.value) throw new Error('No composer')
    return composer.value
  }
  return {
    api,
    requests,
    answer(html: string) {
      const { reqId = '' } = requests.at(-1) ?? {}
      push('aiDraftWrite', 'onEvent', { reqId, type: 'chunk', data: html })
      push('aiDraftWrite', 'onEvent', { reqId, type: 'done' })
    },
    propose(...operations: DraftOperation[]) {
      const { reqId = '', body } = requests.at(-1) ?? {}
      // The proposal names the revision that its own request carried, so it refers to the draft as
      // the assistant was given it.
      const { editor_revision: base_revision } = body as AiWriteProposalRequest
      const about = { contract_version: 'ai-write-2', request_id: 'r', summary: 'As you wished' }
      const mutation = { ...about, base_revision, operations }
      push('aiDraftWrite', 'onEvent', { reqId, type: 'v2-mutation', mutation })
      push('aiDraftWrite', 'onEvent', { reqId, type: 'done' })
    },
    async show(htmlBody: string, parked?: AiWriteParkedState | null) {
      // Rendering nothing for one tick unmounts the composer. If the inputs went straight from one
      // message to the next, Vue would keep the instance and only change its props, and nothing
      // would be restored from scratch.
      inputs.value = undefined
      await nextTick()
      inputs.value = {
        mode: 'draft',
        accounts: [ACCOUNT],
        originMail: exampleEmail('draft', '2026-03-12T10:24:00Z', {
          accountId: ACCOUNT.id,
          htmlBody,
          attachments: [LOGO],
        }),
        aiWriteRestore: parked ? { ...parked, key: 'draft:draft', capturedAt: Date.now() } : null,
      }
      // Waits until the body is in the editor, which works because each body used here contains
      // "Hello". The panel may come later than that, so tests wait for it separately.
      await expect.poll(() => composer.value?.snapshot().body).toContain('Hello')
    },
  }
}

/**
 * Locators search anew each time they are used, so these three stay valid across every remount.
 */
const editor = page.getByRole('textbox', { name: 'Message', exact: true })
const panel = page.getByRole('region', { name: 'Write with the assistant' })
const prompt = panel.getByRole('textbox')

test('an answer that waits comes back with its conversation and the place, and can still be accepted or discarded', async () => {
  const { api, show, answer, requests } = await openMessage()
  // The quoted picture has an http address, to check further down that bringing the body back does
  // not put such an address into the editor.
  const body = `${BODY}<blockquote type="cite"><img src="${location.origin}/news.png"></blockquote>`
  await show(body)
  // Taken before the panel opens, as the measure for everything below: neither the panel nor a
  // waiting answer may show in a snapshot.
  const before = api().snapshot().body
  const pictureSource = () => editor.element().querySelector('img')?.src
  const source = pictureSource()
  expect(source).toContain('vedovud-attachment:')
  api().openAiWrite()
  await userEvent.fill(prompt, 'Offer Friday')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => requests.length).toBe(1)
  answer('<p>Friday is fine.</p>')
  await expect.element(panel.getByRole('button', { name: 'Accept' })).toBeVisible()
  const area = editor.element().parentElement as HTMLElement
  // Has to be set before the capture, which reads the scroll position from this element.
  area.scrollTop = 90
  const parked = api().captureAiWriteState()

  // Both rounds start from the same parked state, so a restore must not use it up or change it.
  for (const [name, isKept] of [
    ['Discard', false],
    ['Accept', true],
  ] as const) {
    await show(body, parked)
    await expect.element(panel.getByText('Offer Friday')).toBeVisible()
    expect(editor.element().querySelector('blockquote [src^=http]')).toBeNull()
    await expect.poll(() => editor.element().parentElement?.scrollTop).toBe(90)
    // The answer stands in the editor again at this point, yet the snapshot equals the body from
    // before the assistant. The picture also has its old address, although the parked HTML went
    // through the `cid:` form on its way back.
    expect([api().snapshot().body, pictureSource()]).toEqual([before, source])
    await panel.getByRole('button', { name }).click()
    await expect.element(panel).not.toBeInTheDocument()
    expect(api().snapshot().body.includes('Friday is fine.')).toBe(isKept)
    // After "Accept" the answer is cut out before comparing; after "Discard" there is nothing to
    // cut. Either way the rest has to match to the letter.
    expect(api().snapshot().body.replace('<p>Friday is fine.</p>', '')).toBe(before)
  }
})

test('a prompt that has no answer yet stands in its field again', async () => {
  const { api, show, requests } = await openMessage()
  await show(BODY)
  api().openAiWrite()
  await userEvent.fill(prompt, 'Offer Friday')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => requests.length).toBe(1)
  const parked = api().captureAiWriteState()
  // Capturing drops the running turn before it exports the panel, so the unanswered prompt is in
  // the field and not in the history.
  expect(parked?.panel.chatHistory).toEqual([])
  await show(BODY, parked)
  await expect.element(prompt).toHaveValue('Offer Friday')
})

test('an unused panel that a reply has opened by itself comes back without the keyboard', async () => {
  const { api, show } = await openMessage()
  await show(BODY)
  api().openAiWrite()
  // Opened by hand, the panel takes the focus. This makes the check for focus in the editor below
  // meaningful.
  await expect.element(prompt).toHaveFocus()
  const parked = api().captureAiWriteState()
  if (!parked) throw new Error('No panel')
  // Another device can have changed the text meanwhile.
  for (const body of [BODY, '<p>Hello again,</p>']) {
    // The mode is overwritten to look like a panel that opened by itself. `BODY` matches the
    // parked text, so the session is adopted whole; "Hello again," does not match, so a new
    // session is opened with the trigger `auto_reply`. Both ways must leave the focus in the text.
    await show(body, { ...parked, session: { ...parked.session, initialMode: 'reply_suggestions' } })
    await expect.element(prompt).toBeVisible()
    await expect.element(editor).toHaveFocus()
  }
})

test('a signature that was picked beside an answer comes into the message once that is settled', async () => {
  const { api, show, answer, requests } = await openMessage()
  await show(BODY)
  // The signature is chosen by its id below, so the list has to be there first.
  await useSignatures().ensureLoaded()
  api().openAiWrite()
  await userEvent.fill(prompt, 'Offer Friday')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => requests.length).toBe(1)
  answer('<p>Friday is fine.</p>')
  const accept = panel.getByRole('button', { name: 'Accept' })
  await expect.element(accept).toBeVisible()
  api().applySignature(PERSONAL.id)
  // The choice also survives a second look at another message.
  await show(BODY, api().captureAiWriteState())
  await expect.element(accept).toBeVisible()
  // This state is captured from a composer that was itself restored, so it holds the signature
  // only if the first restore handed the waiting choice on.
  await show(BODY, api().captureAiWriteState())
  await expect.element(accept).toBeVisible()
  expect(api().snapshot().body).not.toContain('Warmly, Ada')
  await accept.click()
  // The `s` flag lets the pattern run across line breaks. Its order also checks that the signature
  // comes after the answer.
  await expect.poll(() => api().snapshot().body).toMatch(/Friday is fine.*Warmly, Ada/s)
})

test('what was selected for the assistant is still selected', async () => {
  const { api, show, requests } = await openMessage()
  await show(BODY)
  getSelection()?.selectAllChildren(editor.element().querySelector('p') as Element)
  api().openAiWrite('shortcut')
  await expect.element(prompt).toBeVisible()
  await show(BODY, api().captureAiWriteState())
  await userEvent.fill(prompt, 'Shorter')
  await userEvent.keyboard('{Enter}')
  // Nothing was sent before the remount, so the first request already depends on the restored
  // selection.
  await expect.poll(() => requests[0]?.body.user_selection_text).toContain('Hello Ida,')
  expect(requests[0]?.body.user_selection_text).not.toContain('One more')
})

// The two rows fail the comparison of bodies in different ways: the first has another text, the
// second has the same text but two pictures instead of one.
test.for([
  ['its text', BODY.replace('Ida', 'Ben')],
  ['its pictures', `${BODY}${PICTURE}`],
])('in a message that has changed %s only the conversation comes back', async ([, changed = '']) => {
  const { api, show, answer, requests } = await openMessage()
  await show(BODY)
  api().openAiWrite()
  await userEvent.fill(prompt, 'Offer Friday')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => requests.length).toBe(1)
  answer('<p>Friday is fine.</p>')
  await expect.element(panel.getByRole('button', { name: 'Accept' })).toBeVisible()
  // Typed but not sent, so the parked state holds one finished turn and an open prompt.
  await userEvent.fill(prompt, 'Warmer')
  const parked = api().captureAiWriteState()
  // Mounted once without a parked state, to learn what the changed message looks like when no
  // assistant has touched it.
  await show(changed)
  const body = api().snapshot().body

  await show(changed, parked)
  await expect.element(prompt).toHaveValue('Warmer')
  await expect.element(panel.getByRole('button', { name: 'Accept' })).not.toBeInTheDocument()
  expect(api().snapshot().body).toBe(body)
  await userEvent.keyboard('{Enter}')
  // The new request still carries the earlier turn, so the history came back and not just the
  // words in the field.
  await expect.poll(() => requests.at(-1)?.body.chat_history.length).toBe(2)
})

test.for<[name: string, operations: DraftOperation[]]>([
  ['the text', [{ type: 'insert_at_anchor', target_id: 'caret', html: '<p>Friday?</p>' }]],
  ['only the subject', [{ type: 'set_subject', subject: 'Friday' }]],
  [
    'a text that is the old one, and the subject',
    [
      { type: 'insert_at_anchor', target_id: 'caret', html: '' },
      { type: 'set_subject', subject: 'Friday' },
    ],
  ],
])('a proposal for %s comes back, and the next prompt is about the same place', async ([, operations]) => {
  applyConfirmed({ aiWriteV2Effective: true })
  // The preference outlives this test's composer, so it is set back even when the test fails.
  onTestFinished(() => applyConfirmed({ aiWriteV2Effective: false }))
  const { api, show, propose, requests } = await openMessage()
  // Sends a prompt and returns the part of its request that describes the place: the text before
  // the cursor and the anchors. `count` is the length before sending, and so the index of the new
  // request.
  const ask = async (words: string) => {
    const count = requests.length
    await userEvent.fill(prompt, words)
    await userEvent.keyboard('{Enter}')
    await expect.poll(() => requests.length).toBe(count + 1)
    const { text_before_cursor: before, ...request } = requests[count]?.body ?? {}
    return { before, anchors: (request as AiWriteProposalRequest).editor_anchors }
  }
  const accept = panel.getByRole('button', { name: 'Accept' })
  await show(BODY)
  // Offset 1 in the first paragraph is behind its only text node, so the cursor stands right after
  // "Hello Ida,".
  getSelection()?.collapse(editor.element().querySelector('p'), 1)
  api().openAiWrite('shortcut')
  const place = await ask('Offer Friday')
  expect(place.before).toContain('Hello Ida,')
  propose(...operations)
  await expect.element(accept).toBeVisible()
  const parked = api().captureAiWriteState()
  // The answer still shows, in case the composer stays.
  await expect.element(accept).toBeVisible()
  await show(BODY, parked)
  await expect.element(panel.getByText('As you wished')).toBeVisible()
  // A proposal moves the panel away from where it was opened. Equal places show that the capture
  // kept the original one.
  expect(await ask('Friendlier')).toEqual(place)
  propose(...operations)
  await accept.click()
  await expect.element(panel).not.toBeInTheDocument()
  const { subject, body } = api().snapshot()
  // The pair says whether the subject changed and whether the new text is in the body. A lone
  // insertion gives false and true; both rows with `set_subject` give true and false, since the
  // empty insertion adds no text.
  expect([subject === 'Friday', body.includes('<p>Friday?</p>')]).toEqual(
    operations.length === 1 && operations[0]?.type === 'insert_at_anchor' ? [false, true] : [true, false],
  )
})
