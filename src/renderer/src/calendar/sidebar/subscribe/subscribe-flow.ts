// The steps to subscribe to a calendar. The server first finds out what an address is; only then is the user asked for
// a password, and only for the host that was found. An existing subscription gets its new password or address in the
// same way.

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

/**
 * The input of one opening of the dialog. The password is kept nowhere else, and is never sent along when looking up
 * an address.
 */
const emptyForm = () =>
  shallowReactive({
    address: '',
    /** The address that was looked up, even if the field has changed since. */
    submittedAddress: '',
    discovered: null as CalendarSourceDiscovery | null,
    username: '',
    password: '',
    displayName: '',
    busy: false,
    errorKey: '',
  })

type Host = Readonly<{
  /** The subscription that gets a new password or address, if any. */
  getReconnectSource: () => CalendarSubscription | undefined
  onSubscribed: (source: CalendarSubscription) => void
  onClose: () => void
}>

export const useSubscribeFlow = ({ getReconnectSource, onSubscribed, onClose }: Host) => {
  const calendar = useCalendar()
  const notices = useEventNotices()
  const { track } = useTracking()

  /** Each opening of the dialog has its own form, so that late answers cannot change a newer one. */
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
      // If the name was filled in from an earlier address, it may contain the same mistake, so it is replaced.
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

  /** Connects the subscription. The result is reported even if the dialog has been closed or opened again. */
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
      // If the dialog was opened again, the user is already entering something else.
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

    /** Returns to the step that asks for the address. */
    goBack(): void {
      form.value.discovered = null
      form.value.errorKey = ''
    },
  }
}

type Form = ReturnType<typeof emptyForm>

/** The calendar to be connected, as the dialog shows it. */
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
    // A feed is read from the address that the user typed, since that can contain its secret.
    url: (isServer && discovered.url) || submittedAddress,
    displayName: typed.displayName.trim() || null,
    username: isServer ? typed.username.trim() : null,
    password: isServer ? typed.password : null,
    providerId: discovered?.providerId ?? null,
  }
}

const newCredentials = (source: CalendarSubscription, typed: Form): SourceCredentials =>
  source.kind === 'caldav' ? buildReconnectCredentials(source, typed) : { url: typed.address.trim() }

/** The user name is sent only if it has changed. */
const buildReconnectCredentials = (source: CalendarSubscription, typed: Form): SourceCredentials => {
  const username = typed.username.trim()
  const isNew = username !== '' && username !== (source.username ?? '').trim()
  return { password: typed.password, ...(isNew && { username }) }
}
