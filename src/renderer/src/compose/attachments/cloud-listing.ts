// Lists the files of a cloud drive for the picker, one place after the other.

import { computed, shallowReactive } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import {
  type CloudFileEntry,
  type CloudFileSource,
  GOOGLE_DRIVE_REAUTH_CODE,
  type GoogleDriveQuery,
  type SharePointPlace,
} from '#shared/types/cloud-files.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'

/**
 * The kind picks the call that readPlace makes, and the other fields are what that call needs. A
 * SharePoint folder without itemId is the top of its drive, because the rows for drives are built
 * from the drive's id alone.
 */
type Place =
  | Readonly<{ kind: 'orvistoFolder'; path: string }>
  | Readonly<{ kind: 'googleDrive'; query: GoogleDriveQuery }>
  | Readonly<{ kind: 'sharePointSites' }>
  | Readonly<{ kind: 'sharePointSite'; siteId: string }>
  | Readonly<{ kind: 'sharePointFolder'; driveId: string; itemId?: string }>

type Crumb = Readonly<{ name: string; place: Place }>
/** A row that leads on and is neither a file nor a folder, such as a site. */
type PlaceRow = Crumb & Readonly<{ id: string }>

/**
 * An undefined nextPageToken means that there is nothing more to load. Only answers from Google
 * Drive can carry a token; the other kinds start from NO_ROWS and leave it unset.
 */
type Rows = Readonly<{
  places: readonly PlaceRow[]
  entries: readonly CloudFileEntry[]
  nextPageToken: string | undefined
}>

/**
 * The last crumb is the place on show. The state is only shallowly reactive, so arrays and sets in
 * it must be replaced: a change inside one of them would not reach the view.
 */
type State = Rows & {
  crumbs: readonly Crumb[]
  isLoading: boolean
  /** An error that shows instead of the rows. */
  errorText: string
  /** "needed" when Google Drive wants the user to consent again, "opened" once the browser was asked for that page. */
  consent: 'given' | 'needed' | 'opened'
  isLoadingMore: boolean
  hasLoadMoreFailed: boolean
  selectedKeys: ReadonlySet<string>
}

const GOOGLE_ROOT = 'root'
const NO_ROWS: Rows = { places: [], entries: [], nextPageToken: undefined }
/**
 * Leaves out crumbs and selectedKeys on purpose, so list() can reset everything else and still
 * keep the path and the selection when the same place is read again.
 */
const NOTHING_LISTED = {
  ...NO_ROWS,
  errorText: '',
  consent: 'given',
  isLoadingMore: false,
  hasLoadMoreFailed: false,
} as const

const log = getLogger('CloudFilePicker')

export const useCloudListing = () => {
  const state = shallowReactive<State>({
    ...NOTHING_LISTED,
    crumbs: [],
    isLoading: false,
    selectedKeys: new Set(),
  })
  /** The number of the latest listing. An answer to an older one is ignored. */
  let latestListing = 0

  // Reads the place of the last crumb again, and does nothing before a root was opened. The old
  // rows go before the request starts, so they never stand under the crumb of another place.
  const list = async (): Promise<void> => {
    const place = state.crumbs.at(-1)?.place
    if (!place) return
    const listing = ++latestListing
    Object.assign(state, NOTHING_LISTED, { isLoading: true })
    const answer = await readPlace(place)
    // If listings 1 and 2 overlap, the answer to 1 finds latestListing at 2 and stops here. It
    // must not touch isLoading either, since that now belongs to listing 2.
    if (listing !== latestListing) return
    state.isLoading = false
    if (answer.success) {
      Object.assign(state, sortRows(answer.data))
    } else if (place.kind === 'googleDrive' && answer.error.code === GOOGLE_DRIVE_REAUTH_CODE) {
      state.consent = 'needed'
      state.errorText = text('gdriveReauthNeeded')
    } else {
      log.warn('[CloudFilePicker] cloud list failed', answer.error)
      state.errorText = text('loadFailed')
    }
  }

  // The crumbs have to be set before list() runs, because it takes its place from them. The
  // selection is emptied as its keys belong to rows that are about to go.
  const goTo = (crumbs: readonly Crumb[]): Promise<void> => {
    state.crumbs = crumbs
    state.selectedKeys = new Set()
    return list()
  }

  const loadMore = async (): Promise<void> => {
    const place = state.crumbs.at(-1)?.place
    const pageToken = state.nextPageToken
    // The token is gone while list() is running, so no further page can be asked for until the
    // first one is there. The flag keeps a second call from asking for the same page twice.
    if (place?.kind !== 'googleDrive' || !pageToken || state.isLoadingMore) return
    // Takes the current number without raising it: opening another place makes this page outdated,
    // but loading a page does not make a listing outdated.
    const listing = latestListing
    const shared = place.query.sharedWithMe === true
    const reportFailure = (reason: string) => track('attachment_gdrive_load_more_failed', { shared, reason })

    state.isLoadingMore = true
    state.hasLoadMoreFailed = false
    track('attachment_gdrive_load_more_started', { shared, loaded_count: state.entries.length })
    const answer = await readGooglePage({ ...place.query, pageToken })
    // isLoadingMore stays untouched here. The newer listing has already reset it, and by now it
    // may stand for another page that is loading.
    if (listing !== latestListing) return reportFailure('superseded')
    state.isLoadingMore = false
    if (!answer.success) {
      log.warn(`[CloudFilePicker] gdrive load more failed shared:${shared}`, answer.error)
      // The page token is kept, so calling loadMore again asks for the same page.
      state.hasLoadMoreFailed = true
      return reportFailure(answer.error.code ?? 'request_failed')
    }
    const { entries, nextPageToken } = answer.data
    // A page can repeat files that are already shown. With a and b in the list, a page of b and c
    // adds only c.
    const shownKeys = new Set(state.entries.map(({ key }) => key))
    const added = entries.filter(({ key }) => !shownKeys.has(key))
    // The places of the new page are left out, because readGooglePage returns the "shared with me"
    // row for each page of the root and it would show twice. Everything is sorted again, so new
    // files can land between older ones.
    Object.assign(
      state,
      sortRows({ places: state.places, entries: [...state.entries, ...added], nextPageToken }),
    )
    track('attachment_gdrive_load_more_succeeded', {
      shared,
      count: entries.length,
      has_more: nextPageToken !== undefined,
    })
  }

  /**
   * Opens the page in the browser. The list does not renew itself: nobody tells the window when the user has consented.
   */
  const openConsentPage = async (): Promise<void> => {
    const listing = latestListing
    track('attachment_gdrive_reauth_started', { source: 'cloud_picker' })
    const answer = await callMain(main => main.cloudFiles?.startGoogleDriveReauth())
    track(`attachment_gdrive_reauth_${answer.success ? 'succeeded' : 'failed'}`)
    if (!answer.success) log.warn('[CloudFilePicker] gdrive reauth launch failed', answer.error)
    // The outcome is tracked in either case, but a result that comes after the user has moved on
    // must not change what the new place shows.
    if (listing !== latestListing) return
    if (answer.success) state.consent = 'opened'
    else state.errorText = text('gdriveReauthFailed')
  }

  return {
    state,
    /** The files in the order of the list, however they were picked. */
    selectedFiles: computed(() =>
      state.entries.filter(({ isDir, key }) => !isDir && state.selectedKeys.has(key)),
    ),
    list,
    loadMore,
    openConsentPage,
    openRoot: (source: CloudFileSource) => goTo([rootOf(source)]),
    // Keeps the chosen crumb and drops those behind it: index 1 of three crumbs leaves the first
    // two. Choosing the last one reads its place again.
    openCrumb: (index: number) => goTo(state.crumbs.slice(0, index + 1)),
    openPlace({ name, place }: PlaceRow) {
      // The "shared with me" row is the only place row of this kind, so the kind is enough to
      // recognise it.
      if (place.kind === 'googleDrive') track('attachment_gdrive_shared_opened', { source: 'cloud_picker' })
      return goTo([...state.crumbs, { name, place }])
    },
    openFolder(folder: CloudFileEntry) {
      const current = state.crumbs.at(-1)?.place
      const crumb = { name: folder.name, place: placeOfFolder(folder, current) }
      return goTo([...state.crumbs, crumb])
    },
    toggle(key: string) {
      // Adds the key if it is missing and removes it if it is there. The result is a new set,
      // which is what makes the view update.
      state.selectedKeys = state.selectedKeys.symmetricDifference(new Set([key]))
    },
  }
}

const text = (key: string): string => i18n.global.t(`compose.attachFrom.${key}`)

const rootOf = (source: CloudFileSource): Crumb => {
  switch (source) {
    case 'orvisto':
      return { name: text('orvisto'), place: { kind: 'orvistoFolder', path: '/' } }
    case 'gdrive':
      return { name: text('gdriveRoot'), place: { kind: 'googleDrive', query: { folderId: GOOGLE_ROOT } } }
    case 'sharepoint':
      return { name: text('sharepointSites'), place: { kind: 'sharePointSites' } }
  }
}

/**
 * What a folder leads to depends on the place it was listed in. A SharePoint folder stays in the
 * drive of its parent, and whatever is not from SharePoint or Orvisto is opened as a Google Drive
 * folder.
 */
const placeOfFolder = (folder: CloudFileEntry, parent: Place | undefined): Place => {
  if (parent?.kind === 'sharePointFolder')
    return { kind: 'sharePointFolder', driveId: parent.driveId, itemId: folder.itemId ?? folder.key }
  if (parent?.kind === 'orvistoFolder') {
    // Trailing slashes are cut before the name is joined on, so "/" and "Plans" give "/Plans" and
    // not "//Plans".
    const path = folder.path || `${parent.path.replace(/\/+$/, '')}/${folder.name}`
    return { kind: 'orvistoFolder', path }
  }
  return { kind: 'googleDrive', query: { folderId: folder.driveFileId ?? folder.key } }
}

const readPlace = async (place: Place): Promise<IpcResult<Rows>> => {
  switch (place.kind) {
    case 'orvistoFolder':
      return mapAnswer(await callMain(main => main.cloudFiles?.listOrvisto(place.path)), toEntryRows)
    case 'googleDrive':
      return readGooglePage(place.query)
    case 'sharePointSites':
      return mapAnswer(
        await callMain(main => main.cloudFiles?.listSharePointSites()),
        toPlaceRows(({ id }) => ({ kind: 'sharePointSite', siteId: id })),
      )
    case 'sharePointSite':
      return mapAnswer(
        await callMain(main => main.cloudFiles?.listSharePointDrives(place.siteId)),
        toPlaceRows(({ id }) => ({ kind: 'sharePointFolder', driveId: id })),
      )
    case 'sharePointFolder': {
      // Takes kind off, so that only driveId and itemId are sent.
      const { kind: _, ...query } = place
      return mapAnswer(await callMain(main => main.cloudFiles?.listSharePointItems(query)), toEntryRows)
    }
  }
}

const readGooglePage = async (query: GoogleDriveQuery): Promise<IpcResult<Rows>> =>
  mapAnswer(
    await callMain(main => main.cloudFiles?.listGoogleDrive(query)),
    ({ entries, nextPageToken }) => ({
      places: query.folderId === GOOGLE_ROOT ? [sharedWithMe()] : [],
      entries,
      nextPageToken,
    }),
  )

const sharedWithMe = (): PlaceRow => ({
  id: 'gdrive-shared-with-me',
  name: text('gdriveSharedWithMe'),
  place: { kind: 'googleDrive', query: { sharedWithMe: true } },
})

/**
 * A failure is passed on as it is, so its error code is still there when list() looks for the one
 * that asks for consent.
 */
const mapAnswer = <Data, Value>(answer: IpcResult<Data>, read: (data: Data) => Value): IpcResult<Value> =>
  answer.success ? { success: true, data: read(answer.data) } : answer

const toEntryRows = (entries: readonly CloudFileEntry[]): Rows => ({ ...NO_ROWS, entries })

const toPlaceRows =
  (placeOf: (row: SharePointPlace) => Place) =>
  (rows: readonly SharePointPlace[]): Rows => ({
    ...NO_ROWS,
    places: rows.map(row => ({ id: row.id, name: row.name, place: placeOf(row) })),
  })

/** Folders first, then by name as a reader of the UI's language expects it. */
const sortRows = ({ places, entries, nextPageToken }: Rows): Rows => {
  // Made anew for each sort, so a changed language counts from the next one on. Numbers compare by
  // value, which puts "file 2" before "file 10", and case and accents make no difference.
  const { compare } = new Intl.Collator(uiLocale(), { numeric: true, sensitivity: 'base' })
  return {
    places: places.toSorted((one, other) => compare(one.name, other.name)),
    entries: entries.toSorted(
      (one, other) => Number(other.isDir) - Number(one.isDir) || compare(one.name, other.name),
    ),
    nextPageToken,
  }
}
