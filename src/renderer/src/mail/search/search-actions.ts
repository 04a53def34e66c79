// The actions of the search panel: open a message, filter the inbox, or write a message.

import { nextTick } from 'vue'
import { useRouter } from 'vue-router'
import { useShellIntents } from '#renderer/core/ports/shell-intents.ts'
import { requestWorkspace } from '#renderer/core/shell-requests.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { formatRecipient } from '#shared/mail/recipients.ts'
import type { FoundContact } from '#shared/types/contacts.ts'
import { useEmailStore } from '../store/email/email-store.ts'
import { type SearchResultRow, useSearchStore } from './search-store.ts'
import type { useSearch } from './use-search.ts'

type Via = 'button' | 'enter' | 'result_open'

export const useSearchActions = (search: ReturnType<typeof useSearch>) => {
  const store = useSearchStore()
  const emailStore = useEmailStore()
  const router = useRouter()
  const intents = useShellIntents()

  const leavePanel = (): void => {
    store.closeOverlay()
    if (router.currentRoute.value.name !== 'inbox') void router.push({ name: 'inbox' })
    void releaseArrowKeys()
  }

  /** Filters the list by the search text. Returns false when there is none. */
  const pinTermToInbox = (via: Via): boolean => {
    const term = store.query.trim()
    if (!term) return false
    if (emailStore.listSearchTerm !== term) {
      emailStore.listSearchTerm = term
      track('mail_list_search_applied', { via, length: term.length })
    }
    // The other filters could hide what the search has found.
    emailStore.activeFilter = 'all'
    emailStore.filterFlagged = false
    return true
  }

  return {
    async filterInbox(via: Via): Promise<void> {
      leavePanel()
      requestWorkspace('mail')
      emailStore.activeFolderKey = 'inbox'
      emailStore.activeFolderId = null
      // A change of the folder clears the list's search text.
      await nextTick()
      pinTermToInbox(via)
    },

    onSelectMail(result: SearchResultRow): void {
      const { email, source } = result
      if (!email.id) return
      search.trackResultClick(result)
      const keepListSearch = source === 'instant' && pinTermToInbox('result_open')
      if (!keepListSearch) emailStore.listSearchTerm = ''
      emailStore.pendingOpenEmail = {
        emailId: email.id,
        ...(email.accountId && { accountId: email.accountId }),
        ...(source === 'instant' && email.folderId && { folderId: email.folderId }),
        ...(source === 'instant' && email.folders && { folderIds: email.folders }),
        keepListSearch,
      }
      leavePanel()
    },

    onViewContactEmails({ email, displayName }: FoundContact): void {
      track('search_contact_view_contact')
      store.setActiveContact({ email, displayName })
      search.setQuery('')
      search.runSearch('')
    },
    clearContact(): void {
      store.setActiveContact(null)
      search.runSearch(store.query)
    },

    composeTo({ email, displayName }: FoundContact): void {
      leavePanel()
      const address = formatRecipient(displayName, email)
      intents.post({ kind: 'mail.composeTo', target: 'mail', payload: { address } })
    },
  }
}

/** Removes the focus from a folder, where the arrow keys would not move through the results. */
const releaseArrowKeys = async (): Promise<void> => {
  await nextTick()
  const focused = document.activeElement
  if (focused instanceof HTMLElement && focused.closest('nav')) focused.blur()
}
