// Which keys run which command: the user's choice for a command, else its defaults.

import { ref, shallowRef } from 'vue'
import { localeDir } from '#shared/locales/registry.ts'
import { i18n } from '../i18n/messages.ts'
import { formatCombo, type ParsedCombo, parseCombo, signatureOf } from './combo.ts'
import type { CommandId } from './command-ids.ts'

export type KeyBinding = Readonly<{
  commandId: string
  /** The keys: one press, a sequence of at least two, or empty for a command without keys. */
  combo: string | readonly string[]
  source: 'default' | 'user'
}>

type NewBinding = Omit<KeyBinding, 'source'>
export type SingleBinding = Readonly<{ parsed: ParsedCombo; binding: KeyBinding }>
export type SequenceBinding = Readonly<{ keys: readonly ParsedCombo[]; binding: KeyBinding }>

let defaults: readonly KeyBinding[] = []
let overrides: readonly KeyBinding[] = []

const merged = shallowRef<readonly KeyBinding[]>([])
const version = ref(0)
let singles: ReadonlyMap<string, readonly SingleBinding[]> = new Map()
let sequences: readonly SequenceBinding[] = []

export const setDefaultBindings = (bindings: readonly NewBinding[]): void => {
  defaults = bindings.map(binding => ({ ...binding, source: 'default' }))
  rebuild()
}

export const setUserOverrides = (bindings: readonly NewBinding[]): void => {
  overrides = bindings.map(binding => ({ ...binding, source: 'user' }))
  rebuild()
}

const rebuild = (): void => {
  const chosen = new Map(overrides.map(binding => [binding.commandId, binding]))
  const bindings = [...chosen.values(), ...defaults.filter(({ commandId }) => !chosen.has(commandId))]
  const ofOneKey = bindings.flatMap(binding => {
    const parsed = typeof binding.combo === 'string' ? parseCombo(binding.combo) : undefined
    return parsed?.key ? [{ parsed, binding }] : []
  })
  singles = Map.groupBy(ofOneKey, ({ parsed }) => signatureOf(parsed))
  sequences = bindings.flatMap(binding => {
    const keys = typeof binding.combo === 'string' ? [] : binding.combo.map(parseCombo)
    return keys.length > 1 && keys.every(({ key }) => key) ? [{ keys, binding }] : []
  })
  merged.value = bindings
  version.value += 1
}

/** Rises whenever the bindings have changed. */
export const getBindingsVersion = (): number => version.value

export const lookup = (press: ParsedCombo): readonly SingleBinding[] => singles.get(signatureOf(press)) ?? []

export const lookupSequence = (keys: readonly ParsedCombo[]): readonly SequenceBinding[] =>
  sequences.filter(sequence => sequence.keys.length === keys.length && beginsWith(sequence, keys))

export const hasSequencePrefix = (keys: readonly ParsedCombo[]): boolean =>
  sequences.some(sequence => sequence.keys.length > keys.length && beginsWith(sequence, keys))

const beginsWith = (sequence: SequenceBinding, keys: readonly ParsedCombo[]): boolean =>
  keys.every((key, index) => {
    const expected = sequence.keys[index]
    return expected !== undefined && signatureOf(expected) === signatureOf(key)
  })

export const bindingsFor = (commandId: string): readonly KeyBinding[] =>
  merged.value.filter(binding => binding.commandId === commandId)

export const primaryBindingFor = (commandId: string): KeyBinding | undefined => bindingsFor(commandId)[0]

/** The key caps of each press: a sequence has several, a command without keys none. */
export const pressesFor = (commandId: CommandId): readonly (readonly string[])[] =>
  [primaryBindingFor(commandId)?.combo ?? []].flat().filter(Boolean).map(formatCombo)

/**
 * Returns the keys of a command for tooltips and buttons, or an empty text. Follows the user's changes where it is
 * drawn.
 */
export const liveComboLabel = (commandId: CommandId): string => {
  const label = pressesFor(commandId)
    .map(caps => caps.join(' '))
    .join(', ')
  // In a right-to-left text, "Ctrl [" would show as "] Ctrl".
  return label && localeDir(i18n.global.locale.value) === 'rtl' ? `\u2066${label}\u2069` : label
}
