/*
 * Follows parked panels through a small store whose clock the tests set by hand, and checks which
 * panel comes back, which is dropped and for what reason. The helper records each drop as its
 * reason and the panel's prompt, so the prompts serve as names that stay the same when a key
 * changes. The last test covers the reduced state for a changed body, which needs no store.
 */
import { expect, test } from 'vitest'
import { parkedAssistant as parked } from '#tests/support/store/parked-assistant.ts'
import {
  aiWriteParkKeyForDraft,
  aiWriteParkKeyForReply,
  aiWriteParkKeyKind,
  createAiWriteParkStore,
  promptOnlyPanelState,
} from './park-store.ts'

const openStore = () => {
  let time = 0
  const drops: string[] = []
  // Room for two panels and a life of ten milliseconds let a third panel or a few steps of the
  // clock cause a drop.
  const store = createAiWriteParkStore({ maxEntries: 2, ttlMs: 10, now: () => time })
  store.setDropListener((reason, { panel }) => drops.push(`${reason} ${panel.prompt}`))
  return {
    ...store,
    drops,
    waitUntil: (next: number) => {
      time = next
    },
    // Reading a prompt this way removes its panel, so a second call for the same key finds
    // nothing.
    promptOf: (key: string) => store.take(key)?.panel.prompt,
  }
}

test('a parked panel comes back once, under the latest key of its message', () => {
  const { park, rekey, invalidate, promptOf, drops } = openStore()
  const reply = aiWriteParkKeyForReply('replyAll', 'm')
  const draft = aiWriteParkKeyForDraft('m')
  expect([reply, draft].map(aiWriteParkKeyKind)).toEqual(['reply', 'draft'])

  park(reply, parked('first'))
  park(reply, parked('second'))
  // The second call finds nothing under the old key. The third changes nothing, but is true
  // because the panel exists.
  expect([rekey(reply, draft), rekey(reply, draft), rekey(draft, draft)]).toEqual([true, false, true])
  expect([promptOf(reply), promptOf(draft), promptOf(draft)]).toEqual([undefined, 'second', undefined])
  // Neither parking again under the same key nor taking a panel counts as a drop.
  expect([invalidate(draft), drops]).toEqual([false, []])
})

test('the least recently used panel is dropped first, and another key does not prolong its time', () => {
  const { park, peek, rekey, invalidate, promptOf, waitUntil, drops } = openStore()
  park('a', parked('a'))
  waitUntil(1)
  park('b', parked('b'))
  // Peeking makes "a" the latest, so the third panel pushes out "b" although "a" was parked
  // earlier.
  peek('a')
  park('c', parked('c'))
  // The panel that held the new key gives way and is reported as evicted, while "a" keeps its
  // capture time of 0.
  rekey('a', 'c')
  expect(drops).toEqual(['evicted b', 'evicted c'])
  waitUntil(9)
  expect(peek('c')).toMatchObject({ key: 'c', capturedAt: 0 })
  // The time is up at exactly ten milliseconds, counted from 0 despite the peek at 9.
  waitUntil(10)
  expect(promptOf('c')).toBeUndefined()
  park('d', parked('d'))
  invalidate('d')
  expect(drops.slice(2)).toEqual(['expired a', 'invalidated d'])
})

test('an answer that came in the afternoon still waits the next morning', () => {
  let hour = 16
  const { park, take } = createAiWriteParkStore({ now: () => hour * 3_600_000 })
  park('a', parked('Shorter'))
  // Hour 16 becomes hour 33, and 17 hours are within the default of 24.
  hour += 17
  expect(take('a')?.panel.prompt).toBe('Shorter')
})

test('for a changed body only the conversation stays, and no proposal counts as waiting', () => {
  const result = { body_html: '', subject: '', to: [], cc: [], bcc: [] }
  const proposal = { contract_version: '', request_id: '', base_revision: '', summary: '', operations: [] }
  const entry = (status: 'previewed' | 'accepted') =>
    ({
      role: 'assistant',
      content: '',
      metadata: { kind: 'v2_proposal', interaction_id: 'i', status, proposal, result },
    }) as const
  const before = {
    ...parked('Shorter').panel,
    chatHistory: [{ type: 'user', content: 'Hi' }] as const,
    hasGeneratedContent: true,
    v2InteractionHistory: [entry('previewed'), entry('accepted')],
  }
  expect(promptOnlyPanelState(before)).toMatchObject({
    prompt: 'Shorter',
    chatHistory: before.chatHistory,
    hasGeneratedContent: false,
    generatedContainerId: null,
    v2InteractionHistory: [{ metadata: { status: 'discarded' } }, { metadata: { status: 'accepted' } }],
  })
  // The discarding works on a clone, so the state passed in keeps its status.
  expect(before.v2InteractionHistory[0]?.metadata.status).toBe('previewed')
})
