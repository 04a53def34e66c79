// Checks the fields of the send check. A value that breaks one rule is refused as a whole, with the one
// error text of its group.

import { isRecord } from '#shared/outside-values.ts'

export type SendCheckRuleQuestion = Readonly<{
  instructions: string
  criteria: Readonly<{ true: string; false: string }>
}>

export type SendCheckPreviewMessage = Readonly<{
  from: string
  to: readonly string[]
  cc: readonly string[]
  subject: string
  body: string
}>

/** Whether an optional field is there: an answer may leave it out or set it to null. */
export const isGiven = (value: unknown): boolean => value !== undefined && value !== null

/** Lengths count UTF-16 units, as the server does. */
export const isTextUpTo = (value: unknown, limit: number): value is string =>
  typeof value === 'string' && value.length <= limit

/** Makes the checks of one group. Each returns the value that it accepts, or throws `errorText`. */
export const checksOf = (errorText: string) => {
  const check = <Value>(value: unknown, accepts: (value: unknown) => value is Value): Value => {
    if (accepts(value)) return value
    throw new Error(errorText)
  }
  return {
    check,
    object: (value: unknown) => check(value, isRecord),
    flag: (value: unknown) => check(value, flag => typeof flag === 'boolean'),
    array: (value: unknown, limit: number) =>
      check(value, (list): list is readonly unknown[] => Array.isArray(list) && list.length <= limit),
    count: (value: unknown) =>
      check(value, (count): count is number => Number.isFinite(count) && Number(count) >= 0),
  }
}

/** Whether a value can be the id of a rule of the user. */
export const isCustomRuleId = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-z0-9][a-z0-9_-]{0,63}$/.test(value)

/** Whether a value can name a stored state of the rules; "0" is the state before any was stored. */
export const isRulesRevision = (value: unknown): value is string =>
  typeof value === 'string' && /^(0|[0-9a-f]{32})$/.test(value)

const rules = checksOf('invalid_send_check_rules')

export const ruleFields = {
  ...rules,
  text: (value: unknown, limit: number) =>
    rules.check(value, (text): text is string => isTextUpTo(text, limit) && text.trim() !== ''),
  enabled: rules.flag,
}

export const parseSendCheckRuleQuestion = (value: unknown): SendCheckRuleQuestion => {
  const question = ruleFields.object(value)
  const criteria = ruleFields.object(question.criteria)
  return {
    instructions: ruleFields.text(question.instructions, 6000),
    criteria: { true: ruleFields.text(criteria.true, 3000), false: ruleFields.text(criteria.false, 3000) },
  }
}

export const MAX_LISTED_ADDRESSES = 200

const preview = checksOf('invalid_send_check_preview')

const previewText = (value: unknown, limit = Number.POSITIVE_INFINITY) =>
  preview.check(value, text => isTextUpTo(text, limit))

const previewStrings = (value: unknown, count = MAX_LISTED_ADDRESSES) =>
  preview.check(
    value,
    (list): list is readonly string[] =>
      Array.isArray(list) && list.length <= count && list.every(text => isTextUpTo(text, 1024)),
  )

export const previewFields = {
  ...preview,
  text: previewText,
  strings: previewStrings,
  message: (value: unknown): SendCheckPreviewMessage => {
    const message = preview.object(value)
    return {
      from: previewText(message.from, 1024),
      to: previewStrings(message.to),
      cc: previewStrings(message.cc),
      subject: previewText(message.subject),
      body: previewText(message.body),
    }
  },
}

const simulation = checksOf('invalid_simulation')

export const simulationFields = {
  ...simulation,
  text: (value: unknown, limit = 2000) => simulation.check(value, text => isTextUpTo(text, limit)),
  simulationId: (value: unknown, length: number) =>
    simulation.check(
      value,
      (id): id is string => isTextUpTo(id, length) && id.length === length && /^[0-9a-f]*$/.test(id),
    ),
  pageSize: (value: unknown) =>
    simulation.check(
      value,
      (size): size is number => Number.isInteger(size) && Number(size) >= 1 && Number(size) <= 100,
    ),
}
