/*
 * Drives the mailbox rules of a conversation through the public object that a view gets, with
 * stubbed storage and a scripted server. A test builds a chat message containing a proposal, opens
 * a view on it, queues an answer, presses a button and then compares the lists, the recorded
 * requests and the receipts. Answers are used up in order, so each must be queued before the press
 * that needs it. Opening a second view on the same message shows what outlives the first one,
 * because both use the same storage.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { InboxRulesCreateOutcome, InboxRulesCreateParams } from '#shared/types/email-rules.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { createMemoryStorage } from '#tests/support/memory-storage.ts'
import type { AgentMessage } from '../session/types.ts'
import { type InboxRulesOptions, useInboxRules } from './use-inbox-rules.ts'

/**
 * An Error stands for a request that throws, as opposed to an outcome in which the server reports
 * a refusal.
 */
type Answer = InboxRulesCreateOutcome | Error

// Vitest runs the returned function after each test, so the storage stub does not leak into the
// next one.
beforeEach(() => {
  setActivePinia(createPinia())
  vi.stubGlobal('localStorage', createMemoryStorage())
  return () => void vi.unstubAllGlobals()
})

/**
 * The id doubles as sender and target folder, so a test can recognise a rule by `move_to` even
 * where the ledger no longer has the id. Later fields replace the defaults, including whole
 * `conditions` or `actions` objects.
 */
const rule = (id: string, fields: object = {}) => ({
  id,
  conditions: { from: [`${id}@x.test`] },
  actions: { move_to: id },
  ...fields,
})
/**
 * Wraps the rules in the fenced block that the agent writes into its text, so the tests cover the
 * parsing of messages too. `mailbox` can replace the account or the provider.
 */
const propose = (id: string, rules: readonly object[], mailbox: object = {}): AgentMessage => {
  const proposal = { account: 'ann@x.test', provider: 'gmail', rules, ...mailbox }
  const content = `Look:\n\`\`\`inbox_rules\n${JSON.stringify(proposal)}\n\`\`\``
  return { id, role: 'assistant', content, toolCalls: [] }
}

/**
 * Gives every rule of the request the same status, using the ids that were really sent. `fields`
 * are added to each result, not to the outcome.
 */
const answerAll =
  (status: 'created' | 'already_exists' | 'failed' | 'permission_denied', fields: object = {}) =>
  ({ rules }: InboxRulesCreateParams): Answer => ({
    kind: 'done',
    results: rules.map(({ id }) => ({ id, status, ...fields })),
  })

/**
 * Opens one view without a component. The project and the messages are refs, so that a test can
 * switch the conversation or extend it while a request is running.
 */
const open = (first: AgentMessage, options: Partial<InboxRulesOptions> = {}) => {
  const [scope, messages] = [shallowRef<string | null>('p1'), shallowRef<readonly AgentMessage[]>([first])]
  const requests: InboxRulesCreateParams[] = []
  const answers: ((request: InboxRulesCreateParams) => Answer | Promise<Answer>)[] = []
  const create = async (request: InboxRulesCreateParams) => {
    // The copy preserves the request as it was at the moment of sending, whatever happens to the
    // object later.
    requests.push(structuredClone(request))
    const answer = await answers.shift()?.(request)
    // A press without a queued answer also ends here and throws undefined, so it looks like a
    // failed request and not like a success.
    if (!answer || answer instanceof Error) throw answer
    return answer
  }
  const view = effectScope()
  afterUse(() => view.stop())
  const rules = view.run(() => useInboxRules({ scope, messages, streaming: false, create, ...options }))
  if (!rules) throw new Error('The view has ended')
  return {
    rules,
    close: () => view.stop(),
    scope,
    requests,
    /** Answers the next press. */
    answer: (next: (typeof answers)[number]) => void answers.push(next),
    // Replaces the array because a shallow ref does not notice a push into it. The tick lets
    // watchers react before the test goes on.
    async say(message: AgentMessage) {
      messages.value = [...messages.value, message]
      await nextTick()
    },
    // Shortens the lists to comparable text. A pending rule becomes its id, tick and problem, as
    // in "d true failed"; without a problem, join leaves a trailing space, which trim removes,
    // giving "a true".
    ids: () => ({
      pending: rules.pending.map(({ row, ticked, problem }) => [row.id, ticked, problem].join(' ').trim()),
      created: rules.created.map(({ actions }) => actions.move_to),
      declined: rules.declined.map(({ actions }) => actions.move_to),
    }),
  }
}

// Of the four rules, b is unticked by hand and c starts unticked because it needs an
// acknowledgement. So a and d are sent, and b and c become declined.
test("each rule is created once, and the user's decisions survive the view", async () => {
  const proposal = propose('m1', [rule('a'), rule('b'), rule('c', { needs_ack: true }), rule('d')])
  const { rules, requests, answer, ids, scope } = open(proposal)
  expect(rules.agentContext()).toBeNull()
  const [, b] = rules.pending
  rules.toggle(b?.key ?? '', false)
  // Keeps the first request unanswered until the test has pressed again and changed the
  // conversation.
  const held = Promise.withResolvers<void>()
  answer(async ({ rules: sent }) => {
    await held.promise
    const [first] = sent
    return {
      kind: 'done',
      results: [
        { id: first?.id ?? '', status: 'created' },
        { id: 'd', status: 'failed' },
      ],
    }
  })
  // The second press comes while the first is still waiting. It must return without a request; if
  // it waited for the first answer, the test would hang, since that answer is released further
  // down.
  const press = rules.createTicked()
  await rules.createTicked()
  // The answer arrives while the view shows another conversation.
  scope.value = 'p2'
  held.resolve()
  await press
  // The answer belongs to p1, where the button was pressed, so nothing may appear under p2.
  expect(rules.created).toEqual([])
  scope.value = 'p1'
  expect(requests).toEqual([
    {
      account: 'ann@x.test',
      provider: 'gmail',
      rules: [rule('a'), rule('d')],
      applyToExisting: false,
    },
  ])
  // A failed rule counts as neither created nor declined. It stays on the card with its problem
  // and can be tried again.
  const decided = { pending: ['d true failed'], created: ['a'], declined: ['b', 'c'] }
  expect(ids()).toEqual(decided)
  expect(rules.freshBatch).toBe(rules.lastBatch)

  const reopened = open(proposal)
  expect(reopened.ids()).toEqual(decided)
  // The batch is known here too, but it was not answered in this view, so it is not fresh.
  expect(reopened.rules.freshBatch).toBeNull()
  expect(reopened.rules.receiptsFor('m1', proposal.content)).toEqual(
    rules.receiptsFor('m1', proposal.content),
  )
  expect(reopened.rules.receiptsFor('m0', 'Hello.')).toEqual([])
  // The failed rule d is in neither list, since the user did not decline it and it is not in the
  // mailbox.
  expect(reopened.rules.agentContext()).toBe(
    [
      'Inbox rules — state of this conversation (reported by Vedovud, not typed by the user):',
      'Created by the user from the card, now in their mailbox:',
      '- {"from":["a@x.test"]} -> {"move_to":"a"}',
      'Offered on the card and left unticked by the user (declined):',
      '- {"from":["b@x.test"]} -> {"move_to":"b"}',
      '- {"from":["c@x.test"]} -> {"move_to":"c"}',
    ].join('\n'),
  )

  // A rule that the mailbox already has counts as created, just like a new one. The newest comes
  // first, hence b before a.
  reopened.answer(answerAll('already_exists'))
  await reopened.rules.createDeclined(reopened.rules.declined[0]?.key ?? '')
  expect(reopened.requests).toMatchObject([{ rules: [{ ...rule('b'), id: 'd1' }] }])
  expect(reopened.ids()).toEqual({ pending: ['d true failed'], created: ['b', 'a'], declined: ['c'] })
  // A new proposal offers c again, so the earlier refusal no longer hides it. It moves from
  // declined to pending and is ticked, because this time it needs no acknowledgement.
  await reopened.say(propose('m2', [rule('c')]))
  expect(reopened.ids()).toEqual({ pending: ['c true'], created: ['b', 'a'], declined: [] })
})

// The first view sends a, then closes before the answer. The second sends a as well and is
// answered first, so two batches for one proposal arrive in reverse order and neither may
// overwrite the other.
test('a view that is closed during a request still records the answer, and the next view shows it', async () => {
  const proposal = propose('m1', [rule('a'), rule('b')])
  const [first, answer] = [open(proposal), Promise.withResolvers<void>()]
  first.answer(async request => {
    await answer.promise
    return answerAll('created')(request)
  })
  first.rules.toggle(first.rules.pending[1]?.key ?? '', false)
  const press = first.rules.createTicked()
  first.close()
  const second = open(proposal)
  // The tick of b was saved at once, while a is still pending because no answer has been recorded
  // yet.
  expect(second.ids().pending).toEqual(['a true', 'b false'])
  second.answer(answerAll('already_exists'))
  await second.rules.createTicked()
  answer.resolve()
  await press
  expect(second.rules.receiptsFor('m1', proposal.content)).toHaveLength(2)
  expect(open(proposal).rules.receiptsFor('m1', proposal.content)).toHaveLength(2)
})

// Every outcome leaves both rules pending and ends the busy state. Only the rejection that names a
// rule marks one, here b; the next attempt clears that mark, as the later rows expect plain "b
// true".
test('a failed request shows its reason while its proposal is on screen, and loses nothing', async () => {
  const { rules, answer, ids, say } = open(propose('m1', [rule('a'), rule('b')]))
  for (const [outcome, error, pending] of [
    [{ kind: 'busy' }, 'errorBusy'],
    [{ kind: 'unavailable' }, 'errorUnavailable'],
    [{ kind: 'rejected', code: 'INVALID_RULE', ruleId: 'b' }, 'errorRejected', ['a true', 'b true invalid']],
    [{ kind: 'rejected', code: 'SHARED_MAILBOX' }, 'errorAccount'],
    [new Error('HTTP 500'), 'errorUnknown'],
  ] as const) {
    answer(() => outcome)
    await rules.createTicked()
    expect([rules.error, rules.errorFor, rules.busy]).toEqual([
      `emailbrain.inboxRules.${error}`,
      'create',
      null,
    ])
    expect(ids()).toEqual({ pending: pending ?? ['a true', 'b true'], created: [], declined: [] })
  }

  // The proposal changes during the request, so the error would refer to rules that are no longer
  // on the card. It must not appear beside the new ones.
  answer(async () => {
    await say(propose('m2', [rule('c')]))
    return { kind: 'busy' }
  })
  await rules.createTicked()
  expect(rules.error).toBeNull()
  // Here m3 replaces m2 during the request. The permission prompt is dropped, but the result is
  // still recorded under m2, where the button was pressed.
  answer(async request => {
    await say(propose('m3', [rule('d')]))
    return {
      ...answerAll('permission_denied')(request),
      reauth: { platform: 'google', scopes: 's' },
    } as Answer
  })
  await rules.createTicked()
  expect(rules.reauth).toBeNull()
  expect(rules.receiptsFor('m2', propose('m2', [rule('c')]).content)).toHaveLength(1)
})

test('a request that fails after its proposal has disappeared is reported too', async () => {
  const { rules, answer, close } = open(propose('m1', [rule('a')]))
  const held = Promise.withResolvers<Answer>()
  answer(() => held.promise)
  const press = rules.createTicked()
  // Removes earlier toasts, so that the one counted below can only come from this request.
  useAppToast().dismissAll()
  close()
  held.resolve({ kind: 'busy' })
  await press
  expect(useAppToast().toasts.value.map(({ tone }) => tone)).toEqual(['error'])
})

test('a missing permission can be granted in the browser', async () => {
  const reauth = { platform: 'google', scopes: 'gmail,rules' } as const
  const reauthorize = vi.fn(async () => true)
  const { rules, answer, ids } = open(propose('m1', [rule('a')]), { reauthorize })
  // The outcome carries what must be granted, and the same object has to reach `reauthorize`
  // unchanged.
  answer(request => ({ ...answerAll('permission_denied')(request), reauth }) as Answer)
  await rules.createTicked()
  expect(ids().pending).toEqual(['a true permission_denied'])
  await rules.grantPermission()
  expect(reauthorize).toHaveBeenCalledExactlyOnceWith(reauth)
  expect(rules.error).toBeNull()
  reauthorize.mockRejectedValueOnce(new Error('no browser'))
  await rules.grantPermission()
  expect(rules.error).toBe('emailbrain.inboxRules.errorReauth')
})

test('rules can be applied to existing mail, but only in Gmail and only if that was not done before', async () => {
  const counted = [rule('a', { match_count: 4, inbox_count: 3 }), rule('b', { match_count: 2 }), rule('c')]
  const { rules, requests, answer, say } = open(propose('m1', [...counted, rule('d', { inbox_count: 0 })]))
  // The inbox count takes precedence over the match count: a adds 3 and not 4, b adds 2, c has no
  // count and d has 0, which makes 5.
  expect([rules.canBackfill, rules.matchTotal]).toEqual([true, 5])
  rules.setApplyToExisting(true)
  answer(({ rules: sent }) => ({
    kind: 'done',
    results: sent.map(({ id }) => ({
      id,
      status: 'created',
      ...(id === 'a' && { backfill: { ok: true, processed: 3 } }),
      ...(id === 'b' && { backfill: { ok: false } }),
      ...(id === 'c' && { backfill: { ok: false, unsupported: true } }),
    })),
  }))
  await rules.createTicked()
  expect(requests[0]?.applyToExisting).toBe(true)
  // An unsupported backfill is stored as if none had been reported, while a failed one is kept
  // with 0 processed messages. The last entry is d, for which the answer had no backfill.
  expect(rules.lastBatch?.rows.map(({ backfill }) => backfill)).toEqual([
    { ok: true, processed: 3 },
    { ok: false, processed: 0 },
    undefined,
    undefined,
  ])
  // Rule a is done and d has nothing in the inbox. The other two remain, newest first, so the next
  // request numbers c as c1 and b as c2.
  expect(rules.notBackfilled.map(({ actions }) => actions.move_to)).toEqual(['c', 'b'])

  answer(answerAll('already_exists', { backfill: { ok: true } }))
  await rules.applyCreatedToExisting()
  expect(requests[1]).toMatchObject({
    applyToExisting: true,
    existingOnly: true,
    rules: [{ id: 'c1' }, { id: 'c2' }],
  })
  expect(rules.notBackfilled).toEqual([])

  // The counts are the same as before, so the provider alone turns the backfill off.
  await say(propose('m2', counted, { provider: 'outlook' }))
  expect([rules.canBackfill, rules.notBackfilled]).toEqual([false, []])
})

test('stored records are validated, and a full storage loses nothing in the window', async () => {
  const proposal = propose('m1', [rule('a')])
  const storageKey = 'vedovud.inboxRules:p1'
  // Broken JSON, a value of the wrong type, and a record with incomplete batches and a tick that
  // is not a boolean. Each must lead to the same view as empty storage.
  for (const stored of ['{', '[]', '{"batches":[{"anchor":"x","rows":[{}]},7],"ticks":{"a":"yes"}}']) {
    localStorage.setItem(storageKey, stored)
    const { rules, ids } = open(proposal)
    expect([ids().pending, rules.created]).toEqual([['a true'], []])
  }
  // From here on every write fails, yet the created rule must still leave the card without an
  // error.
  vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  const { rules, answer, ids } = open(proposal)
  answer(answerAll('created'))
  await rules.createTicked()
  expect([ids().created, rules.error]).toEqual([['a'], null])
})

// Ticks still work in the window, but a press sends nothing, and no entry appears under the bare
// prefix.
test('a conversation without a project creates and stores nothing', async () => {
  const { rules, scope, requests, ids } = open(propose('m1', [rule('a')]))
  scope.value = null
  rules.toggle(rules.pending[0]?.key ?? '', false)
  expect(ids().pending).toEqual(['a false'])
  await rules.createTicked()
  expect([requests, localStorage.getItem('vedovud.inboxRules:')]).toEqual([[], null])
})

// The first 40 rules are created and the last 20 declined, which is too much text for the limit.
test('the agent is told about the latest decisions, within the length limit', async () => {
  const many = Array.from({ length: 60 }, (_, index) => rule(`rule-${index}`, { needs_ack: index >= 40 }))
  const { rules, answer } = open(propose('m1', many))
  answer(answerAll('created'))
  await rules.createTicked()
  const context = rules.agentContext() ?? ''
  expect(context.length).toBeLessThanOrEqual(3000)
  const named = Array.from(context.matchAll(/"move_to":"rule-(\d+)"/g), ([, index]) => Number(index))
  const [oldest = 0] = named
  expect(oldest).toBeGreaterThan(0)
  // The named rules must run without a gap up to 59, so what is cut is the oldest part and not
  // something in between.
  expect(named).toEqual(Array.from({ length: 60 - oldest }, (_, index) => oldest + index))
})

test('a rule with hundreds of senders leaves space for other information', async () => {
  const from = Array.from({ length: 500 }, (_, index) => `sender-number-${index}@newsletters.test`)
  const { rules, answer } = open(propose('m1', [rule('a', { conditions: { from } })]))
  answer(answerAll('created'))
  await rules.createTicked()
  const context = rules.agentContext() ?? ''
  expect(context.length).toBeLessThan(4000)
  // The long condition is cut with an ellipsis, but the action after it must survive in full.
  expect(context).toMatch(/^- \{"from":\["sender-number-0@.*… -> \{"move_to":"a"\}$/m)
})

test('two rules with the same effect are shown and created as one', async () => {
  // Gmail treats a label on archived mail as a destination and ignores case in names, so label "A"
  // plus archive has the same key as moving to "a". The senders are equal too.
  const labelled = rule('b', { ...rule('a'), id: 'b', actions: { add_label: 'A', archive: true } })
  const { rules, answer, requests, ids } = open(propose('m1', [rule('a'), labelled]))
  expect(ids().pending).toEqual(['a true'])
  answer(answerAll('created'))
  await rules.createTicked()
  expect(requests[0]?.rules).toEqual([rule('a')])
  expect(ids().pending).toEqual([])
})

test('selecting a rule keeps what another window has created meanwhile', async () => {
  const storageKey = 'vedovud.inboxRules:p1'
  const proposal = propose('m1', [rule('a'), rule('b')])
  const { rules, answer } = open(proposal)
  const key = rules.pending[1]?.key ?? ''
  rules.toggle(key, false)
  answer(answerAll('created'))
  await rules.createTicked()
  const stored = localStorage.getItem(storageKey) ?? ''

  // Taking the stored text away and putting it back after the view has opened imitates a write by
  // another window. The toggle must add its tick to that text and not replace it.
  localStorage.removeItem(storageKey)
  const other = open(proposal)
  localStorage.setItem(storageKey, stored)
  other.rules.toggle(key, true)
  // Rule b was declined in the stored batch, and ticking it makes it pending again.
  expect(open(proposal).ids()).toEqual({ pending: ['b true'], created: ['a'], declined: [] })
})

test('a redraw reads only the message that is being written', async () => {
  const proposals = Array.from({ length: 50 }, (_, index) => propose(`m${index}`, [rule(`r${index}`)]))
  const [first, ...others] = proposals as [AgentMessage, ...AgentMessage[]]
  const { rules, answer, say } = open(first)
  answer(answerAll('created'))
  await rules.createTicked()
  const chat = Array.from({ length: 450 }, (_, index) => ({ id: `t${index}`, content: 'Text.' }))
  for (const message of others) await say(message)
  const draw = (messages: readonly Pick<AgentMessage, 'id' | 'content'>[]) =>
    messages.flatMap(({ id, content }) => rules.receiptsFor(id, content)).length
  // This pass reads all messages once, before parsing is counted. Just one proposal was acted on,
  // hence one receipt.
  expect(draw([...chat, ...proposals])).toBe(1)

  const parse = vi.spyOn(JSON, 'parse')
  // Has the id of the last message but longer content, as while the agent is writing. One parse is
  // allowed for it and none for the 499 unchanged messages.
  const growing = propose('m49', [rule('r49'), rule('new')])
  expect(draw([...chat, ...proposals.slice(0, -1), growing])).toBe(1)
  expect(parse).toHaveBeenCalledTimes(1)
  parse.mockRestore()
})
