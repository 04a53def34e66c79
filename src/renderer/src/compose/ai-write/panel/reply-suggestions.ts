// Fetches short prompts with which the user can have a reply written. They are made from the answered message.

import { callMain } from '#renderer/core/bridge.ts'
import type { ReplySuggestionRequest } from '#shared/types/ai-write.ts'
import { removeEmbeddedPictures } from '../embedded-pictures.ts'
import type { PanelContext } from './panel-context.ts'

export const createReplySuggestions = ({
  inputs,
  fields,
  log,
  track,
  loadLanguage,
  contentLanguage,
}: PanelContext) => ({
  /** Fetches nothing unless the panel has opened by itself in a reply. */
  async fetchReplySuggestions(): Promise<void> {
    fields.dynamicSuggestions = []
    const email = describeEmail(inputs.originalEmail)
    const isWanted = inputs.session.initialMode === 'reply_suggestions' && inputs.showSuggestedPrompts
    const sequence = ++fields.suggestionsSequence
    fields.isFetchingSuggestions = isWanted && email !== null
    if (!isWanted || !email) return
    await loadLanguage()
    if (sequence !== fields.suggestionsSequence) return
    const metadata = {
      thread_id: inputs.originalEmail?.threadId ?? null,
      message_id: email.id,
      mode: inputs.mode,
      language: contentLanguage(),
    }
    const result = await callMain(main => main.aiDraftWrite?.fetchReplySuggestions({ email, metadata }))
    if (sequence !== fields.suggestionsSequence) return
    fields.isFetchingSuggestions = false
    if (result.success) {
      fields.dynamicSuggestions = result.data.suggestions
      track('ai_write_suggestions_fetched', { count: result.data.suggestions.length })
      return
    }
    const reason = result.error.message || 'unknown'
    log.warn(`Failed to fetch reply suggestions reason:${reason}`)
    track('ai_write_suggestions_failed', { reason })
  },
})

/** The answered message for the server. Null when there is nothing to read in it. */
const describeEmail = (
  email: PanelContext['inputs']['originalEmail'],
): ReplySuggestionRequest['email'] | null => {
  const text = email?.textBody || email?.snippet
  if (!email || !text) return null
  return {
    id: email.id,
    subject: email.subject,
    from: email.from ?? '',
    to: email.to?.join(', ') ?? '',
    cc: email.cc?.join(', ') ?? '',
    text_body: text,
    html_body: removeEmbeddedPictures(email.htmlBody ?? ''),
    snippet: email.snippet,
    platform: email.platform ?? '',
  }
}
