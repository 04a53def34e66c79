// The rules of the review as the user sets them: built-in ones, which can be switched off or reworded, and
// own ones. The page checks with these parsers what it is about to save, the main process what it sends and
// receives.

import {
  DEFAULT_SEND_CHECK_MODEL,
  isSendCheckCategory,
  MAX_SEND_CHECK_CUSTOM_RULES,
  SEND_CHECK_CATEGORIES,
  type SendCheckCategory,
} from './constants.ts'
import { parseSendCheckDraft, type SendCheckDraft } from './draft.ts'
import {
  isCustomRuleId,
  isRulesRevision,
  parseSendCheckRuleQuestion,
  previewFields,
  ruleFields,
  type SendCheckRuleQuestion,
} from './fields.ts'

/** Changes to a built-in rule. With a null question its built-in wording stays. */
export type SendCheckRuleOverride = Readonly<{ enabled: boolean; question: SendCheckRuleQuestion | null }>

export type SendCheckCustomRule = Readonly<{
  id: string
  title: string
  enabled: boolean
  question: SendCheckRuleQuestion
}>

export type SendCheckRuleSettings = Readonly<{
  /** The stored state on which these settings are based. */
  revision: string
  /**
   * Partial, since a category without changes needs no entry.
   */
  overrides: Readonly<Partial<Record<SendCheckCategory, SendCheckRuleOverride>>>
  customRules: readonly SendCheckCustomRule[]
}>

/** A rule as it is in force. */
export type SendCheckRuleRow = Readonly<{ enabled: boolean; question: SendCheckRuleQuestion }> &
  (
    | Readonly<{
        id: SendCheckCategory
        builtin: true
        defaultQuestion: SendCheckRuleQuestion
        defaultEnabled: boolean
      }>
    | Readonly<{ id: string; builtin: false; title: string }>
  )

/**
 * The settings together with one row for each built-in category and each custom rule.
 */
export type SendCheckRuleCatalog = SendCheckRuleSettings & Readonly<{ rules: readonly SendCheckRuleRow[] }>

/** Tries one rule on one message. */
export type SendCheckRulePreviewRequest = Readonly<{ question: SendCheckRuleQuestion; draft: SendCheckDraft }>
export type SendCheckRulePreviewResult = Readonly<{ matched: boolean; model: string; durationMs: number }>

/**
 * Upper limit for the settings as JSON in UTF-8, where one character can take several bytes.
 */
const LARGEST_SETTINGS_BYTES = 60_000

const { object, text, enabled, check, array } = ruleFields

/**
 * Builds a new object from the checked fields and drops other top-level fields. That is why
 * parseSendCheckRuleCatalog can pass a whole catalog, rows included.
 */
export const parseSendCheckRuleSettings = (value: unknown): SendCheckRuleSettings => {
  const { revision, overrides, customRules } = object(value)
  const settings = {
    revision: check(revision, isRulesRevision),
    overrides: Object.fromEntries(Object.entries(object(overrides)).map(parseOverride)),
    customRules: array(customRules, MAX_SEND_CHECK_CUSTOM_RULES).map(parseCustomRule),
  }
  checkDistinct(settings.customRules)
  // The size is taken from the checked copy, so dropped fields do not count. A title of 100 "é"
  // adds 200 bytes, and a total of exactly 60,000 still passes.
  check(new TextEncoder().encode(JSON.stringify(settings)).length, isSmallEnough)
  return settings
}

/**
 * The settings come first because they fix which custom ids a row may carry and how many rows
 * there must be.
 */
export const parseSendCheckRuleCatalog = (value: unknown): SendCheckRuleCatalog => {
  const settings = parseSendCheckRuleSettings(value)
  const customIds = settings.customRules.map(({ id }) => id)
  const ruleCount = SEND_CHECK_CATEGORIES.length + customIds.length
  const rules = array(object(value).rules, ruleCount).map(row => parseRow(row, customIds))
  // Built-in and custom rows are searched for duplicates separately, because their ids are checked
  // against different lists. Without these two checks a doubled row could make up for a missing
  // one in the count below.
  checkDistinct(rules.filter(({ builtin }) => builtin))
  checkDistinct(rules.filter(({ builtin }) => !builtin))
  // As many distinct rows as there are rules, so that none is missing.
  check(rules.length, (count): count is number => count === ruleCount)
  return { ...settings, rules }
}

export const parseSendCheckRulePreviewRequest = (value: unknown): SendCheckRulePreviewRequest => {
  const { question, draft } = previewFields.object(value)
  return { question: parseSendCheckRuleQuestion(question), draft: parseSendCheckDraft(draft) }
}

export const parseSendCheckRulePreviewResult = (value: unknown): SendCheckRulePreviewResult => {
  const { matched, model, durationMs } = previewFields.object(value)
  // The model must be the default one, so changing DEFAULT_SEND_CHECK_MODEL also changes which
  // preview answers are accepted.
  return {
    matched: previewFields.flag(matched),
    model: previewFields.check(model, name => name === DEFAULT_SEND_CHECK_MODEL),
    durationMs: previewFields.count(durationMs),
  }
}

const isSmallEnough = (bytes: unknown): bytes is number => Number(bytes) <= LARGEST_SETTINGS_BYTES

/**
 * The ids a, b, a leave a set of 2 against a list of 3, which is refused; an empty list passes.
 */
const checkDistinct = (list: readonly Readonly<{ id: string }>[]): void => {
  check(new Set(list.map(({ id }) => id)).size, (count): count is number => count === list.length)
}

/**
 * Returns a pair of key and value for Object.fromEntries, with "as const" keeping it a tuple for
 * the types.
 */
const parseOverride = ([category, value]: readonly [string, unknown]) => {
  const override = object(value)
  // A missing question is treated like null, so both keep the built-in wording.
  const question = override.question ?? null
  return [
    check(category, isSendCheckCategory),
    {
      enabled: enabled(override.enabled),
      question: question === null ? null : parseSendCheckRuleQuestion(question),
    },
  ] as const
}

const parseCustomRule = (value: unknown): SendCheckCustomRule => {
  const rule = object(value)
  return {
    id: check(rule.id, isCustomRuleId),
    title: text(rule.title, 160),
    enabled: enabled(rule.enabled),
    question: parseSendCheckRuleQuestion(rule.question),
  }
}

const parseRow = (value: unknown, customIds: readonly string[]): SendCheckRuleRow => {
  const row = object(value)
  const state = { enabled: enabled(row.enabled), question: parseSendCheckRuleQuestion(row.question) }
  // The builtin flag goes through the same check as enabled. A custom row must carry an id from
  // the settings of the same catalog, and a built-in row a known category.
  if (!enabled(row.builtin))
    return {
      id: check(row.id, (id): id is string => customIds.some(known => known === id)),
      builtin: false,
      ...state,
      title: text(row.title, 160),
    }
  // A missing defaultEnabled counts as true, while any other value has to pass the flag check.
  return {
    id: check(row.id, isSendCheckCategory),
    builtin: true,
    ...state,
    defaultQuestion: parseSendCheckRuleQuestion(row.defaultQuestion),
    defaultEnabled: row.defaultEnabled === undefined || enabled(row.defaultEnabled),
  }
}
