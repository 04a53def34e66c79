// Describes whatever was thrown in words that may leave the device.

import { maskPrivateWords } from '#shared/telemetry/private-words.ts'

const MAX_SHORT_MESSAGE_LENGTH = 200
const MAX_STACK_LINES = 30

/**
 * An `Error` keeps its name and stack; anything else that was thrown yields only a `message`, so
 * callers that spread the result get no `name` or `stack` key.
 */
export const describeError = (value: unknown) => {
  if (!(value instanceof Error)) return { message: toReportable(toJson(value)) }
  const { name, message, stack } = value
  return {
    name,
    message: toReportable(message),
    stack: stack === undefined ? undefined : toReportable(clipStack(stack)),
  }
}

/**
 * Masks before cutting: an address cut in two at the limit might no longer match the pattern.
 */
export const shortMessage = (message: string): string =>
  toReportable(message).slice(0, MAX_SHORT_MESSAGE_LENGTH)

/** Masks private words and addresses: usage events never tell whose mail it is. */
const toReportable = (text: string): string =>
  maskPrivateWords(text).replace(/[^\s"'<>,:;=()[\]/]+@[^\s"'<>,:;=()[\]/]+/g, '…')

const clipStack = (stack: string): string => {
  const lines = stack.split('\n')
  const leftOut = lines.length - MAX_STACK_LINES
  // A stack of 34 lines becomes its first 30 and "… (4 more lines)"; one of exactly 30 stays
  // whole.
  if (leftOut <= 0) return stack
  return [...lines.slice(0, MAX_STACK_LINES), `… (${leftOut} more lines)`].join('\n')
}

const toJson = (value: unknown): string => {
  if (typeof value === 'string') return value
  try {
    // `JSON.stringify` returns undefined for undefined, functions and symbols, and throws for
    // cycles and bigints.
    return JSON.stringify(value) ?? toText(value)
  } catch {
    return toText(value)
  }
}

export const toText = (value: unknown): string => {
  try {
    // `String` throws for an object without a prototype, for example.
    return String(value)
  } catch {
    return '<no text>'
  }
}
