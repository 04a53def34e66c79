/*
 * Checks drafts before they are sent, keeps the rules for this check and tries rules out on
 * messages in a simulation. Bodies pass through the shared parsers, whose errors become refusals.
 * Rules are stored under a revision, which guards against overwriting a change made elsewhere. A
 * simulation is prepared first; its run id is then needed to fetch it, evaluate a message or give
 * feedback.
 */
import { DEFAULT_SEND_CHECK_MODEL } from '#shared/send-check/constants.ts'
import { parseSendCheckDraft } from '#shared/send-check/draft.ts'
import { parseSendCheckRulePreviewRequest, parseSendCheckRuleSettings } from '#shared/send-check/rules.ts'
import { parseSimulationRequest, type SendCheckSimulationRequest } from '#shared/send-check/simulation.ts'
import { assistantRoute } from '../../ai/assistant-route.ts'
import { isAnsweredWithYes, reviewDraft } from '../../ai/send-check/review.ts'
import { simulations } from '../../ai/send-check/simulations.ts'
import { catalogOf, settingsOf, storedRules } from '../../ai/send-check/stored-rules.ts'
import { json, Refusal } from '../../answers.ts'
import { parseJson } from '../../http/request.ts'
import type { RouteRequest } from '../../router.ts'
import type { UserStore } from '../../store/user-store.ts'

const PATH = '/api/vu-zodar/send-check'

/**
 * Reads the body with one of the shared parsers. The parser's message becomes the error code of a refusal.
 */
const readBody = <Value>(
  { body }: RouteRequest,
  parse: (value: unknown) => Value,
  refusalStatus = 400,
): Value => {
  // Stands outside the try, so an error from parseJson keeps its own form and isn't turned into a
  // refusal with this status.
  const value = parseJson(body.toString())
  try {
    return parse(value)
  } catch (error) {
    // Parsers signal bad input by throwing, and the client sees their message as the code.
    // Anything thrown that is no Error has no such message and gets the general code.
    throw new Refusal(refusalStatus, error instanceof Error ? error.message : 'invalid_request')
  }
}

type Operation = SendCheckSimulationRequest['operation']

/**
 * The route decides the operation: it is spread last and so wins over one in the body. Object()
 * turns null or a missing value into an empty object, leaving the complaint to the parser. The
 * cast narrows the result to the operation passed in.
 */
const readSimulation = <Name extends Operation>(request: RouteRequest, operation: Name) =>
  readBody(request, value => parseSimulationRequest({ ...Object(value), operation })) as Extract<
    SendCheckSimulationRequest,
    { operation: Name }
  >

/**
 * Throws instead of returning undefined, so the routes can pass the run straight on.
 */
const findRun = (store: UserStore, runId: string) => {
  const run = store.of(simulations).find(runId)
  if (!run) throw new Refusal(404, 'simulation_expired')
  return run
}

export default [
  assistantRoute(`POST ${PATH}`, (request, store) => {
    const draft = readBody(request, parseSendCheckDraft)
    // Takes ruleMatches out of the review, so that the client doesn't receive it.
    const { ruleMatches: _, ...result } = reviewDraft(draft, settingsOf(store.of(storedRules).get()))
    return json(result)
  }),

  assistantRoute(`GET ${PATH}/rules`, (_, store) => json(catalogOf(store.of(storedRules).get()))),

  assistantRoute(`PUT ${PATH}/rules`, (request, store) => {
    // The revision is split off because it names the state the client started from and isn't part
    // of the rules to store.
    const { revision: startedFrom, ...rules } = readBody(request, parseSendCheckRuleSettings, 422)
    const stored = store.of(storedRules)
    const { revision } = settingsOf(stored.get())
    // Refuses only a real conflict. If the client started from A and the store is now at B, the
    // save passes only if the new rules work out to B themselves, as when the same save is sent
    // twice.
    if (startedFrom !== revision && settingsOf(rules).revision !== revision)
      throw new Refusal(409, 'rules_changed', 'The rules have been changed elsewhere')
    stored.set(rules)
    return json(catalogOf(rules))
  }),

  assistantRoute(`POST ${PATH}/rules/preview`, request => {
    // Taken before the body is read, so the reported duration includes the parsing.
    const startedAt = performance.now()
    const { question, draft } = readBody(request, parseSendCheckRulePreviewRequest)
    return json({
      matched: isAnsweredWithYes(question, draft),
      // Applications accept no other model name.
      model: DEFAULT_SEND_CHECK_MODEL,
      durationMs: Math.round(performance.now() - startedAt),
    })
  }),

  assistantRoute(`POST ${PATH}/simulation/prepare`, (request, store) => {
    const { locale, limit = 25, cursor } = readSimulation(request, 'prepare')
    // Gives nothing if it can't go on, which is answered like an unknown run, so the client can
    // begin again.
    const run = store.of(simulations).prepare({ locale, limit, cursor })
    if (!run) throw new Refusal(404, 'simulation_expired')
    return json(run)
  }),

  assistantRoute(`GET ${PATH}/simulation/{runId}`, (request, store) =>
    json(findRun(store, String(request.parameters.runId))),
  ),

  assistantRoute(`POST ${PATH}/simulation/evaluate`, (request, store) => {
    const { runId, itemId, settings } = readSimulation(request, 'evaluate')
    // An unknown run throws in findRun before this is evaluated; an empty result therefore means
    // that the run has no such message.
    const evaluation = store.of(simulations).evaluate(findRun(store, runId), itemId, settings)
    if (!evaluation) throw new Refusal(404, 'unknown_message')
    return json(evaluation)
  }),

  assistantRoute(`POST ${PATH}/simulation/feedback`, (request, store) => {
    const { runId, itemId, verdict, note, snapshotId } = readSimulation(request, 'feedback')
    // The snapshot id is left out when empty, so the stored feedback has no such key instead of an
    // undefined one.
    const given = { verdict, note, ...(snapshotId && { snapshotId }) }
    store.of(simulations).judge(findRun(store, runId), itemId, given)
    return json({ saved: true })
  }),
]
