// Builds the options of the forward dialog: the channels and agents of the user's workspaces, and the people that a search
// finds.

import { computed, ref, watch } from 'vue'
import type { ListboxOption } from '#renderer/components/listbox-keys.ts'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { DezarudSelection, DezarudWorkspace } from '#shared/types/dezarud.ts'
import { buildDezarudNavItems, type DezarudNavItem, selectionOf } from '../destination-items.ts'
import { useDezarudDirectoryStore } from '../directory-store.ts'
import { useDezarudMemberStore } from '../member-search.ts'
import { usePeopleSearch } from './people-search.ts'
import {
  channelRecipientSelection,
  forwardRecipientKey,
  personRecipientSelection,
  recipientLabel,
} from './recipients.ts'

export type RecipientOption = ListboxOption &
  Readonly<{
    selection: DezarudSelection
    /** Tells apart options with the same name. */
    detail: string
  }>

/** "absent": the user belongs to no workspace. */
type DirectoryState = 'loading' | 'ready' | 'absent' | 'failed'

const HEADINGS = {
  channel: 'mail.forwardDezarud.channels',
  'agent-dm': 'mail.forwardDezarud.agents',
  'agent-channel': 'mail.forwardDezarud.agents',
  human: 'mail.forwardDezarud.people',
} as const

/** `listChosen` returns the workspaces of the chosen recipients. */
export const useRecipientSearch = (listChosen: () => readonly string[]) => {
  const { t } = i18n.global
  const directory = useDezarudDirectoryStore()
  const members = useDezarudMemberStore()

  // True from the start, so that the state is "loading" rather than "failed" while the stored
  // lists are still being read.
  const isRefreshing = ref(true)
  const refresh = async (isForced = false): Promise<void> => {
    isRefreshing.value = true
    await directory.refreshDezarudDirectory(isForced)
    isRefreshing.value = false
  }
  // Resolves after both stored lists, the directory and then the members. The search for people
  // waits for it too.
  const whenCached = directory
    .loadCachedDezarudDirectory()
    .then(() => members.hydrateDezarudMemberSearchCache())
  void whenCached.then(() => refresh())
  whenServersAnswerAgain(() => void refresh())

  // Agents come second and a later entry replaces an earlier one with the same id, so a workspace
  // that has both is described by its agent's data.
  const workspaces = computed(
    (): ReadonlyMap<string, DezarudWorkspace> =>
      new Map([
        ...directory.dezarudChannels.map(({ workspace }) => [workspace.id, workspace] as const),
        ...directory.dezarudAgents.map(
          agent =>
            [agent.serverId, { id: agent.serverId, slug: agent.serverSlug, name: agent.serverName }] as const,
        ),
      ]),
  )
  // A workspace without channels or agents is known by its id alone, so the ids come from three
  // sources. Duplicates and empty ids are dropped: "srv", "srv" and "" leave one.
  const serverIds = computed((): readonly string[] => [
    ...new Set([...directory.dezarudServerIds, ...listChosen(), ...workspaces.value.keys()].filter(Boolean)),
  ])
  const state = computed((): DirectoryState => {
    // Comes first, so that stored workspaces stay usable during a refresh and after one that
    // failed. Only when none is known does it matter whether the directory could be loaded.
    if (serverIds.value.length > 0) return 'ready'
    if (isRefreshing.value) return 'loading'
    return directory.dezarudDirectoryResolved ? 'absent' : 'failed'
  })

  const query = ref('')
  // The ids are passed as a function, because a search waits several times and has to see
  // workspaces that became known meanwhile.
  const search = usePeopleSearch(whenCached, () => serverIds.value)
  watch(query, search.search)
  // A search that ended before any workspace was known could find no one, so it runs again.
  watch(
    () => serverIds.value.length > 0,
    isAnyKnown => isAnyKnown && !search.state.isSearching && search.searchAgain(),
  )

  const optionOf = (item: DezarudNavItem): RecipientOption => {
    const selection = toSelection(item, workspaces.value)
    // Falls back to the name of the workspace if there is no agent or its description is empty.
    const detail = selection.agent?.description || selection.workspace.name
    return { value: forwardRecipientKey(selection), label: recipientLabel(selection), selection, detail }
  }
  const options = computed((): readonly RecipientOption[] => {
    const items = buildDezarudNavItems({
      mode: 'all',
      query: query.value,
      agents: directory.dezarudAgents,
      channels: directory.dezarudChannels,
      people: search.state.people,
      isLoading: false,
      isSearchingPeople: false,
    })
    // People go last, so results that arrive late are added below the channels and agents instead
    // of pushing them down.
    const [people, others] = [
      items.filter(({ kind }) => kind === 'human'),
      items.filter(({ kind }) => kind !== 'human'),
    ]
    // An option gets a heading when its kind differs from that of the one before. The kinds
    // channel, channel, agent-dm, human give headings at 0, 2 and 3. The first option has none
    // before it, so it gets one in any case.
    return [...others, ...people].map((item, index, all) => ({
      ...optionOf(item),
      ...(item.kind !== all[index - 1]?.kind && { headingBefore: t(HEADINGS[item.kind]) }),
    }))
  })

  return { query, options, state, serverIds, whenCached, people: search.state, refresh }
}

const toSelection = (
  item: DezarudNavItem,
  workspaces: ReadonlyMap<string, DezarudWorkspace>,
): DezarudSelection => {
  // The lookup gives undefined for a workspace that is known only by its id, so a person can be
  // offered without its name and slug at hand.
  if (item.kind === 'human')
    return personRecipientSelection(item.person, workspaces.get(item.person.serverId))
  return item.kind === 'channel' ? channelRecipientSelection(item.row) : selectionOf(item)
}
