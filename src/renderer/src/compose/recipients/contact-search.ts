// Finds people for what is being typed: in the address book at once, and in the directories after a pause.

import { callMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import {
  appendLocalContacts,
  buildPinnedRows,
  type ContactSuggestion,
  filterRows,
  type SuggestedAccount,
  toSuggestion,
} from './suggestion-rows.ts'

type Search = Readonly<{
  query: string
  participants: readonly ContactSuggestion[]
  accounts: readonly SuggestedAccount[]
}>

type Findings = {
  localRows: readonly ContactSuggestion[]
  remoteRows: readonly ContactSuggestion[]
  isLoadingLocal: boolean
  isLoadingRemote: boolean
}

const LOCAL_LIMIT = 8
const REMOTE_LIMIT = 10
const REMOTE_PAUSE_MS = 200
const REMOTE_MIN_QUERY_LENGTH = 2

/** A search that fails counts as one that has found nobody. */
export const useContactSearch = () => {
  const user = useUserScope()
  const findings = user.state<Findings>(() => ({
    localRows: [],
    remoteRows: [],
    isLoadingLocal: false,
    isLoadingRemote: false,
  }))
  // Cancels the directory search that still waits out its pause; undefined until one has been
  // scheduled.
  let cancelRemote: (() => void) | undefined

  // Fills the local rows twice: at once, with the pinned rows for an empty query or else with
  // those rows already listed that still match, and again when the contacts arrive. If that call
  // fails, the pinned rows remain.
  const loadLocal = async ({ query, participants, accounts }: Search, isCurrent: () => boolean) => {
    const pinned = buildPinnedRows(query, participants, accounts)
    // Enter may come before the answer, and must not pick somebody who was found for an earlier text.
    findings.localRows = query ? filterRows(findings.localRows, query.trim()) : pinned
    const result = await callMain(({ mail }) =>
      query
        ? mail?.searchContacts({ prefix: query, limit: LOCAL_LIMIT })
        : mail?.topContacts({ limit: LOCAL_LIMIT }),
    )
    // An outdated answer leaves the loading flag alone too, since by then the flag belongs to the
    // newer search.
    if (!isCurrent()) return
    findings.localRows = appendLocalContacts(pinned, result.success ? result.data : [])
    findings.isLoadingLocal = false
  }

  const loadRemote = async ({ query, accounts }: Search, isCurrent: () => boolean) => {
    const ids = accounts.map(({ id }) => id).filter(Boolean)
    const request = { query, accountIds: ids.length > 0 ? ids : undefined, limit: REMOTE_LIMIT }
    const result = await callMain(main => main.mail?.searchContactsRemote(request))
    if (!isCurrent()) return
    findings.remoteRows = result.success ? result.data.map(contact => toSuggestion(contact, 'remote')) : []
    findings.isLoadingRemote = false
  }

  const refresh = (search: Search): void => {
    const isCurrent = user.fenceLatest('search')
    // Rows from the directories are dropped at once, not narrowed as the local ones are.
    findings.remoteRows = []
    findings.isLoadingLocal = true
    // The pause counts as loading already. For "a" this is false and no directory is asked; for
    // "an" it is true.
    findings.isLoadingRemote = search.query.length >= REMOTE_MIN_QUERY_LENGTH
    void loadLocal(search, isCurrent)
    // Runs also when the new text is too short for the directories, or the timer of the longer
    // text would still fire.
    cancelRemote?.()
    if (findings.isLoadingRemote)
      cancelRemote = user.setTimeout(() => void loadRemote(search, isCurrent), REMOTE_PAUSE_MS)
  }

  return { findings, refresh }
}
