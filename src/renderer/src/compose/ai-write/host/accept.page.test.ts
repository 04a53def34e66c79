/*
 * Runs the accept handling in a browser page: `openComposer` mounts the recipient rows and an
 * editable element around a composer, and the tests hand answers to it as the panel would. Answers
 * with `metadata` may need a lookup of names, which the page bridge serves from a small address
 * book. Those with `v2` are applied as a whole and can be undone. Lookups end after `accept` has
 * returned, so the tests poll for the outcome, or hold the search back to act in between.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowRef } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import { containsTyped } from '#shared/text/plain-letters.ts'
import type { FoundContact } from '#shared/types/contacts.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { type Composer, createComposer, provideComposer } from '../../composer.ts'
import ComposerHeader from '../../message/composer-header.vue'
import type { AiWriteAcceptPayload } from '../panel-contract.ts'
import type { AiWriteMetadata } from '../panel-state.ts'

const contact = (displayName: string, email: string): FoundContact => ({ displayName, email, photoUrl: null })

const ADDRESS_BOOK = [
  contact('Ida Berg', 'ida@mail.test'),
  contact('Ben Lund', 'ben@mail.test'),
  contact('Ben Lundgren', 'lundgren@mail.test'),
  contact('Cy', 'cy@mail.test'),
  contact('Ida', 'messages-noreply@social.test'),
  contact('Martína', 'mb@mail.test'),
  contact('Магдалена', 'magda@mail.test'),
  contact('Noa (Tracker)', 'tracker@mail.test'),
]

const openComposer = async (html = '<p>Hello</p>') => {
  const held = Promise.withResolvers<void>()
  // Each search reads `wait` when it starts. It is settled from the outset, so searches answer at
  // once until `holdSearch` puts the open promise in its place.
  const search = { wait: Promise.resolve() }
  openPageBridge({
    tracking: { event: () => ({ success: true, data: true }) },
    mail: {
      searchContacts: async ({ prefix }) => {
        await search.wait
        return {
          success: true,
          data: ADDRESS_BOOK.filter(({ displayName }) => containsTyped(displayName, prefix)),
        }
      },
      // The directory knows Ida under the same address, and answers nobody else.
      searchContactsRemote: ({ query }) =>
        query === 'Ida'
          ? { success: true, data: [contact('Ida B.', 'IDA@mail.test')] }
          : { success: false, error: { message: 'offline' } },
    },
  })
  const composer = shallowRef<Composer>()
  showComponent({
    setup() {
      const created = createComposer({ mode: 'new', accounts: [exampleAccount('gmail', [])] }, () => {})
      provideComposer(created)
      composer.value = created
      // Vue calls a function ref with the element on mount and with null on unmount, so the
      // composer does not keep a removed editor.
      const hold = (element: unknown) => {
        created.editor = element as HTMLElement | null
      }
      const text = { contenteditable: true, tabindex: 0, innerHTML: html }
      return () => [h(ComposerHeader), h('div', { ref: hold, ...text })]
    },
  })
  await nextTick()
  if (!composer.value) throw new Error('No composer')
  const { state, handleCursorAiWriteAccept, aiWrite } = composer.value
  // The draft from which the tests start: unless they set something else, "Lunch" and Cy in an
  // expected value mean that the answer has left them alone.
  Object.assign(state, { priming: false, subject: 'Lunch', to: ['Cy <cy@mail.test>'] })
  return {
    composer: composer.value,
    state,
    aiWrite,
    holdSearch: () => {
      search.wait = held.promise
      return held.resolve
    },
    // Fills the required fields with null, so a test names only what it is about. Without `v2` the
    // answer takes the metadata path.
    accept: (payload: Partial<AiWriteAcceptPayload>) =>
      handleCursorAiWriteAccept({ content: null, metadata: null, aiHtml: null, ...payload }),
    recipients: () => [state.to, state.cc, state.bcc].map(list => list.join()).join(' | '),
  }
}

// Mere names are added to a row, while an address or the `recipients_updated` flag replaces its
// entries. So "Ida" joins Cy without the flag and takes Cy's place with it. An empty subject
// counts only with `subject_updated`.
test.for<[metadata: AiWriteMetadata, subject: string, recipients: string]>([
  [{ subject: ' Dinner ' }, 'Dinner', 'Cy <cy@mail.test> |  | '],
  [{ subject: '[Subject]' }, 'Lunch', 'Cy <cy@mail.test> |  | '],
  [{ subject: 'Fwd: ' }, 'Lunch', 'Cy <cy@mail.test> |  | '],
  [{ subject: '' }, 'Lunch', 'Cy <cy@mail.test> |  | '],
  [{ subject: '', subject_updated: 'true' }, '', 'Cy <cy@mail.test> |  | '],
  [
    { to: 'Di <di@mail.test>; Ida', bcc: 'eve@mail.test' },
    'Lunch',
    'di@mail.test,ida@mail.test |  | eve@mail.test',
  ],
  [{ to: 'Cy, Ida' }, 'Lunch', 'Cy <cy@mail.test>,ida@mail.test |  | '],
  [{ cc: 'Ida' }, 'Lunch', 'Cy <cy@mail.test> | ida@mail.test | '],
  [{ to: '', recipients_updated: 'true' }, 'Lunch', ' |  | '],
  [{ to: 'Ida', recipients_updated: 'true' }, 'Lunch', 'ida@mail.test |  | '],
  [{ to: 'Cy, Ida', recipients_updated: 'true' }, 'Lunch', 'Cy <cy@mail.test>,ida@mail.test |  | '],
  [{ to: 'Ida', cc: 'Cy', recipients_updated: 'true' }, 'Lunch', 'ida@mail.test | Cy <cy@mail.test> | '],
  // Two people have "Ben" in their names, but only one is called exactly this.
  [{ to: 'Ben Lund' }, 'Lunch', 'Cy <cy@mail.test>,ben@mail.test |  | '],
])('an accepted answer changes subject and recipients: %o', async ([metadata, subject, recipients]) => {
  const { accept, state, recipients: shown } = await openComposer()
  // Without `before` the current state is compared with itself, so nothing counts as edited by the
  // user.
  accept({ metadata })
  await expect.poll(shown).toBe(recipients)
  // The rows for Cc and Bcc open only when the answer puts somebody there.
  expect([state.subject, state.ccOpen, state.bccOpen]).toEqual([
    subject,
    metadata.cc !== undefined,
    metadata.bcc !== undefined,
  ])
})

test('the subject and the people that the user has typed while the answer arrived stay', async () => {
  const { accept, state, recipients } = await openComposer()
  const before = { subject: 'Lunch', to: ['cy@mail.test', 'out@mail.test'], cc: [], bcc: [] }
  Object.assign(state, { subject: 'Supper', to: ['Cy <cy@mail.test>', 'new@mail.test', 'ida@mail.test'] })
  accept({ metadata: { subject: 'Dinner', to: 'Ida <ida@mail.test>, out@mail.test', before } })
  expect([state.subject, recipients()]).toEqual(['Supper', 'new@mail.test,ida@mail.test |  | '])
})

test('an answer with names only moves no recipient, and restores none that the user has moved or removed', async () => {
  const { accept, composer, state, recipients } = await openComposer()
  const acceptNames = async (metadata: AiWriteMetadata) => {
    accept({ metadata: { ...metadata, recipients_updated: 'true' } })
    // No lookup should be needed here. Should one start, the wait lets its result show up in the
    // comparison.
    await expect.poll(() => state.aiLookupsRunning).toBe(0)
    return [recipients(), composer.stopAtOpenName()]
  }
  // Both entries are called Ann, so the name alone cannot tell them apart. Each row keeps its own
  // Ann and must not get the other one as well.
  Object.assign(state, { to: ['Ann <work@mail.test>'], cc: ['Ann <home@mail.test>'] })
  expect(await acceptNames({ to: 'Ann', cc: 'Ann' })).toEqual([
    'Ann <work@mail.test> | Ann <home@mail.test> | ',
    false,
  ])

  const before = { subject: '', to: ['Cy <cy@mail.test>', 'Ida <ida@mail.test>'], cc: [], bcc: [] }
  // Cy has moved to Cc and Ida is gone. Both count as settled although To lacks them, otherwise a
  // lookup would put them back.
  Object.assign(state, { to: [], cc: ['Cy <cy@mail.test>'] })
  expect(await acceptNames({ to: 'Cy, Ida', before })).toEqual([' | Cy <cy@mail.test> | ', false])
})

// Each name fits an entry only in part, such as "tina" at the end of "Martína" once accents are
// ignored. Picking that entry could send the message to a stranger.
test.for([
  ['can mean two people', 'Ben'],
  ['only ends that of somebody else', 'tina'],
  ['only ends that of somebody else, written with another letter', 'Алёна'],
  ['only begins that of somebody else', 'Ida Ber'],
  ['only a tracker has written in', 'Noa'],
])('a name that %s waits in its row, and the user is told', async ([, name]) => {
  const { accept } = await openComposer()
  accept({ metadata: { cc: name } })
  await expect.element(page.getByRole('combobox', { name: 'Cc' })).toHaveValue(name)
  expect(useAppToast().toasts.value[0]?.text).toContain(name)
})

test('a name without a match waits in its row, once, behind what the user has typed there', async () => {
  const { accept } = await openComposer()
  const to = page.getByRole('combobox', { name: 'To', exact: true })
  // The comma belongs to one open name, because the names in a row are split at "; " only.
  await userEvent.fill(to, 'Lee, Max')
  accept({ metadata: { to: 'Ben, Zoe' } })
  await expect.element(to).toHaveValue('Lee, Max; Ben; Zoe')
  // Zoe waits in the row already and the names are merged through a set, so only Eva is added.
  accept({ metadata: { to: 'Zoe, Eva' } })
  await expect.element(to).toHaveValue('Lee, Max; Ben; Zoe; Eva')
})

test('a search for a name takes neither the focus nor the words of a user who writes on', async () => {
  const { accept, holdSearch } = await openComposer()
  const answer = holdSearch()
  accept({ metadata: { to: 'Ben' } })
  const to = page.getByRole('combobox', { name: 'To', exact: true })
  await userEvent.click(to)
  // Typing after `accept` marks the user as active. Together with the focus in this row, that
  // keeps the lookup from writing there.
  await userEvent.keyboard('eve@ma')
  answer()
  // The toast follows the decision about the row, so once it shows, the value below is final.
  await expect.poll(() => useAppToast().toasts.value[0]?.text).toContain('Ben')
  await expect.element(to).toHaveValue('eve@ma')
})

test.for(['Message', 'Cc'])(
  'a name without a match also waits in its row when the user writes on: %s',
  async name => {
    const { accept, composer, state, holdSearch } = await openComposer()
    state.ccOpen = true
    const to = page.getByRole('combobox', { name: 'To', exact: true })
    await userEvent.fill(to, 'Zoe')
    const answer = holdSearch()
    accept({ metadata: { to: 'Ben' } })
    // The focus lies outside To this time, so the name may be written there, but without drawing
    // the focus away.
    const written = name === 'Cc' ? page.getByRole('combobox', { name }).element() : composer.editor
    if (written instanceof HTMLElement) written.focus()
    await userEvent.keyboard('More')
    answer()
    await expect.element(to).toHaveValue('Zoe; Ben')
    expect(document.activeElement).toBe(written)
  },
)

test('a message waits for the person whose name is looked up', async () => {
  const { accept, composer, state, recipients, holdSearch } = await openComposer()
  Object.assign(state, { fromAccountId: exampleAccount('gmail', []).id, bodyIsEmpty: false })
  await expect.poll(() => composer.canSend).toBe(true)
  const answer = holdSearch()
  accept({ metadata: { cc: 'Ida' } })
  // `accept` raises the count of running lookups before it returns, so no poll is needed.
  expect(composer.canSend).toBe(false)
  answer()
  await expect.poll(() => composer.canSend).toBe(true)
  expect(recipients()).toBe('Cy <cy@mail.test> | ida@mail.test | ')
})

test('no recipient is added to a message that is sent while a name is looked up', async () => {
  const { accept, aiWrite, recipients, holdSearch } = await openComposer()
  const answer = holdSearch()
  accept({ metadata: { to: 'Ida' } })
  aiWrite.forgetLookups()
  answer()
  // A later search is not mixed up with the one that was given up.
  accept({ metadata: { cc: 'Ida' } })
  // The search that was given up must notice that its epoch has passed, or Ida would stand in To
  // as well.
  await expect.poll(recipients).toBe('Cy <cy@mail.test> | ida@mail.test | ')
})

test('a message is not sent when that accepts an answer which replaces its recipients by a mere name', async () => {
  const { accept, composer, state, recipients } = await openComposer()
  Object.assign(state, { fromAccountId: exampleAccount('gmail', []).id, bodyIsEmpty: false })
  await expect.poll(() => composer.canSend).toBe(true)
  state.isCommittingForSend = true
  accept({ metadata: { bcc: 'Ida' } })
  // The answer only adds Ida, so the message may leave without her and no lookup starts.
  expect([composer.canSend, state.bcc]).toEqual([true, []])
  // With the flag, Cy is dropped from To and only the open name remains for that row. Sending now
  // would miss the person who replaces him.
  accept({ metadata: { to: 'Ida', cc: 'di@mail.test', recipients_updated: 'true' } })
  // The lookup has read the flag already, when `accept` started it. Lowering it here therefore
  // starts no search, and Ida stays a name instead of becoming an address.
  state.isCommittingForSend = false
  expect([composer.canSend, composer.stopAtOpenName()]).toEqual([false, true])
  await expect.element(page.getByRole('combobox', { name: 'To', exact: true })).toHaveValue('Ida')
  expect(useAppToast().toasts.value[0]?.text).toContain('Ida')
  expect([recipients(), composer.stopAtOpenName()]).toEqual([' | di@mail.test | ', true])
})

test('an accepted proposal keeps the known names, and can be undone until something changes', async () => {
  const { accept, composer, state, recipients } = await openComposer(
    '<p>New</p><img src="vedovud-attachment://inline/1" data-cid="logo" class="vdv-inline-image">',
  )
  // The upload ended after the body was kept.
  const uploading =
    '<img src="vedovud-attachment://inline/1" data-pending-id="pending-1" class="is-uploading">'
  // `undo` holds the draft as the assistant was asked about it, with bare addresses. Names on
  // chips come from the entries that stand in the rows.
  const proposal = {
    interactionId: 'i',
    summary: '',
    changed: { body: true, subject: true, recipients: true },
    ...{ subject: 'Dinner', to: [], cc: ['cy@mail.test'], bcc: [] },
    undo: {
      bodyHtml: `<pre>\n\nOld</pre>${uploading}`,
      subject: 'Lunch',
      to: ['cy@mail.test'],
      cc: [],
      bcc: [],
    },
  }
  const takeBack = () =>
    useAppToast()
      .toasts.value.find(({ action }) => action)
      ?.action?.onClick()
  const open = () => composer.aiSession.open({ trigger: 'toolbar', savedRange: null, hasSelection: false })

  open()
  accept({ aiHtml: '<p>New</p>', v2: proposal })
  // The panel has to be closed first, because undo is refused while it is open.
  await composer.handleCursorAiWriteClose()
  expect([state.subject, recipients()]).toEqual(['Dinner', ' | Cy <cy@mail.test> | '])
  // The baseline has the form of a sent text, so a text that is sent without a change teaches the assistant nothing.
  expect(state.aiDraftBaseline?.aiHtml).toBe(composer.wireBody('send'))
  expect(composer.wireBody('send')).toContain('<p>New</p><img src="cid:logo">')
  // Marks on pictures are left out of the revision, so this does not count as an edit and undo
  // stays possible.
  composer.editor?.querySelector('img')?.setAttribute('data-fw-url', 'https://files.test/1')
  // The address book finds a name, which is no change by the user.
  state.cc = ['Cy Berg <cy@mail.test>']
  takeBack()
  expect([state.subject, recipients(), state.aiDraftBaseline]).toEqual([
    'Lunch',
    'Cy <cy@mail.test> |  | ',
    null,
  ])
  // An HTML parser drops a line break right after `<pre>`, so a plain round trip would lose one of
  // the two.
  expect(composer.editor?.textContent).toBe('\n\nOld')
  // The kept body knows the picture only as a running upload. Its content id has to come from the
  // body that was shown before the undo.
  expect(composer.wireBody('send')).toContain('<img src="cid:logo">')

  accept({ aiHtml: '<p>New</p>', v2: proposal })
  // One more character changes the revision, so the undo is refused and "Dinner" stays.
  composer.editor?.append('!')
  takeBack()
  expect(state.subject).toBe('Dinner')
})

test('undoing a change of the signature keeps the accepted text that the assistant learns from', async () => {
  const { composer, state } = await openComposer()
  const accepted = { aiHtml: '<p>Hi</p>' }
  state.aiDraftBaseline = accepted
  const before = composer.aiSession.serializeBody()
  composer.editor?.replaceChildren('Other')
  // It has to follow the change, since a body equal to the shown one is not recorded. The `true`
  // stands for words of the user in the old signature, without which nothing would be remembered
  // here.
  composer.recordReplacedSignature(before, true)
  expect(composer.stepThroughAnswers('undo')).toBe(true)
  expect([composer.editor?.textContent, state.aiDraftBaseline]).toEqual(['Hello', accepted])
})

test('a proposal does not take back changes of the recipients and the subject that were made while it waited', async () => {
  const { accept, state, recipients } = await openComposer()
  const undo = { bodyHtml: '', subject: 'Lunch', to: ['cy@mail.test', 'di@mail.test', 'ida@mail.test'] }
  Object.assign(state, {
    subject: 'Supper',
    to: ['Cy <cy@mail.test>'],
    cc: ['new@mail.test'],
    bcc: ['Ida <ida@mail.test>'],
  })
  // Di was removed and Ida moved to Bcc, so both are skipped in To. Ben was in neither state and
  // is new, so he is added, and Cy keeps the name on his chip.
  accept({
    v2: {
      ...{ interactionId: 'i', summary: '', subject: 'Dinner', cc: [], bcc: [] },
      to: ['cy@mail.test', 'di@mail.test', 'ida@mail.test', 'ben@mail.test'],
      changed: { body: false, subject: true, recipients: true },
      undo: { ...undo, cc: [], bcc: [] },
    },
  })
  expect([state.subject, recipients()]).toEqual([
    'Supper',
    'Cy <cy@mail.test>,ben@mail.test | new@mail.test | Ida <ida@mail.test>',
  ])
})
