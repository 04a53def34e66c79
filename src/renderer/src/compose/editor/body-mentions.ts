// Mentions people in the text with "@": offers them in a list, and writes the link to the one who is picked.

import { useEventListener } from '@vueuse/core'
import { computed, shallowRef } from 'vue'
import { normalizeMentionAddress } from '#renderer/core/html/mentions.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { escapeHtml } from '#shared/mail/plain-html.ts'
import { isInsideAiWriteAnchor } from '../ai-write/marks.ts'
import type { ComposerContext } from '../composer-context.ts'
import { RECIPIENT_FIELDS } from '../recipients/chip-moves.ts'
import { recipientFromSuggestion } from '../recipients/recipient-text.ts'
import { fitSuggestionWidth, type SuggestionAnchor } from '../recipients/suggestion-placement.ts'
import type { ContactSuggestion } from '../recipients/suggestion-rows.ts'
import type { createBodyInput } from './body-input.ts'
import { restoreSelection } from './links/links.ts'
import { type BodyMentionTrigger, findBodyMentionTrigger, mentionTriggerRange } from './mention-trigger.ts'

type MentionList = Readonly<{
  handleKeydown(event: KeyboardEvent): boolean
  listId: string
  activeRowId: string | undefined
}>

export const createBodyMentions = (composer: ComposerContext<typeof createBodyInput>) => {
  const { state, editor, aiWrite, recipientsOf, log, actions } = composer
  const { track } = useTracking()
  const trigger = shallowRef<BodyMentionTrigger | null>(null)
  const mentionList = shallowRef<MentionList | null>(null)

  const closeMentionPicker = (): void => {
    trigger.value = null
  }
  // Using the list does not take the focus from the body, so a lost focus means that the user has left.
  useEventListener(editor, 'blur', closeMentionPicker)

  const addToRecipients = (suggestion: ContactSuggestion): boolean => {
    const address = normalizeMentionAddress(suggestion.email)
    const known = RECIPIENT_FIELDS.flatMap(recipientsOf).map(normalizeMentionAddress)
    if (!address || known.includes(address)) return false
    state.to = [...state.to, recipientFromSuggestion(suggestion)]
    return true
  }

  const refreshMentionTrigger = (): void => {
    const selection = document.getSelection()
    const isHeld = state.isSending || aiWrite.isWorking() || isInsideAiWriteAnchor(selection?.focusNode)
    trigger.value = isHeld ? null : findBodyMentionTrigger(editor.value, selection)
  }

  useEventListener(document, 'selectionchange', refreshMentionTrigger)
  composer.bodyEdited.on(refreshMentionTrigger)

  return {
    /** The component of the list sets this while it is mounted. */
    mentionList,
    mentionQuery: computed(() => (state.isSending ? null : (trigger.value?.query ?? null))),
    mentionAnchor: computed(() => trigger.value && createAnchor(trigger.value)),
    closeMentionPicker,

    refreshMentionTrigger,

    /** Offers a key to the list of suggestions. Returns whether they have used it. */
    offerKeyToMentions: (event: KeyboardEvent): boolean =>
      trigger.value !== null && mentionList.value?.handleKeydown(event) === true,

    onMentionSelect(suggestion: ContactSuggestion): void {
      const picked = trigger.value
      closeMentionPicker()
      if (!picked || !editor.value?.contains(picked.node)) return
      const range = mentionTriggerRange(picked)
      // The text has changed since the list was opened.
      if (!range.toString().startsWith('@')) return
      restoreSelection(editor.value, range)
      insertMention(range, suggestion)
      const isAdded = addToRecipients(suggestion)
      const { source = '' } = suggestion
      actions.onBodyInput()
      track('compose_body_mention_inserted', { source, added_recipient: isAdded })
      log.info(`body_mention_inserted source:${source} added_recipient:${isAdded}`)
    },
  }
}

/** The place of the mention, measured again at each scroll. */
const createAnchor = (trigger: BodyMentionTrigger): SuggestionAnchor => {
  const range = mentionTriggerRange(trigger)
  return { getBoundingClientRect: () => fitSuggestionWidth(range.getBoundingClientRect(), innerWidth) }
}

/**
 * Writes the mention over the selected range, in several commands. As HTML in one piece it would lose the formatting
 * around it, and the browser would write the theme's colour into the text that follows, which can be white on white for
 * the recipient.
 */
const insertMention = (range: Range, { email, displayName }: ContactSuggestion): void => {
  const name = `@${displayName.replace(/\s+/g, ' ')}`
  const address = `mailto:${email}`
  const selection = document.getSelection()
  if (!selection || !document.execCommand('insertText', false, name)) {
    // A pick must have an effect even where the browser refuses the command.
    const link = `<a href="${escapeHtml(address)}">${escapeHtml(name)}</a>&nbsp;`
    range.deleteContents()
    range.insertNode(range.createContextualFragment(link))
    range.collapse(false)
    return
  }
  const { focusNode: text, focusOffset: end } = selection
  if (text) selection.setBaseAndExtent(text, Math.max(0, end - name.length), text, end)
  document.execCommand('createLink', false, address)
  selection.collapseToEnd()
  document.execCommand('insertText', false, '\u00a0')
}
