// Reviews a message before it is sent, by plain words and counts. The answer looks like a model's, but says
// that no model wrote it.

import { SEND_CHECK_CATEGORIES } from '#shared/send-check/constants.ts'
import type { SendCheckDraft } from '#shared/send-check/draft.ts'
import type { SendCheckRuleQuestion } from '#shared/send-check/fields.ts'
import type { ReminderGroup, SendCheckFinding, SendCheckResult } from '#shared/send-check/result.ts'
import type { SendCheckRuleRow, SendCheckRuleSettings } from '#shared/send-check/rules.ts'
import type { SendCheckSimulationEvaluation } from '#shared/send-check/simulation.ts'
import { cutText } from '#shared/text/cut.ts'
import { SCRIPTED_MARK, scriptedText } from '../scripted-text.ts'
import { BUILT_IN_RULES, findLine, type WordRule } from './built-in-rules.ts'
import { rulesInForce } from './stored-rules.ts'

/**
 * The matches per rule come along because `Simulations.evaluate` copies the whole review into its
 * evaluation.
 */
type Review = SendCheckResult & Pick<SendCheckSimulationEvaluation, 'ruleMatches'>

/**
 * Limits the passage of a group, since a paragraph without line breaks is one single line.
 */
const LONGEST_EVIDENCE = 600

/**
 * Checks a rule in the user's own words. It matches when the message contains a word that the rule puts in
 * quotes.
 */
const quotedWordRule = ({ instructions }: SendCheckRuleQuestion): WordRule => {
  // The last character before the closing quote may not be a space, so empty quotes yield no word.
  // It also keeps the gap in `"soon" or "later"` from being read as a quoted word.
  const words = [...instructions.matchAll(/["“„«]([^"“”„«»]*[^\s"“”„«»])["“”»]/g)].map(
    ([, word = '']) => word,
  )
  // Escaping makes a quoted "a.b" match just these characters. There are no word boundaries, so
  // "art" is also found in "party".
  const pattern = new RegExp(words.map(RegExp.escape).join('|'), 'i')
  return {
    // Without a quoted word the pattern is empty and would match the first line of any message,
    // hence the test of the length.
    find: draft => (words.length > 0 ? findLine(draft, pattern) : undefined),
    says: 'The message holds a word that this rule quotes.',
  }
}

/**
 * Goes by the wording and not by an id. A built-in rule that an override has reworded is thus
 * checked by its quoted words, like a rule of the user's own.
 */
const wordRuleOf = (question: SendCheckRuleQuestion): WordRule | undefined => {
  const builtIn = Object.values(BUILT_IN_RULES).find(
    rule => rule.question.instructions === question.instructions,
  )
  // A built-in rule without a word check must give undefined here, and not fall back to the words
  // it quotes.
  return builtIn ? builtIn.words : quotedWordRule(question)
}

/**
 * An empty passage counts as yes. A rule that cannot be checked by words counts as no.
 */
export const isAnsweredWithYes = (question: SendCheckRuleQuestion, draft: SendCheckDraft): boolean =>
  wordRuleOf(question)?.find(draft) !== undefined

export const reviewDraft = (draft: SendCheckDraft, settings: SendCheckRuleSettings): Review => {
  const startedAt = performance.now()
  const checked = rulesInForce(settings)
    .filter(({ enabled }) => enabled)
    .map(rule => {
      const words = wordRuleOf(rule.question)
      // Undefined both when the message passes and when the rule has no word check, so the two
      // cannot be told apart further on.
      return { rule, says: words?.says ?? '', evidence: words?.find(draft) }
    })
  // The groups refer to findings by their position, so the findings and the groups must both be
  // built from this list in the same order.
  const matches = checked.filter(({ evidence }) => evidence !== undefined)
  return {
    findings: matches.map(({ rule, says }) => findingOf(rule, scriptedText(says))),
    ...(matches.length > 0 && { reminderGroups: groupByEvidence(matches) }),
    model: SCRIPTED_MARK,
    durationMs: Math.round(performance.now() - startedAt),
    ruleMatches: checked.map(({ rule: { id, builtin }, evidence }) => ({
      id,
      builtin,
      matched: evidence !== undefined,
    })),
    reviewContext: {
      draft,
      rulesRevision: settings.revision,
      rules: Object.fromEntries(
        checked.map(({ rule }) => [keyOf(rule), { type: 'zave' as const, ...rule.question }]),
      ),
      probabilities: Object.fromEntries(
        checked.map(({ rule, evidence }) => [keyOf(rule), evidence === undefined ? 0 : 1]),
      ),
      structuralRules: SEND_CHECK_CATEGORIES.filter(category => BUILT_IN_RULES[category].words),
      threshold: 0.5,
    },
  }
}

/**
 * The prefix keeps the keys of the two kinds apart. A custom rule with the id "sender" becomes
 * "custom_sender" and does not overwrite the built-in one.
 */
const keyOf = ({ id, builtin }: SendCheckRuleRow): string => (builtin ? id : `custom_${id}`)

const findingOf = (rule: SendCheckRuleRow, detail: string): SendCheckFinding =>
  rule.builtin
    ? { kind: 'reminder', category: rule.id, severity: 'warning', detail }
    : {
        kind: 'custom_reminder',
        category: 'custom',
        severity: 'suggestion',
        ruleId: rule.id,
        title: rule.title,
        detail,
      }

/** Groups findings that are about the same line of the message. */
const groupByEvidence = (
  matches: readonly Readonly<{ evidence: string | undefined }>[],
): readonly ReminderGroup[] => {
  // A finding without a passage uses its own index as the key and so stays alone. The passages
  // "A", "" and "A" give the groups [0, 2] and [1].
  const groups = Map.groupBy(matches.keys(), index => matches[index]?.evidence || index)
  return [...groups].map(([evidence, findingIndexes]) => ({
    findingIndexes,
    evidence: typeof evidence === 'string' ? cutText(evidence, LONGEST_EVIDENCE) : '',
  }))
}
