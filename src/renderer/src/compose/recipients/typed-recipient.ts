// The text input of a recipient row. Decides when its text becomes chips, and when it has suggestions.

import { useTimeoutFn } from '@vueuse/core'
import { computed, ref } from 'vue'
import { bareAddresses, extractEmail, readTextLeftByPaste, toPlainSeparators } from '../typed-addresses.ts'
import {
  hasUnquotedCommaInName,
  listNamesWithoutAddress,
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
    // No suggestions for a blank, as after a comma: it matches every name of two words, and Tab would then pick the
    // first.
    showsSuggestions.value = hasPendingInput.value
    // After a lone comma the text is the same as before, so Vue would not update the input.
    const input = row.input()
    if (input && input.value !== value) input.value = value
  }

  const listedIn = (list: string) => (row.keepsNames() ? pastedRecipients(list) : bareAddresses(list))

  const splitOf = (typed: string) =>
    row.keepsNames() ? splitTypedRecipients(typed) : splitTypedAddresses(typed)

  /** The recipients in a text: none without an address, and several for "ann@x.test bob@x.test". */
  const toEntries = (typed: string): readonly string[] => {
    const listed = listedIn(typed)
    if (listed.length > 1 || splitOf(typed)) return listed
    const address = extractEmail(typed)
    if (!address) return []
    return [row.keepsNames() ? recipientFromTyped(typed, address) : address]
  }
  const pendingEntries = computed(() => toEntries(text.value))
  /** The text without a comma at its end, which is no part of a name. */
  const finishedText = computed(() => toPlainSeparators(text.value).replace(/\s*[,;][\s,;]*$/, ''))
  /**
   * The name for which people are suggested. A semicolon separates people: those before it wait while the user goes on
   * with the next.
   */
  const query = computed(() => finishedText.value.replace(/^[^"]*;\s*/, ''))
  /** Names for which nobody was picked yet. They stay in the field, because the user may take them for recipients. */
  const openNames = computed(() =>
    pendingEntries.value.length > 0
      ? listNamesWithoutAddress(text.value)
      : finishedText.value
          .split(';')
          .map(name => name.trim())
          .filter(Boolean),
  )

  const writeNames = (names: readonly string[]) => {
    setText(names.join('; '))
    showsSuggestions.value = false
  }
  const flush = () => {
    const names = openNames.value
    row.append(pendingEntries.value)
    if (pendingEntries.value.length > 0 || !hasPendingInput.value) writeNames(names)
    showsSuggestions.value = false
  }
  const commitAfterBlur = () => {
    // Only the window has lost the focus: the user looks up how the address goes on, and comes back to type it.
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
    const names = listNamesWithoutAddress(finished)
    row.append(entries)
    if (names.length === 0) setText(split.tail)
    else if (entries.length === 0) setText(typed)
    else {
      setText([...names, split.tail.trimStart()].join('; '))
      showsSuggestions.value = split.tail.trim() !== ''
    }
  }

  /** Makes chips of several pasted recipients. A single one stays text, which the user can still correct. */
  const onPaste = (event: ClipboardEvent) => {
    const pasted = event.clipboardData?.getData('text/plain')
    const input = row.input()
    if (!pasted || !input) return
    const left = readTextLeftByPaste(input)
    const combined = `${left} ${pasted}`
    const entries = listedIn(combined)
    const leastCount = row.keepsNames() && hasUnquotedCommaInName(combined) ? 1 : 2
    if (entries.length < leastCount) return
    event.preventDefault()
    row.append(entries)
    // Only names from before the paste stay open: those in the pasted text mostly belong to its addresses.
    const openParts = listNamesWithoutAddress(`${left}, ${pasted}`).flatMap(partsOf)
    const names = listNamesWithoutAddress(`${left};`).filter(name =>
      partsOf(name).every(part => openParts.includes(part)),
    )
    // Ends with a semicolon, behind which the next address is typed.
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
      writeNames([waitingNames])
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
    writeNames([waitingNames])
    // Moves the focus at once, since what is typed next must arrive here.
    if (!isComposing) return focusInput()
    // An input method only ends its composition when it loses the focus, and then writes its text once more. The focus
    // returns afterwards.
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
    writeNames,
    focusInput,
    onInput,
    onComposition,
    onPaste,
    onFocus,
    onBlur,
  }
}
