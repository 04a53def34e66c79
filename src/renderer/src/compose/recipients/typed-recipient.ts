// The text input of a recipient field: when its text becomes chips, and when it has suggestions.

import { useTimeoutFn } from '@vueuse/core'
import { computed, ref } from 'vue'
import { bareAddresses, extractEmail, textLeftByPaste, withPlainSeparators } from '../typed-addresses.ts'
import {
  hasUnquotedCommaInName,
  namesWithoutAddress,
  pastedRecipients,
  recipientFromSuggestion,
  recipientFromTyped,
  splitTypedAddresses,
  splitTypedRecipients,
} from './recipient-text.ts'
import type { ContactSuggestion } from './suggestion-rows.ts'

type TypingRow = Readonly<{
  input: () => HTMLInputElement | null
  keepsNames: () => boolean
  append: (entries: readonly string[]) => void
}>

const BLUR_COMMIT_MS = 150

const partsOf = (name: string): readonly string[] => name.split(', ')

export const useTypedRecipient = (row: TypingRow) => {
  const text = ref('')
  const hasPendingInput = computed(() => text.value.trim() !== '')
  const showsSuggestions = ref(false)

  const setText = (value: string) => {
    text.value = value
    // The blank after a comma would match every name of two words, and Tab would then pick the first of them.
    showsSuggestions.value = hasPendingInput.value
    // A lone comma leaves the text as it was, so nothing would draw the input anew.
    const input = row.input()
    if (input && input.value !== value) input.value = value
  }

  const listedIn = (list: string) => (row.keepsNames() ? pastedRecipients(list) : bareAddresses(list))

  const splitOf = (typed: string) =>
    row.keepsNames() ? splitTypedRecipients(typed) : splitTypedAddresses(typed)

  /** None for a text without an address, and several for "ann@x.test bob@x.test". */
  const toEntries = (typed: string): readonly string[] => {
    const listed = listedIn(typed)
    if (listed.length > 1 || splitOf(typed)) return listed
    const address = extractEmail(typed)
    if (!address) return []
    return [row.keepsNames() ? recipientFromTyped(typed, address) : address]
  }
  const pendingEntries = computed(() => toEntries(text.value))
  /** The comma behind a name is no part of it. */
  const finishedText = computed(() => withPlainSeparators(text.value).replace(/\s*[,;][\s,;]*$/, ''))
  /** Whom to suggest. A semicolon parts people: those before it wait while the user goes on with the next. */
  const query = computed(() => finishedText.value.replace(/^[^"]*;\s*/, ''))
  /** Names for which nobody was picked yet. They stay: they are no recipients, and the user may think that they are. */
  const openNames = computed(() =>
    pendingEntries.value.length > 0
      ? namesWithoutAddress(text.value)
      : finishedText.value
          .split(';')
          .map(name => name.trim())
          .filter(Boolean),
  )

  const leaveNames = (names: readonly string[]) => {
    setText(names.join('; '))
    showsSuggestions.value = false
  }
  const flush = () => {
    const names = openNames.value
    row.append(pendingEntries.value)
    if (pendingEntries.value.length > 0 || !hasPendingInput.value) leaveNames(names)
    showsSuggestions.value = false
  }
  const commitAfterBlur = () => {
    // Then only the window has lost the focus: the user looks up how the address goes on, and comes back to type it.
    if (document.activeElement === row.input()) showsSuggestions.value = false
    else flush()
  }
  const blurCommit = useTimeoutFn(commitAfterBlur, BLUR_COMMIT_MS, { immediate: false })

  const onInput = () => {
    const typed = row.input()?.value ?? ''
    const split = splitOf(typed)
    if (!split) return setText(typed)
    const finished = typed.slice(0, typed.length - split.tail.length - 1)
    const entries = toEntries(finished)
    const names = namesWithoutAddress(finished)
    row.append(entries)
    if (names.length === 0) setText(split.tail)
    else if (entries.length === 0) setText(typed)
    else {
      setText([...names, split.tail.trimStart()].join('; '))
      showsSuggestions.value = split.tail.trim() !== ''
    }
  }

  /** A single recipient stays text, which the user can still correct. */
  const onPaste = (event: ClipboardEvent) => {
    const pasted = event.clipboardData?.getData('text/plain')
    const input = row.input()
    if (!pasted || !input) return
    const left = textLeftByPaste(input)
    const combined = `${left} ${pasted}`
    const entries = listedIn(combined)
    const leastCount = row.keepsNames() && hasUnquotedCommaInName(combined) ? 1 : 2
    if (entries.length < leastCount) return
    event.preventDefault()
    row.append(entries)
    // Names in the pasted text mostly belong to its addresses.
    const openParts = namesWithoutAddress(`${left}, ${pasted}`).flatMap(partsOf)
    const names = namesWithoutAddress(`${left};`).filter(name =>
      partsOf(name).every(part => openParts.includes(part)),
    )
    // The next address is typed behind them.
    setText(names.map(name => `${name}; `).join(''))
    showsSuggestions.value = false
  }

  const onFocus = () => {
    blurCommit.stop()
    showsSuggestions.value = hasPendingInput.value
  }

  const focusInput = () => row.input()?.focus()

  const refocus = useTimeoutFn(
    (waitingNames: string) => {
      focusInput()
      leaveNames([waitingNames])
    },
    0,
    { immediate: false },
  )
  let isComposing = false
  const onComposition = ({ type }: CompositionEvent) => {
    isComposing = type !== 'compositionend'
  }
  const pick = (suggestion: ContactSuggestion) => {
    blurCommit.stop()
    const waitingNames = finishedText.value.slice(0, finishedText.value.length - query.value.length)
    row.append([row.keepsNames() ? recipientFromSuggestion(suggestion) : suggestion.email])
    leaveNames([waitingNames])
    // What is typed next must find the focus here.
    if (!isComposing) return focusInput()
    // Only losing the focus ends an input method's composition, which then writes its text once more.
    row.input()?.blur()
    refocus.start(waitingNames)
  }

  const prefill = (value: string) => {
    setText(value)
    focusInput()
  }

  const onBlur = () => blurCommit.start()

  return {
    text,
    query,
    openNames,
    hasPendingInput,
    showsSuggestions,
    pendingEntries,
    flush,
    pick,
    prefill,
    leaveNames,
    focusInput,
    onInput,
    onComposition,
    onPaste,
    onFocus,
    onBlur,
  }
}
