// Cases for the two parsers of the send check. The page and the main process must accept the same values.

import { messageOf } from '#shared/outside-values.ts'
import { SEND_CHECK_CATEGORIES } from '#shared/send-check/constants.ts'
import { parseSendCheckDraft } from '#shared/send-check/draft.ts'
import { parseSendCheckResult } from '#shared/send-check/result.ts'
import {
  parseSendCheckRuleCatalog,
  parseSendCheckRulePreviewRequest,
  parseSendCheckRulePreviewResult,
  parseSendCheckRuleSettings,
} from '#shared/send-check/rules.ts'
import {
  parseSimulation,
  parseSimulationEvaluation,
  parseSimulationRequest,
} from '#shared/send-check/simulation.ts'
import type { Cases } from '../mail-rules/cases.ts'
import { catalog, customRule, drawing, message, question, settings } from './example-records.ts'

type Parse = (value: unknown) => unknown

/**
 * The cases are computed while this module loads, so a parser that throws must yield a value here.
 * Otherwise the first refusal would stop the import and no case would exist. The parsers have to
 * be synchronous, since a rejected promise would not be caught.
 */
const outcomeOf = (parse: Parse, value: unknown): unknown => {
  try {
    return parse(value)
  } catch (error) {
    return messageOf(error)
  }
}

/** Creates a case for an accepted value. The result is the expected record, or the value itself. */
const taken = (parse: Parse, value: unknown, expected: unknown = value) =>
  [outcomeOf(parse, value), expected] as const

/**
 * The texts that the parsers must throw. A bad draft and a bad answer to a preview share one text,
 * while a bad question inside a preview request gives the text of the rules.
 */
const RULES = 'invalid_send_check_rules'
const PREVIEW = 'invalid_send_check_preview'
const SIMULATION = 'invalid_simulation'
const RESULT = 'invalid_send_check_result'
/**
 * For a result in which a single finding is odd. A wrong outer shape, or 42 findings, gives the
 * text above instead.
 */
const FINDING = 'invalid_send_check_finding'

/**
 * Numbers the values from 1 in list order, so `a setting is refused (14)` is the list of 26 custom
 * rules. A value inserted earlier shifts the later numbers. Each call needs its own `name`,
 * because equal keys would replace each other when the cases are spread into one object.
 */
const refused = (name: string, parse: Parse, errorText: string, values: readonly unknown[]): Cases =>
  Object.fromEntries(
    values.map((value, index) => [`${name} is refused (${index + 1})`, [outcomeOf(parse, value), errorText]]),
  )

/** Creates settings of this size. Every field is within its own limit, and the last one fills the rest. */
const settingsOfBytes = (bytes: number) => {
  // In UTF-8 these characters take 2, 3 and 4 bytes, so the texts come to 6000 + 3000 + 4 = 9004
  // bytes but have a `length` of just 4002. Six such rules hold 54,024 bytes. Settings of 60,001
  // bytes therefore have a `length` of 29,989, and a parser that counted characters instead of
  // bytes would wrongly accept them.
  const wide = { instructions: 'ü'.repeat(3000), criteria: { true: '木'.repeat(1000), false: '😀' } }
  // The six wide rules and the last one, which keeps the id `late`, need different ids, because a
  // repeated id is refused for another reason than size.
  const settingsWith = (filling: string) => ({
    revision: 'a'.repeat(32),
    overrides: {},
    customRules: [
      ...['a', 'b', 'c', 'd', 'e', 'f'].map(id => ({ ...customRule, id, question: wide })),
      { ...customRule, question: { ...question, instructions: filling } },
    ],
  })
  // Measures everything except the filling, including the JSON punctuation. Each `x` then adds
  // exactly one byte, as it is ASCII and needs no escape. `bytes` must not be below this measure,
  // or `repeat` throws on a negative count.
  const bytesWithout = new TextEncoder().encode(JSON.stringify(settingsWith(''))).length
  return settingsWith('x'.repeat(bytes - bytesWithout))
}

const rows = catalog.rules
/**
 * Relies on the catalog listing its one custom rule first. From these parts a case can leave out a
 * built-in rule, double another so that the number of rows is right again, or rename the custom
 * row so that it no longer matches `customRules`.
 */
const [customRow, firstRow, ...otherRows] = rows

/**
 * The three kinds of findings: this one has no `kind`, the next is a bare reminder without texts,
 * and the last belongs to a custom rule. The severities are not interchangeable, as a custom
 * reminder with `warning` is refused.
 */
const finding = { category: 'placeholder', severity: 'warning', title: 'A', detail: 'B', evidence: 'C' }
const reminder = { kind: 'reminder', category: 'attachment', severity: 'warning' }
const custom = {
  kind: 'custom_reminder',
  category: 'custom',
  severity: 'suggestion',
  ruleId: 'late',
  title: 'Late',
  detail: 'Too late.',
}
/**
 * The order matters to `groups`, whose indexes point into this list: 0 is the finding, 1 the
 * reminder and 2 the custom reminder. A duration of 0 is the lowest accepted.
 */
const result = { findings: [finding, reminder, custom], model: 'zara-latest', durationMs: 0 }
/**
 * The extra field `more` in the draft must survive, because a context is kept as it came, while
 * the other parsers drop unknown fields. The probabilities 1 and 0 are the ends of the accepted
 * range. A custom rule appears under its id with `custom_` in front.
 */
const context = {
  draft: { subject: '', body: '', more: 1 },
  rulesRevision: '0',
  rules: { attachment: { type: 'zave', ...question }, custom_late: { type: 'zave', ...question } },
  probabilities: { attachment: 1, custom_late: 0 },
  structuralRules: ['empty_body'],
  threshold: 0.5,
}
/**
 * The cases need 42 keys to go one over the limit of 41. With 26 custom keys that takes at least
 * 16 categories. With fewer, `slice` would quietly return a shorter list and the case above the
 * limit would no longer test it.
 */
const ruleKeys = [...SEND_CHECK_CATEGORIES, ...Array.from({ length: 26 }, (_, index) => `custom_${index}`)]
const rulesUpTo = (count: number) =>
  Object.fromEntries(ruleKeys.slice(0, count).map(key => [key, { type: 'zave', ...question }]))

/**
 * Names the fields that the parser kept beyond those of `result`: `['reminderGroups']` for good
 * groups, an empty list for dropped ones. Errors are not caught here, so an odd extra must be
 * dropped without refusing the whole result. Joined with `flatMap`, the lists are empty only if
 * every odd value was dropped.
 */
const listKept = (extra: object): readonly string[] =>
  Object.keys(parseSendCheckResult({ ...result, ...extra })).filter(name => !(name in result))

/**
 * `groups([2, 0], [1])` makes two groups that together name all three findings once, in any order.
 * The dropped examples miss finding 2, name finding 1 twice, contain an empty group, or point to a
 * finding 3 that does not exist.
 */
const groups = (...indexes: readonly (readonly number[])[]) => ({
  reminderGroups: indexes.map(findingIndexes => ({ findingIndexes, evidence: 'Tomorrow' })),
})

/**
 * Ids of the accepted lengths, 32 and 24. The refused run id that ends in `/..` also has 29 + 3 =
 * 32 characters, so its characters must be checked and not just its length.
 */
const [runId, itemId] = ['0'.repeat(32), 'a'.repeat(24)]
/**
 * A completed check comes back unchanged. With the status `error` the same record must lose its
 * findings, model, duration and rule matches, so nothing of a failed check looks like an outcome.
 */
const evaluation = {
  ...result,
  itemId,
  snapshotId: itemId,
  status: 'completed',
  ruleMatches: [{ id: 'late', builtin: false, matched: true }],
}
/**
 * Accepted without a draft. An unreadable draft is removed and leaves an error on the item, but an
 * error that is already there wins, such as `gone`.
 */
const item = { id: itemId, subject: '', account: 'mara', sentAt: '', warnings: [] }
const run = {
  runId,
  createdAt: '',
  pageSize: 25,
  nextCursor: null,
  items: [],
  baselineSettings: settings,
  results: {},
  feedback: {},
  accountErrors: [],
}
/**
 * The parsed draft has no `threadUpdate` when the message has null there, so this is the expected
 * record, and one that a preview request returns unchanged.
 */
const { threadUpdate: _, ...draft } = message

/**
 * Each key is the name of a case, and each value pairs what the parser gave with what it must
 * give.
 */
export const parserCases: Cases = {
  'rules of 60,000 bytes are taken': taken(parseSendCheckRuleSettings, settingsOfBytes(60_000)),
  'rules of 60,001 bytes are not': taken(parseSendCheckRuleSettings, settingsOfBytes(60_001), RULES),
  'an override needs no question': taken(
    parseSendCheckRuleSettings,
    { ...settings, overrides: { attachment: { enabled: false } }, more: 1 },
    settings,
  ),
  ...refused('a setting', parseSendCheckRuleSettings, RULES, [
    ...['00', 'A'.repeat(32), 'a'.repeat(31), ''].map(revision => ({ ...settings, revision })),
    { ...settings, overrides: { custom: { enabled: true } } },
    { ...settings, overrides: { attachment: { enabled: 'yes' } } },
    ...['-x', '_x', 'A1', 'x'.repeat(65)].map(id => ({ ...settings, customRules: [{ ...customRule, id }] })),
    ...['  ', 'x'.repeat(161)].map(title => ({ ...settings, customRules: [{ ...customRule, title }] })),
    { ...settings, customRules: [customRule, customRule] },
    {
      ...settings,
      customRules: Array.from({ length: 26 }, (_value, index) => ({ ...customRule, id: `${index}` })),
    },
  ]),

  'a built-in rule is on by default': taken(parseSendCheckRuleCatalog, catalog, {
    ...catalog,
    rules: rows.map(row => (row.builtin ? { ...row, defaultEnabled: true } : row)),
  }),
  ...refused('a catalog', parseSendCheckRuleCatalog, RULES, [
    { ...catalog, rules: [customRow, ...otherRows] },
    { ...catalog, rules: [customRow, ...otherRows, otherRows[0]] },
    { ...catalog, rules: [customRow, customRow, ...otherRows] },
    { ...catalog, rules: [...rows, firstRow] },
    { ...catalog, rules: [{ ...customRow, id: 'other' }, firstRow, ...otherRows] },
    { ...catalog, rules: [customRow, { ...firstRow, defaultEnabled: null }, ...otherRows] },
  ]),

  'a draft loses what is not given': taken(parseSendCheckDraft, { ...message, more: 1 }, draft),
  'a preview takes a question and a draft': taken(parseSendCheckRulePreviewRequest, { question, draft }),
  ...refused('a draft', parseSendCheckDraft, PREVIEW, [
    { ...draft, attachments: Array(101).fill(drawing) },
    { ...draft, attachments: [{ ...drawing, inline: undefined }] },
    { ...draft, to: Array(201).fill('a') },
    { ...draft, bodyFacts: { ...draft.bodyFacts, invalidLinkCount: -1 } },
    { ...draft, threadUpdate: { from: '', to: [], cc: [], subject: '', body: '' } },
  ]),
  ...refused('the question of a preview', parseSendCheckRulePreviewRequest, RULES, [{ question: {}, draft }]),
  ...refused('the answer to a preview', parseSendCheckRulePreviewResult, PREVIEW, [
    { matched: true, model: 'another', durationMs: 1 },
    { matched: 1, model: 'zara-latest', durationMs: 1 },
  ]),

  'a result keeps its three kinds of findings and nothing else': taken(
    parseSendCheckResult,
    { ...result, findings: result.findings.map(one => ({ ...one, more: 1 })), more: 1 },
    result,
  ),
  ...refused('a result', parseSendCheckResult, RESULT, [
    '<html>Bad gateway</html>',
    '',
    null,
    [],
    {},
    { ...result, findings: Array(42).fill(reminder) },
    { ...result, model: null },
    { ...result, durationMs: -1 },
  ]),
  ...refused(
    'a finding',
    parseSendCheckResult,
    FINDING,
    [
      null,
      { ...reminder, kind: 'note' },
      { ...reminder, category: 'custom' },
      { ...reminder, detail: 'x'.repeat(6001) },
      { ...finding, title: undefined },
      { ...finding, evidence: 'x'.repeat(1201) },
      { ...finding, severity: 'error' },
      { ...custom, ruleId: '-x' },
      { ...custom, severity: 'warning' },
    ].map(odd => ({ ...result, findings: [finding, odd] })),
  ),
  'groups that name every finding once are kept': [
    [groups([2, 0], [1]), groups([0], [1], [2])].map(listKept),
    [['reminderGroups'], ['reminderGroups']],
  ],
  'all other groups are dropped': [
    [
      groups([0, 1]),
      groups([0, 1], [1, 2]),
      groups([0, 1, 2], []),
      groups([0, 1, 3]),
      { reminderGroups: [{ findingIndexes: [0, 1, 2], evidence: ' ' }] },
    ].flatMap(listKept),
    [],
  ],
  'a clean message has no groups': taken(
    parseSendCheckResult,
    { ...result, findings: [], reminderGroups: [] },
    { ...result, findings: [] },
  ),
  'a context is kept as it came': taken(parseSendCheckResult, { ...result, reviewContext: context }),
  'it can hold every rule': [
    listKept({ reviewContext: { ...context, rules: rulesUpTo(41), probabilities: {} } }),
    ['reviewContext'],
  ],
  'an odd context is dropped': [
    [
      { rules: rulesUpTo(42), probabilities: {} },
      { rules: { custom_: { type: 'zave', ...question } }, probabilities: {} },
      { rules: { attachment: { type: 'other', ...question } }, probabilities: {} },
      { rules: { attachment: { type: 'zave' } }, probabilities: {} },
      { probabilities: { attachment: 1.5 } },
      { probabilities: { sender: 1 } },
      { probabilities: undefined },
      { structuralRules: ['custom'] },
      { threshold: null },
      { draft: { subject: '' } },
    ].flatMap(odd => listKept({ reviewContext: { ...context, ...odd } })),
    [],
  ],

  'a simulation asks for 25 messages': taken(
    parseSimulationRequest,
    { operation: 'prepare', locale: 'en-US' },
    { operation: 'prepare', locale: 'en-US', limit: 25 },
  ),
  ...refused('a request of a simulation', parseSimulationRequest, SIMULATION, [
    ...[0, 101, 2.5].map(limit => ({ operation: 'prepare', locale: 'en-US', limit })),
    { operation: 'prepare', locale: 'en-US', cursor: '0'.repeat(31) },
    { operation: 'read', runId: 'A'.repeat(32) },
    { operation: 'read', runId: `${'0'.repeat(29)}/..` },
    { operation: 'delete', runId, itemId },
    { operation: 'feedback', runId, itemId, verdict: 'wrong', note: '' },
  ]),
  'a message that cannot be read stays in the run': taken(
    (value: unknown) => parseSimulation(value).items,
    {
      ...run,
      items: [item, { ...item, draft }, { ...item, draft: {} }, { ...item, draft: {}, error: 'gone' }],
    },
    [
      item,
      { ...item, draft },
      { ...item, error: 'simulation_message_unavailable' },
      { ...item, error: 'gone' },
    ],
  ),
  'a check that has failed has no findings': taken(
    parseSimulationEvaluation,
    { ...evaluation, status: 'error' },
    { itemId, snapshotId: itemId, status: 'error', findings: [], model: '', durationMs: 0, ruleMatches: [] },
  ),
  'a finished check has the findings of a review': taken(parseSimulationEvaluation, evaluation),
}
