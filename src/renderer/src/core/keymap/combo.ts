// Keys as strings, such as "mod+shift+k". "mod" is the key that a system's own shortcuts use: ⌘ on a Mac, Ctrl elsewhere.

import { i18n } from '../i18n/messages.ts'

/** A key press, or the text of one. */
export type ParsedCombo = Readonly<{
  mod: boolean
  shift: boolean
  alt: boolean
  /** Empty when the text names none. */
  key: string
  /** Whether neither mod nor alt is held. In a text field such a press types. */
  bare: boolean
}>

type Keys = Omit<ParsedCombo, 'bare'>

const MOD_WORDS = ['mod', 'cmdorctrl', 'commandorcontrol', 'cmd', 'command', 'meta', 'ctrl', 'control']
const ALT_WORDS = ['alt', 'option']
const MODIFIER_WORDS = [...MOD_WORDS, ...ALT_WORDS, 'shift']

/** Keys that are no shortcut when pressed alone, and neither begin nor end one. */
export const MODIFIER_KEYS: readonly string[] = [
  'shift',
  'control',
  'meta',
  'alt',
  'altgraph',
  'capslock',
  'numlock',
  'scrolllock',
  'os',
  'fn',
  'fnlock',
  'hyper',
  'super',
  'symbol',
  'symbollock',
]

const KEY_CAPS: Readonly<Record<string, string>> = {
  enter: '↵',
  backspace: '⌫',
  arrowup: '↑',
  arrowdown: '↓',
  arrowleft: '←',
  arrowright: '→',
}
const TRANSLATED_KEY_CAPS: Readonly<Record<string, string>> = {
  escape: 'shortcuts.key.esc',
  delete: 'shortcuts.key.del',
  tab: 'shortcuts.key.tab',
  space: 'shortcuts.key.space',
}

/** What these keys type on a US keyboard, without and with Shift. Other scripts have letters there. */
const SIGNS_BY_CODE: Readonly<Record<string, string>> = {
  Backquote: '`~',
  Digit1: '1!',
  Digit2: '2@',
  Digit3: '3#',
  Digit4: '4$',
  Digit5: '5%',
  Digit6: '6^',
  Digit7: '7&',
  Digit8: '8*',
  Digit9: '9(',
  Digit0: '0)',
  Minus: '-_',
  Equal: '=+',
  Backslash: '\\|',
  BracketLeft: '[{',
  BracketRight: ']}',
  Comma: ',<',
  Period: '.>',
  Quote: `'"`,
  Semicolon: ';:',
  Slash: '/?',
}
/**
 * Finds a letter of another script, or a mark such as the vowels of Hindi and Thai. Marks that belong to no script,
 * such as the accents of Vietnamese and the µ of a French keyboard, are typed on Latin layouts too.
 */
const OTHER_SCRIPT_LETTER = /^(?![\p{Script=Latin}\p{Script=Common}\p{Script=Inherited}])[\p{L}\p{M}]+$/u
const ASCII_OR_LATIN = /^[\p{ASCII}\p{Script=Latin}]/u

export const parseCombo = (combo: string): ParsedCombo => {
  const words = combo
    .split('+')
    .map(word => word.trim().toLowerCase())
    .filter(Boolean)
  const has = (modifiers: readonly string[]) => words.some(word => modifiers.includes(word))
  const key = words.findLast(word => !MODIFIER_WORDS.includes(word)) ?? ''
  return normalizeCombo({ mod: has(MOD_WORDS), shift: words.includes('shift'), alt: has(ALT_WORDS), key })
}

export const parseEvent = (event: KeyboardEvent): ParsedCombo => {
  const mod = isMac() ? event.metaKey : event.ctrlKey
  const { shiftKey: shift, altKey: alt, code } = event
  // With a modifier the digits count as they are printed, whatever the layout writes there.
  const digit = mod || alt ? /^Digit(\d)$/.exec(code)?.[1] : undefined
  // A browser that fills in a form sends presses without a key.
  const typed = (event.key as string | undefined)?.toLowerCase() ?? ''
  const key = digit ?? readLatinKey(event, typed) ?? typed
  return normalizeCombo({ mod, shift, alt, key: key === ' ' ? 'space' : key })
}

/** Shortcuts are written in Latin letters, so in another script the place of the key decides. */
const readLatinKey = (event: KeyboardEvent, typed: string): string | undefined => {
  const { code, shiftKey, altKey } = event
  // With these modifiers the user wants the character that they type.
  if (!typed || event.getModifierState('AltGraph') || (altKey && isMac())) return undefined
  const letter = /^Key([A-Z])$/.exec(code)?.[1]
  if (letter) return ASCII_OR_LATIN.test(typed) ? undefined : letter.toLowerCase()
  return OTHER_SCRIPT_LETTER.test(typed) ? SIGNS_BY_CODE[code]?.[Number(shiftKey)] : undefined
}

/** Drops Shift for signs, which are recognised by what is typed: which of them need Shift depends on the layout. */
const normalizeCombo = ({ mod, shift, alt, key }: Keys): ParsedCombo => {
  const isSign = key.length === 1 && !/[a-z0-9]/.test(key)
  return { mod, shift: shift && !isSign, alt, key, bare: !mod && !alt }
}

/** Equal for two presses exactly when they are the same. */
export const signatureOf = ({ mod, shift, alt, key }: Keys): string =>
  [Number(mod), Number(shift), Number(alt), key].join(':')

export const stringifyParsed = ({ mod, alt, shift, key }: Keys): string =>
  [mod && 'mod', alt && 'alt', shift && 'shift', key].filter(Boolean).join('+')

/** The caps of the keys to press, as they are printed on the user's keyboard. */
export const formatCombo = (combo: string): readonly string[] => {
  const { mod, alt, shift, key } = parseCombo(combo)
  const { t } = i18n.global
  const caps = isMac()
    ? [alt && '⌥', shift && '⇧', mod && '⌘']
    : [mod && t('shortcuts.key.ctrl'), alt && t('shortcuts.key.alt'), shift && '⇧']
  return [...caps, displayKey(key)].filter(cap => cap !== false)
}

export const displayKey = (key: string): string => {
  const textKey = TRANSLATED_KEY_CAPS[key]
  if (textKey) return i18n.global.t(textKey)
  return KEY_CAPS[key] ?? (key.length === 1 ? key.toUpperCase() : key)
}

const isMac = (): boolean => /mac|iphone|ipad|ipod/i.test(navigator.platform || navigator.userAgent)
