/*
 * Mounts the card of proposed rules and its receipt in a browser page and checks what a user can
 * read, reach and press there. The `show` helper writes a proposal into a chat message as fenced
 * JSON, so the path from the message text through `useInboxRules` to the receipt runs as in the
 * app, while mocks answer the requests for creation and permission. Two tests go around the card:
 * one calls `describeInboxRule` directly, and one hands finished batches to `InboxRulesReceipt`.
 */
import { expect, test, vi } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'
import { h, shallowRef } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type {
  InboxRuleResult,
  InboxRulesCreateOutcome,
  InboxRulesCreateParams,
} from '#shared/types/email-rules.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import InboxRulesCard from './inbox-rules-card.vue'
import InboxRulesReceipt from './inbox-rules-receipt.vue'
import type { InboxRulesBatch, LedgerRow } from './ledger.ts'
import type { InboxRule } from './rule-key.ts'
import { describeInboxRule } from './rule-sentence.ts'
import { useInboxRules } from './use-inbox-rules.ts'

const senders = (count: number) => Array.from({ length: count }, (_, index) => `s${index}@x.test`)

/** Describes a rule, with each emphasised part in brackets. */
const say = (provider: 'gmail' | 'outlook', rule: InboxRule & { name?: string }): string =>
  describeInboxRule(i18n.global.t, provider, rule)
    .parts.map(({ text, strong }) => (strong ? `[${text}]` : text))
    .join('')

test('a rule is described in one sentence, and no sender can emphasise anything in it', () => {
  // The same three actions read differently by provider: for Gmail, a label together with
  // `archive` is described as one move, while for Outlook both stay separate.
  const labelled = { add_label: 'Bills', archive: true, mark_read: true } as const
  // The second sender contains Markdown emphasis as well as the placeholder, link and plural
  // syntax of vue-i18n. All of it has to come out literally, inside the one emphasised part.
  const from = ['a', '**b** {name} @:x | y']
  // With four senders, a rule that has a name shows the name instead of the list. Without a name
  // it shows the first sender and counts the rest, here 4 - 1 = 3.
  for (const [provider, rule, sentence] of [
    [
      'gmail',
      { conditions: { subject_contains_any: ['bill', 'tax'] }, actions: labelled },
      'Mail with [“bill” or “tax”] in the subject: move to [Bills], mark as read',
    ],
    [
      'outlook',
      { conditions: { from }, actions: labelled },
      'Mail from [a or **b** {name} @:x | y]: label [Bills], archive, mark as read',
    ],
    [
      'outlook',
      {
        conditions: { from: senders(4), subject_contains_any: ['x'] },
        actions: { move_to: 'X' },
        name: 'Shops',
      },
      'Mail from [Shops] with [“x”] in the subject: move to [X]',
    ],
    [
      'gmail',
      { conditions: { from: senders(4) }, actions: { archive: true } },
      'Mail from [s0@x.test] and 3 others: archive',
    ],
  ] as const)
    expect(say(provider, rule)).toBe(sentence)
})

const show = (rules: readonly object[]) => {
  // The `window_days` of 1 is what produces "in 1 day" in the label of the button for the samples.
  const proposal = { account: 'ann@x.test', provider: 'gmail', window_days: 1, rules }
  const messages = shallowRef([
    { role: 'assistant', content: `\`\`\`inbox_rules\n${JSON.stringify(proposal)}\n\`\`\`` },
  ])
  // By default every rule that is sent counts as created. The ids are echoed because `submit`
  // pairs results with rules by id and drops a rule without a result.
  const create = vi.fn(
    async (request: InboxRulesCreateParams): Promise<InboxRulesCreateOutcome> => ({
      kind: 'done',
      results: request.rules.map(({ id }) => ({ id, status: 'created' })),
    }),
  )
  const reauthorize = vi.fn(async () => true)
  // Both handlers of the card write to this one list, so a test can check their order and also
  // that nothing else was emitted.
  const events: unknown[] = []
  showComponent({
    setup() {
      // Decisions are recorded under a scope, so a new one for each call keeps the outcome of one
      // test out of the card of the next.
      const scope = crypto.randomUUID()
      const state = useInboxRules({ scope, messages, streaming: false, create, reauthorize })
      return () =>
        h(InboxRulesCard, {
          inline: true,
          rules: state,
          onExample: (text: string) => events.push(text),
          onOpenEmail: (email: object) => events.push(email),
        })
    },
  })
  return { create, reauthorize, events, card: page.getByRole('region', { name: 'Rules for your mailbox' }) }
}

test('rules can be selected and created, and samples opened, with the keyboard alone', async () => {
  // Seven samples exceed the five that show at first, which leaves "Show 2 more". Spreading
  // `false` adds nothing, so only sample 0 lacks an id.
  const samples = Array.from({ length: 7 }, (_, index) => ({
    from: `Sender ${index}`,
    subject: `Subject ${index}`,
    ...(index > 0 && { id: `m${index}` }),
  }))
  // Rule a has five senders, of which the card names three at first, and nine matches for seven
  // samples. Both differences are 2, but they appear as separate texts.
  const { create, events, card } = show([
    { id: 'a', conditions: { from: senders(5) }, actions: { archive: true }, samples, match_count: 9 },
    { id: 'b', conditions: { from: ['b@x.test'] }, actions: { archive: true }, match_count: 0 },
  ])
  // Presses Tab until the target has the focus, and not at all if it has it already. The limit
  // turns an unreachable target into an error instead of an endless loop.
  const tabTo = async (target: Locator) => {
    for (let count = 0; document.activeElement !== target.element(); count++) {
      if (count > 20) throw new Error(`Tab does not reach ${target.selector}`)
      await userEvent.keyboard('{Tab}')
    }
  }
  const button = (name: string) => card.getByRole('button', { name })
  await expect.element(card.getByText('s0@x.test, s1@x.test, s2@x.test and 2 more')).toBeVisible()
  await tabTo(button('9 messages in 1 day'))
  await userEvent.keyboard('{Enter}')
  await expect.element(card.getByText(senders(5).join(', '))).toBeVisible()
  // The first sample has no message to open.
  await userEvent.keyboard('{Tab}{Enter}')
  await tabTo(button('Show 2 more'))
  await userEvent.keyboard('{Enter}')
  // A single event proves two things: Tab skipped the sample without an id, so the first Enter
  // opened m1, and showing more samples opened nothing.
  expect(events).toEqual([{ id: 'm1', subject: 'Subject 1' }])
  await expect.element(card.getByText('Subject 6')).toBeVisible()
  // Nine messages match but only seven came as samples, so the text for the other two has to stay
  // after the list is expanded.
  await expect.element(card.getByText('and 2 more')).toBeVisible()

  // `nth` counts from zero, so this is the checkbox of rule b. Clearing it leaves one selected
  // rule, which the label "Create 1 rule" below confirms.
  const second = card.getByRole('checkbox', { name: 'Create this rule' }).nth(1)
  await tabTo(second)
  await userEvent.keyboard(' ')
  await expect.element(second).not.toBeChecked()
  await tabTo(button('Create 1 rule'))
  await userEvent.keyboard('{Enter}')
  await expect.element(card.getByRole('status')).toHaveTextContent('1 rule created in Gmail')
  expect(create).toHaveBeenCalledOnce()
  // The button has disappeared together with its rules.
  await expect.element(card).toHaveFocus()
  // Names match as substrings by default, so without `exact` any button whose name contains
  // "Create" would do. Tabbing starts from the card, which has just received the focus.
  await tabTo(card.getByRole('button', { name: 'Create', exact: true }))
})

test('screen readers announce the outcome of the receipt, including errors', async () => {
  const { create, card } = show([{ id: 'a', conditions: { from: ['a@x.test'] }, actions: { archive: true } }])
  // Replaces the answer to the next request only; later requests get the default answer of `show`
  // again. It has to be called before the press that it is meant for.
  const answer = (result: Pick<InboxRuleResult, 'status' | 'backfill'>): void =>
    void create.mockImplementationOnce(async ({ rules }) => ({
      kind: 'done',
      results: rules.map(({ id }) => ({ id, ...result })),
    }))
  answer({ status: 'already_exists' })
  await card.getByRole('button', { name: 'Create 1 rule' }).click()
  await expect.element(card.getByRole('status')).toHaveTextContent('1 rule was in Gmail already')
  // The second press applies the existing rule to existing mail. An outcome with `ok: false` is
  // recorded with 0 processed messages and counts as one rule that could not be applied.
  answer({ status: 'already_exists', backfill: { ok: false } })
  await card.getByRole('button', { name: 'Apply it to the mail that is there already' }).click()
  await expect
    .element(card.getByRole('status'))
    .toHaveTextContent('Not every rule could be applied to the mail that was there already')
})

test('a double click on the button for a missing permission opens the browser only once', async () => {
  const { create, reauthorize, card } = show([
    { id: 'a', conditions: { from: ['a@x.test'] }, actions: { archive: true } },
  ])
  // A refused permission still arrives as `done`, with the refusal in the status of each rule. The
  // `reauth` part is what makes the card offer its button in the alert.
  create.mockImplementationOnce(async ({ rules }) => ({
    kind: 'done',
    results: rules.map(({ id }) => ({ id, status: 'permission_denied' })),
    reauth: { platform: 'google', scopes: 'gmail,rules' },
  }))
  await card.getByRole('button', { name: 'Create 1 rule' }).click()
  // A double click delivers two clicks to the button, so a count of one shows that the second had
  // no effect.
  await card.getByRole('alert').getByRole('button').dblClick()
  expect(reauthorize).toHaveBeenCalledOnce()
})

test('a receipt shows the outcome of each rule, and of applying it to existing mail', async () => {
  // Nothing is rendered until the first batch is assigned. The same mounted receipt then serves
  // all cases, so each case also checks that lines of the previous one disappear.
  const batch = shallowRef<InboxRulesBatch>()
  showComponent(() => batch.value && h(InboxRulesReceipt, { batch: batch.value }))
  // The status doubles as key and sender. That keeps the rows of a batch distinct as long as no
  // status repeats, and shows in the sentence which row was printed.
  const row = (status: LedgerRow['status'], backfill?: LedgerRow['backfill']): LedgerRow => ({
    key: status,
    conditions: { from: [status] },
    actions: { archive: true },
    status,
    ...(backfill && { backfill }),
  })
  for (const [kind, rows, lines] of [
    ['create', [row('failed')], ['No rule was created', 'Could not be created', 'Mail from failed: archive']],
    [
      'create',
      [row('created', { ok: true, processed: 2 }), row('already_exists'), row('permission_denied')],
      [
        '✓ 1 rule created in Outlook',
        'Mail from created: archive',
        '1 rule was in Outlook already',
        '✓ Applied to 2 messages',
        'Not allowed by the mailbox',
        'Mail from permission_denied: archive',
      ],
    ],
    ['backfill', [row('already_exists')], ['There was no mail to apply them to']],
    [
      'backfill',
      [row('already_exists', { ok: false, processed: 0 })],
      ['Not every rule could be applied to the mail that was there already'],
    ],
  ] as const) {
    const mailbox = { account: 'ann@x.test', provider: 'outlook' } as const
    // The batch is replaced as a whole because a `shallowRef` does not notice changes inside its
    // value.
    batch.value = { ...mailbox, anchor: 'a', at: 1, kind, rows, skipped: [] }
    // Vue renders after the assignment, hence the polling. Comparing the full list of paragraphs
    // also catches lines that should not be there.
    await expect
      .poll(() => [...document.querySelectorAll('.receipt p')].map(line => line.textContent?.trim()))
      .toEqual(lines)
  }
})
