// Reviews a page of sent mail again: under the rules that the server has stored, and under those that the user is
// changing.

import { computed, onScopeDispose, shallowReactive, toRefs } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import type { SendCheckRuleSettings } from '#shared/send-check/rules.ts'
import type {
  SendCheckSimulationAnswer,
  SendCheckSimulationEvaluation,
  SendCheckSimulationRequest,
  SendCheckSimulationRun,
  SendCheckVerdict,
} from '#shared/send-check/simulation.ts'
import { sendCheckTelemetry } from '../telemetry.ts'
import { isCompleted } from './simulation-view.ts'

/** The evaluations by the id of their message. */
type Evaluations = ReadonlyMap<string, SendCheckSimulationEvaluation>

type Job = Readonly<{ itemId: string; rules: 'baseline' | 'candidate'; settings: SendCheckRuleSettings }>

/** The main process serves four requests at a time, and one is kept free for a review before a send. */
const WORKERS = 3

export const useSendCheckSimulation = () => {
  const state = shallowReactive({
    run: null as SendCheckSimulationRun | null,
    baseline: new Map() as Evaluations,
    candidate: new Map() as Evaluations,
    busy: false,
    /** True while sent mail is being read. */
    preparing: false,
    error: false,
    phases: new Map() as ReadonlyMap<string, 'checking' | 'error'>,
    progress: 0,
    total: 0,
  })
  /** Work that began under an older number changes nothing. */
  let epoch = 0
  const inFlight = new Set<string>()

  /** Sends a request. Null for every failure. */
  const ask = async (request: SendCheckSimulationRequest): Promise<SendCheckSimulationAnswer | null> => {
    const id = crypto.randomUUID()
    inFlight.add(id)
    const answer = await callMain(main => main.sendCheck?.simulation(id, request))
    inFlight.delete(id)
    return answer.success ? answer.data : null
  }

  const cancel = (): void => {
    epoch += 1
    for (const id of inFlight) void callMain(main => main.sendCheck?.cancel(id))
    inFlight.clear()
    Object.assign(state, { busy: false, preparing: false, phases: new Map() })
  }
  onScopeDispose(cancel)

  const load = async (request: SendCheckSimulationRequest): Promise<SendCheckSimulationRun | null> => {
    cancel()
    const ownEpoch = epoch
    Object.assign(state, { busy: true, preparing: true, error: false })
    const answer = await ask(request)
    if (ownEpoch !== epoch) return null
    Object.assign(state, { busy: false, preparing: false, error: answer === null })
    return answer && 'runId' in answer ? answer : null
  }

  const setPhase = (itemId: string, phase: 'checking' | 'error' | null): void => {
    const phases = new Map(state.phases)
    if (phase) phases.set(itemId, phase)
    else phases.delete(itemId)
    state.phases = phases
  }

  const evaluate = async (runId: string, { itemId, rules, settings }: Job): Promise<void> => {
    const ownEpoch = epoch
    setPhase(itemId, 'checking')
    const answer = await ask({ operation: 'evaluate', runId, itemId, settings })
    if (ownEpoch !== epoch) return
    const evaluation = answer && 'itemId' in answer ? answer : null
    if (evaluation) state[rules] = new Map(state[rules]).set(itemId, evaluation)
    const hasFailed = !isCompleted(evaluation)
    if (hasFailed) state.error = true
    setPhase(itemId, hasFailed ? 'error' : null)
    state.progress += 1
  }

  const needsComparison = computed(
    () =>
      state.run?.items.some(
        ({ id, draft }) =>
          draft && !(isCompleted(state.baseline.get(id)) && isCompleted(state.candidate.get(id))),
      ) ?? false,
  )

  return {
    ...toRefs(state),
    /** Counts the messages that were checked under the changed rules, also those where the check has failed. */
    completed: computed(() => state.run?.items.filter(({ id }) => state.candidate.has(id)).length ?? 0),
    needsComparison,

    /** Starts a new run. With a cursor it is the next page of an earlier one. */
    async prepare(locale: string, limit = 25, cursor?: string): Promise<void> {
      const run = await load({ operation: 'prepare', locale, limit, ...(cursor && { cursor }) })
      if (run) Object.assign(state, { run, baseline: new Map(), candidate: new Map() })
    },

    /** Continues a run that the server has kept, with what was checked under the same rules. */
    async resume(runId: string, settings: SendCheckRuleSettings): Promise<boolean> {
      const run = await load({ operation: 'read', runId })
      if (!run) return false
      const listEvaluationsFor = (wanted: SendCheckRuleSettings): Evaluations =>
        new Map(
          Object.values(run.results)
            .filter(result => result.settings && isSame(result.settings, wanted))
            .map(result => [result.itemId, result]),
        )
      Object.assign(state, {
        run,
        baseline: listEvaluationsFor(run.baselineSettings),
        candidate: listEvaluationsFor(settings),
      })
      return true
    },

    async compare(settings: SendCheckRuleSettings, reuseCompleted = false): Promise<void> {
      const { run } = state
      if (!run || state.busy) return
      epoch += 1
      const ownEpoch = epoch
      if (!reuseCompleted) state.candidate = new Map()
      const { baselineSettings } = run
      const hasChanged = !isSame(settings, baselineSettings)
      const jobs = run.items
        .filter(({ draft }) => draft)
        .flatMap(({ id: itemId }): readonly Job[] => [
          { itemId, rules: 'baseline', settings: baselineSettings },
          ...(hasChanged ? [{ itemId, rules: 'candidate', settings } as const] : []),
        ])
        .filter(({ itemId, rules }) => !isCompleted(state[rules].get(itemId)))
      Object.assign(state, { busy: true, error: false, phases: new Map(), progress: 0, total: jobs.length })
      sendCheckTelemetry('simulation_started', { items: run.items.length })

      const work = async (): Promise<void> => {
        while (ownEpoch === epoch) {
          const job = jobs.shift()
          if (!job) return
          await evaluate(run.runId, job)
        }
      }
      await Promise.all(Array.from({ length: WORKERS }, work))
      if (ownEpoch !== epoch) return
      if (!hasChanged) state.candidate = state.baseline
      state.busy = false
      sendCheckTelemetry(state.error ? 'simulation_failed' : 'simulation_succeeded')
    },

    /** Stores the user's opinion of the reminders that a message has got. */
    async feedback(itemId: string, verdict: SendCheckVerdict, note: string): Promise<boolean> {
      const runId = state.run?.runId
      const snapshotId = state.candidate.get(itemId)?.snapshotId
      if (!runId || !snapshotId) return false
      const ownEpoch = epoch
      const given = { verdict, note, snapshotId }
      const answer = await ask({ operation: 'feedback', runId, itemId, ...given })
      const { run } = state
      // Compares the id, because other feedback may have changed the run itself.
      if (ownEpoch === epoch && run?.runId === runId) {
        if (answer) state.run = { ...run, feedback: { ...run.feedback, [itemId]: given } }
        // When all messages are checked, the error can only come from earlier feedback.
        if (!answer || !needsComparison.value) state.error = !answer
      }
      return answer !== null
    },

    cancel,

    /** Call it when the changed rules change again. The findings under the stored rules stay. */
    invalidate(): void {
      cancel()
      Object.assign(state, { candidate: new Map(), error: false })
    },
  }
}

export type SendCheckSimulation = ReturnType<typeof useSendCheckSimulation>

const isSame = (one: SendCheckRuleSettings, other: SendCheckRuleSettings): boolean =>
  JSON.stringify(one) === JSON.stringify(other)
