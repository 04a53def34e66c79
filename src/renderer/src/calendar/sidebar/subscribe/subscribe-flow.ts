// Subscribing to a calendar. The server first finds out what an address is; only then, and only for the host that it has
// found, the user is asked for a password. An existing subscription gets a new password or address the same way.

import { computed, shallowReactive, shallowRef } from 'vue'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import type {
  CalendarSourceDiscovery,
  CalendarSourceProvider,
  CalendarSubscription,
  SourceConnectParams,
  SourceCredentials,
} from '#shared/types/calendar-accounts.ts'
import { useEventNotices } from '../../event/event-notices.ts'
import { useCalendar } from '../../store/use-calendar.ts'
import { describeError, errorReason } from './subscribe-errors.ts'

/** Of one opening of the dialog. The password lies nowhere else, and never goes with a discovery. */
const emptyForm = () =>
  shallowReactive({
    address: '',
    /** Was looked up, whatever the field holds by now. */
    submittedAddress: '',
    discovered: null as CalendarSourceDiscovery | null,
    username: '',
    password: '',
    displayName: '',
    busy: false,
    errorKey: '',
  })

type Host = Readonly<{
  /** Of the subscription that gets a new password or address. */
  getReconnectSource: () => CalendarSubscription | undefined
  onSubscribed: (source: CalendarSubscription) => void
  onClose: () => void
}>

export const useSubscribeFlow = ({ getReconnectSource, onSubscribed, onClose }: Host) => {
  const calendar = useCalendar()
  const notices = useEventNotices()
  const { track } = useTracking()

  /** Each opening has its own: what an earlier one has looked up arrives in a form that nobody sees. */
  const form = shallowRef(emptyForm())
  const providers = shallowRef<readonly CalendarSourceProvider[]>([])
  const target = computed(() => {
    const source = getReconnectSource()
    return source ? targetOfSource(source) : targetOfDiscovery(form.value.discovered)
  })

  const canConnect = computed((): boolean => {
    const { address, discovered, username, password } = form.value
    const source = getReconnectSource()
    if (source) return source.kind === 'caldav' ? password !== '' : address.trim() !== ''
    return (
      discovered !== null && (!discovered.needsCredentials || (username.trim() !== '' && password !== ''))
    )
  })

  const loadProviders = async (): Promise<void> => {
    if (providers.value.length > 0) return
    providers.value = await calendar.listCalendarSourceProviders().catch(() => [])
  }

  const open = (): void => {
    form.value = emptyForm()
    const source = getReconnectSource()
    if (source) form.value.username = source.username ?? ''
    else void loadProviders()
  }

  const close = (): void => {
    form.value = emptyForm()
    onClose()
  }

  const onDiscover = async (): Promise<void> => {
    const asked = form.value
    const address = asked.address.trim()
    if (!address || asked.busy) return
    asked.busy = true
    asked.errorKey = ''
    const input = { input_shape: address.includes('/') ? 'url' : 'address' }
    const startedAt = Date.now()
    const trackFailure = (reason: string) =>
      track('calendar_subscribe_discover_failed', { ...input, reason, duration_ms: Date.now() - startedAt })
    track('calendar_subscribe_discover_started', input)
    try {
      const discovered = await calendar.discoverCalendarSource(address)
      if (!discovered) {
        asked.errorKey = 'calendar.subscriptions.dialog.errorUnreadable'
        trackFailure('no_endpoint')
        return
      }
      // The one that an earlier address has filled in may have had its mistake.
      const isNameOpen = !asked.username || asked.username === asked.submittedAddress
      asked.submittedAddress = address
      asked.discovered = discovered
      if (discovered.needsCredentials && isNameOpen && address.includes('@')) asked.username = address
      track('calendar_subscribe_discover_succeeded', {
        ...input,
        kind: discovered.kind,
        provider_id: discovered.providerId ?? 'none',
        derived_from: discovered.derivedFrom ?? 'unknown',
        needs_credentials: discovered.needsCredentials,
        duration_ms: Date.now() - startedAt,
      })
    } catch (error) {
      asked.errorKey = describeError(error)
      trackFailure(errorReason(error))
    } finally {
      asked.busy = false
    }
  }

  /** What it brings counts for the user also after the dialog has been closed, or opened anew. */
  const onConnect = async (): Promise<void> => {
    const asked = form.value
    const source = getReconnectSource()
    if (!canConnect.value || asked.busy) return
    asked.busy = true
    asked.errorKey = ''
    const { kind, displayName, host } = target.value
    const attempt = { mode: source ? 'reconnect' : 'connect', kind }
    const providerId = asked.discovered?.providerId ?? 'none'
    const startedAt = Date.now()
    const tellFailure = notices.prepareFailure(displayName || host)
    track('calendar_subscribe_started', attempt)
    try {
      const subscribed = source
        ? await calendar.reconnectCalendarSource(source.sourceId, newCredentials(source, asked))
        : await calendar.connectCalendarSource(connectParams(asked))
      track('calendar_subscribe_succeeded', {
        ...attempt,
        status: subscribed.status,
        calendars_count: subscribed.calendars.length,
        duration_ms: Date.now() - startedAt,
        ...(!source && {
          provider_id: providerId,
          writable_count: subscribed.calendars.filter(({ canEdit }) => canEdit).length,
        }),
      })
      onSubscribed(subscribed)
      // In a dialog that was opened anew, the user is writing something else by now.
      if (form.value === asked) close()
    } catch (error) {
      const logKey = describeError(error)
      if (form.value === asked) asked.errorKey = logKey
      else tellFailure(logKey)
      track('calendar_subscribe_failed', {
        ...attempt,
        reason: errorReason(error),
        duration_ms: Date.now() - startedAt,
      })
    } finally {
      asked.busy = false
    }
  }

  return {
    form,
    providers,
    target,
    canConnect,
    open,
    close,
    onDiscover,
    onConnect,

    pickProvider({ host }: CalendarSourceProvider): Promise<void> {
      form.value.address = `https://${host}`
      form.value.errorKey = ''
      return onDiscover()
    },

    /** To the address. */
    goBack(): void {
      form.value.discovered = null
      form.value.errorKey = ''
    },
  }
}

type Form = ReturnType<typeof emptyForm>

/** What the dialog shows as the calendar that is about to be connected. */
type Target = Readonly<{
  kind: 'caldav' | 'ics'
  host: string
  displayUrl: string
  displayName: string | null
  needsCredentials: boolean
  usernameHint: string
  credentialLabel: string
  credentialHelpUrl: string | null
}>

const targetOfSource = ({ kind, host, displayUrl, displayName }: CalendarSubscription): Target => ({
  kind,
  host,
  displayUrl,
  displayName,
  needsCredentials: kind === 'caldav',
  usernameHint: 'email',
  credentialLabel: 'app_password',
  credentialHelpUrl: null,
})

const targetOfDiscovery = (discovered: CalendarSourceDiscovery | null): Target => ({
  kind: discovered?.kind ?? 'ics',
  host: discovered?.origin ?? '',
  displayUrl: discovered?.displayUrl ?? '',
  displayName: discovered?.displayName ?? null,
  needsCredentials: discovered?.needsCredentials ?? false,
  usernameHint: discovered?.usernameHint ?? 'email',
  credentialLabel: discovered?.credentialLabel ?? 'app_password',
  credentialHelpUrl: discovered?.credentialHelpUrl ?? null,
})

const connectParams = ({ discovered, submittedAddress, ...typed }: Form): SourceConnectParams => {
  const isServer = discovered?.kind === 'caldav'
  return {
    kind: isServer ? 'caldav' : 'ics',
    // A feed lies at the address that the user has typed, which can hold its secret.
    url: (isServer && discovered.url) || submittedAddress,
    displayName: typed.displayName.trim() || null,
    username: isServer ? typed.username.trim() : null,
    password: isServer ? typed.password : null,
    providerId: discovered?.providerId ?? null,
  }
}

const newCredentials = (source: CalendarSubscription, typed: Form): SourceCredentials =>
  source.kind === 'caldav' ? buildReconnectCredentials(source, typed) : { url: typed.address.trim() }

/** The user name goes along only when it is new. */
const buildReconnectCredentials = (source: CalendarSubscription, typed: Form): SourceCredentials => {
  const username = typed.username.trim()
  const isNew = username !== '' && username !== (source.username ?? '').trim()
  return { password: typed.password, ...(isNew && { username }) }
}
