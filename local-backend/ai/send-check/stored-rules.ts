/*
 * Keeps the user's changes to the review rules and derives from them what the review and the
 * clients read. Only the overrides and the custom rules are kept, while the revision is computed
 * anew on each call. `rulesInForce` lays the overrides over the built-in questions, and the
 * catalog takes its rules from there.
 */
import { createHash } from 'node:crypto'
import { SEND_CHECK_CATEGORIES } from '#shared/send-check/constants.ts'
import type {
  SendCheckRuleCatalog,
  SendCheckRuleRow,
  SendCheckRuleSettings,
} from '#shared/send-check/rules.ts'
import { keptValue } from '../../store/kept.ts'
import { BUILT_IN_RULES } from './built-in-rules.ts'

type StoredRules = Omit<SendCheckRuleSettings, 'revision'>

export const storedRules = keptValue<StoredRules>('send-check-rules', {
  overrides: {},
  customRules: [
    {
      id: 'no-half-promises',
      title: 'A promise needs a date',
      enabled: true,
      question: {
        instructions: 'Does the message promise something "as soon as possible" and name no date?',
        criteria: { true: 'It promises without a date.', false: 'It names a date, or promises nothing.' },
      },
    },
  ],
})

/**
 * Adds the revision, which is a digest of the rules. A client that repeats a save after a lost answer thus
 * gets no conflict.
 */
export const settingsOf = ({ overrides, customRules }: StoredRules): SendCheckRuleSettings => {
  // Picks the two fields by name, so that a revision already present in the argument does not
  // enter the digest.
  const rules = { overrides, customRules }
  return { revision: createHash('sha256').update(JSON.stringify(rules)).digest('hex').slice(0, 32), ...rules }
}

export const rulesInForce = ({ overrides, customRules }: StoredRules): readonly SendCheckRuleRow[] => [
  ...SEND_CHECK_CATEGORIES.map(id => {
    const { question } = BUILT_IN_RULES[id]
    // The fields of an override fall back one by one. An override that just switches a rule off
    // keeps the built-in question.
    const { [id]: override } = overrides
    return {
      id,
      builtin: true,
      enabled: override?.enabled ?? true,
      question: override?.question ?? question,
      defaultQuestion: question,
      defaultEnabled: true,
    } as const
  }),
  ...customRules.map(rule => ({ ...rule, builtin: false }) as const),
]

export const catalogOf = (rules: StoredRules): SendCheckRuleCatalog => ({
  ...settingsOf(rules),
  rules: rulesInForce(rules),
})
