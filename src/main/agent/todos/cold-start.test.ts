import { expect, test } from 'vitest'
import type { WireRecord } from '#shared/read-fields.ts'
import type { ColdStartSnapshot } from '#shared/types/agent-todo.ts'
import { openAgentHome } from '#tests/support/open-agent-home.ts'
import { _normalizeColdStart } from './cold-start.ts'

const NOTHING: ColdStartSnapshot = {
  status: 'unknown',
  personaState: 'unknown',
  mailboxMessageCount: null,
  personaError: null,
  backfillAllReady: false,
  percent: 0,
  stageLabel: null,
  accounts: [],
  step: 'persona',
  messagesWritten: 0,
  messagesTotal: 0,
}

const withProgress = (...progress: readonly WireRecord[]) => ({
  backfill: { per_account: progress.map(each => ({ progress: each })) },
})
const allReady = { status: 'ready', persona: { state: 'ready' }, backfill: { all_ready: true } }

test.each<[answer: WireRecord, snapshot: Partial<ColdStartSnapshot>]>([
  [{}, {}],
  [{ persona: [], backfill: 'ready', accounts: {} }, {}],
  [withProgress({ percent: 40 }, { percent: 51 }), { percent: 46, step: 'replay' }],
  [withProgress({ percent: 100 }, { percent: 90 }), { percent: 95, step: 'organizing' }],
  [withProgress({ percent: 39 }, {}), { percent: 39 }],
  [allReady, { status: 'ready', personaState: 'ready', backfillAllReady: true, step: 'done' }],
  [
    { ...allReady, backfill: { all_ready: 'true' } },
    { status: 'ready', personaState: 'ready' },
  ],
  [
    { ...withProgress({ percent: 97 }), persona: { state: 'generating' } },
    { percent: 97, personaState: 'generating' },
  ],
  [
    { ...withProgress({ percent: 50 }), persona: { state: 'insufficient_mail', error: 'Too little' } },
    { percent: 50, personaState: 'insufficient_mail', personaError: 'Too little', step: 'replay' },
  ],
  [
    { persona: { state: 'new word', message_counts: { a: 120, b: 3000, c: '9000' } } },
    { mailboxMessageCount: 3000 },
  ],
  [
    withProgress({ written: -5, total: 10 }, { written: 3, total: '7', stage_label: 'Reading' }),
    { stageLabel: 'Reading', messagesWritten: 3, messagesTotal: 10 },
  ],
  [{ accounts: ['ada@example.com', '', 5] }, { accounts: ['ada@example.com'] }],
])('%j', (answer, snapshot) => {
  expect(_normalizeColdStart(answer)).toEqual({ ...NOTHING, ...snapshot })
})

test('a window can follow how the assistant learns again, until it has finished', async () => {
  const { backend, start } = await openAgentHome()
  const home = start()
  expect(await home.getColdStart()).toMatchObject({ step: 'done', percent: 100 })
  const seen = [await home.retryColdStart()]
  while (seen.at(-1)?.step !== 'done') seen.push(await home.getColdStart())
  expect(seen.map(({ percent }) => percent)).toEqual([0, 30, 60, 90, 100])
  expect(seen[0]).toMatchObject({ personaState: 'generating', backfillAllReady: false })

  // A gateway's page says nothing about the progress.
  backend.faults.plan('POST /api/inbox-brain/cold-start', { answer: { status: 200, body: '<html>' } })
  await expect(home.getColdStart()).rejects.toThrow('no JSON object')
})
