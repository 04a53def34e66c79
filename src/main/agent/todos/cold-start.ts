// Reads how far the server has prepared a new user's assistant: it first learns from their mail, and then writes the
// first to-dos.

import { filledText, finiteNumber, recordOf, type WireRecord, wireList, wordOf } from '#shared/read-fields.ts'
import { sumOf } from '#shared/sum-of.ts'
import type { ColdStartPersonaState, ColdStartSnapshot, ColdStartStep } from '#shared/types/agent-todo.ts'
import type { HomeContext } from '../home/home-context.ts'

const COLD_START = '/api/inbox-brain/cold-start'

const PERSONA_STATES = [
  'ready',
  'generating',
  'missing',
  'failed',
  'insufficient_mail',
  'no_bound_mailbox',
] as const

/** The server reports up to 35 percent while it learns, and up to 95 while it tests the result on recent mail. */
const LEARNT_PERCENT = 40
const TRIED_PERCENT = 95

export const coldStartOperations = ({ requests }: HomeContext) => ({
  /** Starts the preparation if it has not begun yet, and returns its state. */
  getColdStart: async (): Promise<ColdStartSnapshot> =>
    _normalizeColdStart(await requests.postRecord(COLD_START, {})),

  /** Starts the preparation again after a failure. */
  retryColdStart: async (): Promise<ColdStartSnapshot> =>
    _normalizeColdStart(await requests.postRecord(COLD_START, { retry: true })),
})

export const _normalizeColdStart = (raw: WireRecord): ColdStartSnapshot => {
  const persona = recordOf(raw.persona)
  const backfill = recordOf(raw.backfill)
  const progress = wireList(backfill.per_account).map(account => recordOf(recordOf(account).progress))
  const percents = numbersIn(progress.map(({ percent }) => percent))
  const state = {
    status: filledText(raw.status) ?? 'unknown',
    personaState: _coldStartPhase(persona.state),
    backfillAllReady: backfill.all_ready === true,
    percent: percents.length > 0 ? Math.round(sumOf(percents) / percents.length) : 0,
  }
  const messageCounts = numbersIn(Object.values(recordOf(persona.message_counts)))
  return {
    ...state,
    mailboxMessageCount: messageCounts.length > 0 ? Math.max(...messageCounts) : null,
    personaError: filledText(persona.error) ?? null,
    stageLabel: progress.map(({ stage_label: label }) => filledText(label)).find(Boolean) ?? null,
    accounts: wireList(raw.accounts).flatMap(account => filledText(account) ?? []),
    step: _coldStartStep(state),
    messagesWritten: sumOf(numbersIn(progress.map(({ written }) => written)).filter(isPositive)),
    messagesTotal: sumOf(numbersIn(progress.map(({ total }) => total)).filter(isPositive)),
  }
}

/** Finds the current step. An account at 100 percent does not finish it, because another one may still be read. */
const _coldStartStep = ({
  status,
  personaState,
  backfillAllReady,
  percent,
}: Pick<ColdStartSnapshot, 'status' | 'personaState' | 'backfillAllReady' | 'percent'>): ColdStartStep => {
  if (status === 'ready' && backfillAllReady && personaState === 'ready') return 'done'
  if (personaState === 'generating' || personaState === 'missing' || percent < LEARNT_PERCENT)
    return 'persona'
  return percent >= TRIED_PERCENT ? 'organizing' : 'replay'
}

const _coldStartPhase = (state: unknown): ColdStartPersonaState => wordOf(PERSONA_STATES, state) ?? 'unknown'

const numbersIn = (values: readonly unknown[]): readonly number[] =>
  values.flatMap(value => finiteNumber(value) ?? [])

const isPositive = (number: number): boolean => number > 0
